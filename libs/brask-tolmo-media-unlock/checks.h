// The check of each service. None fails: what goes wrong becomes a status. The runner bounds their time.
#pragma once

#include "brask-tolmo-media-unlock/check_client.h"

namespace tolmo::media_unlock {

struct Verdict {
    std::string status;
    std::optional<std::string> region{};
};

using Check = Verdict(CheckClient& client, Wait const& wait);

// streaming_checks.cpp
Check check_netflix, check_disney_plus, check_prime_video, check_youtube_premium;
// ai_checks.cpp
Check check_chatgpt, check_claude, check_gemini, check_muse_ai;
// regional_checks.cpp
Check check_bilibili_mainland, check_bilibili_hk_mo_tw, check_bahamut_anime, check_spotify, check_tiktok;

}  // namespace tolmo::media_unlock
