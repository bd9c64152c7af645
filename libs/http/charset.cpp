/*
 * Converts a reply's body to UTF-8. A byte-order mark, or else the label in the Content-Type,
 * picks a row of a fixed table. The row names a converter for iconv, or none where the body counts
 * as UTF-8 already; such a body is repaired only if a check finds it invalid. The first row
 * doubles as the fallback for missing and unknown labels, so it has to stay the one for UTF-8.
 */
#include "http/charset.h"

#include <array>
#include <cerrno>
#include <memory>

#include <iconv.h>

#include "base/ascii_lower.h"
#include "base/utf8.h"
#include "base/white_space.h"

namespace tolmo::http {

namespace {

// Labels must be in lower case with a blank on both sides, the first and the last too: the lookup
// searches for " gbk ", which keeps it from matching part of a longer label.
struct Charset {
    char const* iconv_name;   // null for UTF-8
    std::string_view labels;  // each between blanks
    std::string_view byte_order_mark = {};
    std::size_t unit = 1;  // bytes to skip where the text is malformed
};

// The labels of the web's Encoding Standard. Only these names reach iconv, which would load a module for
// any name that a server makes up.
constexpr Charset charsets[] = {
    {nullptr, " utf-8 utf8 ", "\xEF\xBB\xBF"},
    {"UTF-16LE", " utf-16 utf-16le ucs-2 unicode csunicode iso-10646-ucs-2 unicodefeff ", "\xFF\xFE", 2},
    {"UTF-16BE", " utf-16be unicodefffe ", "\xFE\xFF", 2},
    {"GB18030", " gb18030 gbk x-gbk gb2312 gb_2312 gb_2312-80 csgb2312 chinese iso-ir-58 csiso58gb231280 "},
    {"BIG5-HKSCS", " big5 big5-hkscs cn-big5 csbig5 x-x-big5 "},
    {"CP932", " shift_jis shift-jis sjis x-sjis ms932 ms_kanji csshiftjis windows-31j "},
    {"EUC-JP-MS", " euc-jp x-euc-jp cseucpkdfmtjapanese "},
    {"ISO-2022-JP", " iso-2022-jp csiso2022jp "},
    {"CP949", " euc-kr cseuckr korean ks_c_5601-1987 ks_c_5601-1989 ksc5601 ksc_5601 windows-949 "},
    {"CP874", " windows-874 dos-874 tis-620 iso-8859-11 "},
    {"CP1250", " windows-1250 cp1250 x-cp1250 "},
    {"CP1251", " windows-1251 cp1251 x-cp1251 "},
    {"CP1252",
     " windows-1252 cp1252 x-cp1252 ascii us-ascii ansi_x3.4-1968 iso-8859-1 iso8859-1 iso88591 iso_8859-1"
     " iso_8859-1:1987 latin1 l1 cp819 ibm819 csisolatin1 iso-ir-100 "},
    {"CP1253", " windows-1253 cp1253 x-cp1253 "},
    {"CP1254", " windows-1254 cp1254 x-cp1254 iso-8859-9 iso8859-9 latin5 "},
    {"CP1255", " windows-1255 cp1255 x-cp1255 "},
    {"CP1256", " windows-1256 cp1256 x-cp1256 "},
    {"CP1257", " windows-1257 cp1257 x-cp1257 "},
    {"CP1258", " windows-1258 cp1258 x-cp1258 "},
    {"CP866", " ibm866 cp866 866 "},
    {"KOI8-R", " koi8-r koi8_r koi8 koi cskoi8r "},
    {"KOI8-U", " koi8-u koi8-ru "},
    {"MACINTOSH", " macintosh mac x-mac-roman "},
    {"ISO-8859-2", " iso-8859-2 iso8859-2 latin2 "},
    {"ISO-8859-3", " iso-8859-3 iso8859-3 latin3 "},
    {"ISO-8859-4", " iso-8859-4 iso8859-4 latin4 "},
    {"ISO-8859-5", " iso-8859-5 iso8859-5 cyrillic "},
    {"ISO-8859-6", " iso-8859-6 iso8859-6 arabic "},
    {"ISO-8859-7", " iso-8859-7 iso8859-7 greek "},
    {"ISO-8859-8", " iso-8859-8 iso8859-8 iso-8859-8-i hebrew "},
    {"ISO-8859-10", " iso-8859-10 iso8859-10 latin6 "},
    {"ISO-8859-13", " iso-8859-13 iso8859-13 "},
    {"ISO-8859-14", " iso-8859-14 iso8859-14 "},
    {"ISO-8859-15", " iso-8859-15 iso8859-15 l9 "},
    {"ISO-8859-16", " iso-8859-16 "},
};

// text/plain; charset="GBK"  ->  gbk
std::string charset_label(std::string_view content_type) {
    auto const lowercase = ascii_lower(content_type);
    for (auto next = lowercase.find(';'); next != lowercase.npos;) {
        auto const begin = next + 1;
        next = lowercase.find(';', begin);
        // At the last parameter `next` is npos. The length then reaches past the end, and substr()
        // cuts it there.
        auto parameter = trimmed(std::string_view(lowercase).substr(begin, next - begin));
        if (!parameter.starts_with("charset=")) continue;
        std::string label(parameter.substr(parameter.find('=') + 1));
        // For text/plain; a=b;Charset="gbk" the first round passes over a=b, and the second yields
        // gbk once the quotes are gone.
        std::erase(label, '"');
        return label;
    }
    return {};
}

// Removes the byte-order mark, if that is what names the character set.
Charset const& take_charset(Headers const& headers, std::string& body) {
    for (auto const& charset : charsets) {
        // Marks are looked for before any header is read, so they beat a charset that the
        // Content-Type names.
        if (charset.byte_order_mark.empty() || !body.starts_with(charset.byte_order_mark)) continue;
        body.erase(0, charset.byte_order_mark.size());
        return charset;
    }
    auto const* content_type = find(headers, "Content-Type");
    auto const label = charset_label(content_type ? *content_type : "");
    // A label with a blank, such as "gbk x-gbk", would match across two neighbours in a row and is
    // turned away. An empty label turns into two blanks, which no row contains.
    for (auto const& charset : charsets)
        if (!label.contains(' ') && charset.labels.contains(" " + label + " ")) return charset;
    return charsets[0];
}

std::string convert(iconv_t converter, std::size_t unit, std::string& body) {
    std::string text;
    text.reserve(body.size());
    std::array<char, 16 << 10> buffer;
    auto* in = body.data();
    auto in_left = body.size();
    for (bool is_last = false; !is_last;) {
        is_last = in_left == 0;  // a call without input makes iconv give what it has held back
        auto* out = buffer.data();
        auto out_left = buffer.size();
        // E2BIG only means that the buffer is full: its content is appended, and the next round
        // goes on from where `in` stands.
        bool const is_malformed =
            iconv(converter, is_last ? nullptr : &in, &in_left, &out, &out_left) == std::size_t(-1) &&
            errno != E2BIG;
        text.append(buffer.data(), out);
        if (!is_malformed) continue;
        text += "\uFFFD";
        // A lone surrogate in UTF-16 takes two bytes, and skipping one would shift all units after
        // it. The minimum matters where the body ends within a unit.
        auto const skipped = std::min(unit, in_left);
        in += skipped;
        in_left -= skipped;
    }
    return text;
}

}  // namespace

std::string decode_text(Headers const& headers, std::string body) {
    auto const& charset = take_charset(headers, body);
    if (charset.iconv_name) {
        // iconv_open() reports a failure as -1, not as null. The body is then handled as UTF-8.
        if (auto* opened = iconv_open("UTF-8", charset.iconv_name); opened != iconv_t(-1)) {
            std::unique_ptr<void, decltype([](void* converter) { iconv_close(converter); })> const converter(
                opened);
            return convert(converter.get(), charset.unit, body);
        }
    }
    return find_invalid_utf8(body) ? repair_utf8(body) : std::move(body);
}

}  // namespace tolmo::http
