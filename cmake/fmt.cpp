// The functions of fmt that its headers only declare. The distribution has them as a shared library alone, which few
// desktops have installed, each release another version of it.
#include <fmt/format-inl.h>

namespace fmt::detail {

#if FMT_VERSION < 110000  // later it is an ordinary function
template void vformat_to(buffer<char>&, string_view, format_args, locale_ref);
#endif
template thousands_sep_result<char> thousands_sep_impl(locale_ref);
template thousands_sep_result<wchar_t> thousands_sep_impl(locale_ref);
template char decimal_point_impl(locale_ref);
template wchar_t decimal_point_impl(locale_ref);
template dragonbox::decimal_fp<float> dragonbox::to_decimal(float) noexcept;
template dragonbox::decimal_fp<double> dragonbox::to_decimal(double) noexcept;

}  // namespace fmt::detail

namespace fmt {

using namespace detail;  // which has locale_ref until fmt 12

template locale_ref::locale_ref(std::locale const&);
template std::locale locale_ref::get() const;

}  // namespace fmt
