/*
 * These checks ask a service for a page or an API reply and turn it into a Verdict, a status with
 * perhaps a region label. Requests go through the CheckClient, with the caller's wait handed on to
 * each. Bilibili is judged by a code in its JSON, the others by text readers from readers.h.
 * Bahamut and TikTok may need several requests, where a later one uses or completes what an
 * earlier one gave.
 */
#include "brask-tolmo-media-unlock/checks.h"
#include "brask-tolmo-media-unlock/readers.h"
#include "data/json.h"

namespace tolmo::media_unlock {

namespace {

// Null where there is no text, or no JSON.
Value json_in(std::optional<std::string> const& text) { return read_json(text.value_or("")).value_or({}); }

// Asks for an episode that is licensed for one region alone.
Verdict check_bilibili(CheckClient& client, std::string_view video, int episode, Wait const& wait) {
    // `video` goes in unescaped because it is itself a piece of the query: one pair, or two joined
    // with "&".
    auto target = fmt::format(
        "/pgc/player/web/playurl?{}&qn=0&type=&otype=json&ep_id={}&fourk=1&fnver=0&fnval=16&module=bangumi",
        video, episode);
    auto code = json_in(client.fetch_text(client.url(&Hosts::bilibili_api, target), wait))["code"].integer();
    // 0 reads as "Yes" and -10403 as "No"; another code, say -404, is "Failed".
    if (code == 0) return {"Yes"};
    return {code == -10403 ? "No" : "Failed"};
}

Verdict fetch_tiktok_result(CheckClient& client, std::string_view target, Wait const& wait) {
    auto reply = client.get(client.url(&Hosts::tiktok, target), wait);
    if (!reply || !reply->text) return {"Failed"};
    return {read_tiktok_verdict(reply->status, *reply->text), extract_region_field(*reply->text)};
}

}  // namespace

Verdict check_bilibili_mainland(CheckClient& client, Wait const& wait) {
    return check_bilibili(client, "avid=82846771", 307247, wait);
}

Verdict check_bilibili_hk_mo_tw(CheckClient& client, Wait const& wait) {
    return check_bilibili(client, "avid=18281381&cid=29892777", 183799, wait);
}

Verdict check_bahamut_anime(CheckClient& client, Wait const& wait) {
    auto fetch = [&](std::string_view target) {
        return client.fetch_text(
            client.url(&Hosts::bahamut, target), wait,
            {{"User-Agent",
              "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) "
              "Chrome/122.0.0.0 Safari/537.36"}});
    };
    auto const device = json_in(fetch("/ajax/getdeviceid.php"))["deviceid"];
    if (!device.text()) return {"Failed"};
    // The request carries the device id of the first reply, so the two can't be swapped or run
    // side by side.
    auto token = fetch("/ajax/token.php?adID=89422&sn=37783&device=" + device.text()->str());
    // No reply gives "No" as well as a reply without the marker; if the deadline was the cause,
    // run_unlock_check() turns that into "Failed".
    if (!token || !token->contains("animeSn")) return {"No"};
    // The page is a temporary, so the view into it must become an owned label within this
    // statement. Without a region the verdict is still "Yes".
    return {"Yes", region_label_if_any(text_between(fetch("/").value_or(""), "data-geo=\"", '"'))};
}

Verdict check_spotify(CheckClient& client, Wait const& wait) {
    auto reply = client.get(
        client.url(&Hosts::spotify, "/api/content/v1/country-selector?platform=web&format=json"), wait);
    if (!reply) return {"Failed"};
    // A region in the reply's address wins over one in its body.
    auto region = region_from_url_path(reply->url);
    return {read_spotify_verdict(reply->status, reply->text_or_empty()),
            region ? region : extract_country_code_field(reply->text_or_empty())};
}

Verdict check_tiktok(CheckClient& client, Wait const& wait) {
    auto trace = fetch_tiktok_result(client, "/cdn-cgi/trace", wait);
    if (trace.region && trace.status != "Failed") return trace;
    auto home = fetch_tiktok_result(client, "/", wait);
    // A "No" from the trace stands, and the home page then only adds a region. In the other cases
    // the home page's status counts: trace "Failed" and home "Yes" give "Yes".
    return {trace.status == "No" ? trace.status : home.status, trace.region ? trace.region : home.region};
}

}  // namespace tolmo::media_unlock
