// What the user must learn of the documents in the data folder: values that couldn't be read, and changes by hand
// that a save has replaced.
//
//     notices.add({DocumentProblem::ValuesLost, "/…/tolmo.yaml", {"app_log_max_size"}, "…", "/…/tolmo.yaml.unreadable-…"});
//     for (auto const& notice : notices.take()) …      // each once
//
// They are kept in a file until then: after a silent start, days can pass until the page opens, or the program may
// be quitting.
#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <set>

#include "data/lenient_yaml.h"

namespace tolmo {

enum class DocumentProblem : std::uint8_t {
    ValuesLost,        // some values couldn't be read; defaults have taken their place
    Unreadable,        // all of it
    ChangedByHand,     // another program has changed it while this one ran, and the change isn't in use
    ProfilesUnlisted,  // the list names no profile, but the profiles' files are there
};
constexpr auto words(DocumentProblem) { return words_as_named<DocumentProblem>(); }

struct DocumentNotice {
    DocumentProblem problem;
    std::string file;                 // the whole path
    std::vector<std::string> lost;    // "items[2].updated", or the names of the profiles' files
    std::string reason;               // in English, without secrets; may be empty
    std::optional<std::string> copy;  // where the old content lies; none if it couldn't be copied, and stays

    static constexpr auto fields = std::array{
        field<&DocumentNotice::problem>(), field<&DocumentNotice::file>(), field<&DocumentNotice::lost>(),
        field<&DocumentNotice::reason>(),  field<&DocumentNotice::copy>(),
    };

    static DocumentNotice of_lost_values(std::filesystem::path const& file,
                                         std::vector<LostValue> const& lost);

    std::string text() const;  // in one line of English
};

class DocumentNotices {
public:
    // `announce` gets the text of each notice.
    explicit DocumentNotices(std::function<void(std::string const& text)> announce);

    // Says nothing twice, as long as the program runs.
    void add(DocumentNotice notice);
    std::vector<DocumentNotice> take();

private:
    std::function<void(std::string const& text)> const announce_;
    std::mutex mutex_;
    std::vector<DocumentNotice> waiting_;
    std::set<std::string> said_;
};

}  // namespace tolmo
