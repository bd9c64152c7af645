/*
 * Builds and reads the chain of links behind a Failure. Adding context creates new links over the
 * shared old ones, so failures already handed out keep their texts.
 */
#include "base/failure.h"

namespace tolmo {

Failure::Failure(std::string message)
    : link_(std::make_shared<Link>(Link{std::move(message), {}, nullptr})) {}

std::string Failure::full() const {
    std::string text = link_->message;
    for (auto const* link = link_->cause.get(); link; link = link->cause.get()) {
        text += text.ends_with('.') || text.ends_with("。") ? " " : ": ";
        text += link->message;
    }
    return text;
}

Failure Failure::context(std::string message) const { return context(Failure(std::move(message))); }

Failure Failure::context(Failure outer) const {
    // Rebuild the outer chain from its innermost link, so that shared links stay as they are.
    std::vector<Link const*> links;
    for (auto const* link = outer.link_.get(); link; link = link->cause.get()) links.push_back(link);
    std::shared_ptr<Link> top = link_;
    // For outer A over B put on C, B is copied over C first, then A over that copy, which reads
    // "A: B: C".
    for (auto link = links.rbegin(); link != links.rend(); ++link) {
        auto copy = std::make_shared<Link>(**link);
        copy->cause = top;
        top = std::move(copy);
    }
    return Failure(std::move(top));
}

std::optional<Failure> Failure::cause() const {
    if (!link_->cause) return std::nullopt;
    // Copies one link, as causes are stored const; the links below stay shared.
    return Failure(std::make_shared<Link>(*link_->cause));
}

}  // namespace tolmo
