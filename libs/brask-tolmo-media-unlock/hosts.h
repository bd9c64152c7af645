// Where the checked services are, and the client tokens that two of them ask for.
#pragma once

#include <string>

namespace tolmo::media_unlock {

// Scheme and host, without a final "/".
struct Hosts {
    // If set, this takes the place of every host.
    std::string common_origin{};
    auto origin(std::string Hosts::* service) const {
        return common_origin.empty() ? this->*service : common_origin;
    }

    std::string bilibili_api = "https://api.bilibili.com";
    std::string chatgpt = "https://chat.openai.com";
    std::string openai_api = "https://api.openai.com";
    std::string claude = "https://claude.ai";
    std::string gemini = "https://gemini.google.com";
    std::string muse{};  // not asked while this is empty
    std::string youtube = "https://www.youtube.com";
    std::string bahamut = "https://ani.gamer.com.tw";
    std::string netflix_speed_test = "https://api.fast.com";
    std::string netflix = "https://www.netflix.com";
    std::string disney_api = "https://disney.api.edge.bamgrid.com";
    std::string disney_bare = "https://disneyplus.com";
    std::string disney = "https://www.disneyplus.com";
    std::string prime_video = "https://www.primevideo.com";
    std::string spotify = "https://www.spotify.com";
    std::string tiktok = "https://www.tiktok.com";
};

// Never logged. Without its token Netflix begins at the title pages, and Disney+ fails.
struct Tokens {
    std::string netflix_speed_test, disney_client;
};

}  // namespace tolmo::media_unlock
