// Runs in the top frame of our own pages before their scripts. TOKEN is a random secret: every
// frame can reach the message handler, but only messages that carry the token are accepted.
//
// A call's reply is a text: {"ok":…}, {"err":…} or {"err":"…","fault":…}, or the path where a large one is to be fetched.
// It arrives as the message of a rejection; live_page.cpp says why.
#pragma once

namespace tolmo {

inline constexpr char page_script[] = R"js(
(() => {
    const token = "TOKEN";
    const program = window.webkit.messageHandlers.program;
    const early = []; // until the page's own script listens
    let listener = (messages) => early.push(...messages);

    async function call(command, args, id) {
        const bytes = args instanceof Uint8Array;
        let reply = await program.postMessage([token, command, bytes ? args.toBase64() : JSON.stringify(args), bytes, id])
            .catch((rejection) => /^[{/]/.test(rejection.message) ? rejection.message : Promise.reject(rejection));
        if (reply.startsWith("/")) {
            const large = await fetch(reply);
            if (reply.endsWith("/bytes")) return new Uint8Array(await large.arrayBuffer());
            reply = await large.text();
        }
        const answer = JSON.parse(reply);
        if ("fault" in answer) throw { detail: answer.err, fault: answer.fault };
        if ("err" in answer) throw answer.err;
        return answer.ok;
    }

    Object.defineProperty(window, "__TOLMO_SHELL__", { value: Object.freeze({
        call,
        hear(by) {
            listener = by;
            if (early.length) queueMicrotask(() => by(early.splice(0)));
        },
        take(messages) { listener(JSON.parse(messages)); },
    }) });
})();
)js";

}  // namespace tolmo
