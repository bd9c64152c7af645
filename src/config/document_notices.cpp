/*
 * Collects notices about documents until someone takes them, and keeps them in a file so that they
 * outlast the program. The text of a notice serves as its identity: it decides what counts as a
 * repetition, and it is what gets logged and announced. One mutex guards the waiting list, the
 * texts already said and the file, so the list and the file change together.
 */
#include "config/document_notices.h"

#include <fmt/ranges.h>

#include "base/files.h"
#include "base/mask.h"
#include "brask-tolmo-logging/log.h"
#include "data/json.h"
#include "utils/home_entries.h"

namespace tolmo {

DocumentNotice DocumentNotice::of_lost_values(std::filesystem::path const& file,
                                              std::vector<LostValue> const& lost) {
    // Limits only the reasons: of 25 lost values, all 25 places are listed, but only the first 20
    // are explained.
    constexpr std::size_t most_reasons = 20;
    DocumentNotice notice{DocumentProblem::ValuesLost, shown(file), {}, "", {}};
    std::vector<std::string> reasons;
    for (auto const& [where, problem] : lost) {
        notice.lost.push_back(where.empty() ? "?" : where);
        if (reasons.size() < most_reasons)
            reasons.push_back(fmt::format("{}: {}", notice.lost.back(), problem));
    }
    // The problems may quote values from the document, so addresses are masked before the text is
    // stored or logged.
    notice.reason = mask_urls_in_text(fmt::format("{}", fmt::join(reasons, "; ")));
    return notice;
}

std::string DocumentNotice::text() const {
    using enum DocumentProblem;
    auto text = file;
    switch (problem) {
        case ValuesLost:
            text += fmt::format(" has values that can't be read: {}", fmt::join(lost, ", "));
            break;
        case Unreadable:
            text += " can't be read";
            break;
        case ChangedByHand:
            text += " was changed by another program while this one ran, which isn't in use";
            break;
        case ProfilesUnlisted:
            text +=
                fmt::format(" lists no profile, but there are files of profiles: {}", fmt::join(lost, ", "));
            break;
    }
    // The path of the copy is part of the text, so the same problem with another copy counts as a
    // new notice.
    if (copy) text += fmt::format("; the old content is kept as {}", *copy);
    if (!reason.empty()) text += fmt::format(" ({})", reason);
    return text;
}

DocumentNotices::DocumentNotices(std::function<void(std::string const& text)> announce)
    : announce_(std::move(announce)) {
    auto const file = home_path(HomeEntry::DocumentNotices);
    auto const text = file ? read_text(*file) : file.failure();
    // Without a readable file the list simply starts empty. Notices loaded here aren't entered in
    // `said_`, so they can be announced again in this run.
    if (!text) return;
    if (auto notices = read_json<std::vector<DocumentNotice>>(*text)) waiting_ = notices.take();
}

void DocumentNotices::add(DocumentNotice notice) {
    auto const text = notice.text();
    {
        std::lock_guard guard(mutex_);
        if (!said_.insert(text).second) return;
        // Drops the same notice left over from an earlier run, so that it doesn't wait twice.
        std::erase_if(waiting_, [&](auto const& other) { return other.text() == text; });
        waiting_.push_back(std::move(notice));
        auto const file = home_path(HomeEntry::DocumentNotices);
        auto const saved = file ? save_file_atomically(*file, write_json(waiting_)) : file.failure();
        // The notice still waits in memory then, and is announced all the same.
        if (!saved) log_failure(LogCategory::Config, saved.failure());
    }
    log_error(LogCategory::Config, "{}", text);
    // Called after the mutex is released, so the listener may call take() without a deadlock.
    announce_(text);
}

std::vector<DocumentNotice> DocumentNotices::take() {
    std::lock_guard guard(mutex_);
    // If the file can't be removed, the notices are still returned, but a later start may load
    // them again.
    if (auto const file = home_path(HomeEntry::DocumentNotices); file && !waiting_.empty())
        if (auto const removed = remove_file_if_exists(*file); !removed)
            log_failure(LogCategory::Config, removed.failure());
    return std::exchange(waiting_, {});
}

}  // namespace tolmo
