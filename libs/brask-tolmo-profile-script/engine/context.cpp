/*
 * Runs scripts in a JavaScriptCore context and passes the configuration in and out as JSON pieces.
 * bind_config() must come before the user's script: it joins the pieces into one global object and
 * sets up the log function. evaluate() runs a script, and answer_with() sorts its value by kind
 * and sends an object back in pieces, with unchanged ones given by place. An uncaught error goes
 * to answer(), which ends the process. The callbacks are plain functions, so they share their
 * state through variables of this namespace.
 */
#include "brask-tolmo-profile-script/engine/context.h"

#include <memory>
#include <unordered_map>

#include "brask-tolmo-profile-script/engine/answer.h"
#include "brask-tolmo-profile-script/engine/utf16.h"

namespace tolmo::engine {

namespace {

constexpr std::size_t most_value_characters = 32 << 20;  // far above what the program accepts

// Evaluated before any user script, which could replace the built-in functions that they capture.
constexpr auto join_pieces = R"((config, piece) => {
    for (const name of Object.keys(piece))
        if (Object.hasOwn(config, name)) config[name].push(...piece[name]);
        else Object.defineProperty(config, name,
            {value: piece[name], writable: true, enumerable: true, configurable: true});
})";
// Arrays, functions, objects with a toJSON and objects without keys go to `add` whole, since
// cutting them by key would change their JSON. `keys` and `isArray` are captured, and `items` is
// filled by index, because a script may have replaced methods such as slice() or push().
constexpr auto cut_into_pieces = R"((() => {
    const {keys} = Object, {isArray} = Array;
    return (value, most, add) => {
        const names = keys(value);
        if (isArray(value) || typeof value === "function" || value.toJSON || !names.length) return add(value);
        for (let i = 0; i < names.length; ++i) {
            const name = names[i], member = value[name];
            if (!isArray(member) || member.length <= most || member.toJSON) add({[name]: member});
            else for (let from = 0; from < member.length; from += most) {
                const items = [];
                for (let at = from; at < from + most && at < member.length; ++at) items[at - from] = member[at];
                add({[name]: items});
            }
        }
    };
})())";

struct Release {
    void operator()(JSStringRef string) const { JSStringRelease(string); }
};
using String = std::unique_ptr<OpaqueJSString, Release>;

// The API copies the characters, so the converted text may end with this function.
String make_string(std::string_view text) {
    auto wide = to_utf16(text);
    return String(JSStringCreateWithCharacters(reinterpret_cast<JSChar const*>(wide.data()), wide.size()));
}

Utf8 read_string(String const& string) {
    return to_utf8({reinterpret_cast<char16_t const*>(JSStringGetCharactersPtr(string.get())),
                    JSStringGetLength(string.get())});
}

std::string text_of(JSContextRef context, JSValueRef value) {
    // The conversion can run the script's own toString(), which may throw in turn; the string is
    // then null.
    String text(JSValueToStringCopy(context, value, nullptr));
    return text ? read_string(text).text : "an error without a text";
}

// The error's text and, if it knows it, the line of the script where it arose.
std::vector<std::string> error_and_line(JSContextRef context, JSValueRef error) {
    std::vector<std::string> texts{text_of(context, error)};
    // A script can throw anything: `throw "x"` gives a text and no line.
    if (JSValueIsObject(context, error)) {
        auto object = JSValueToObject(context, error, nullptr);
        auto line = JSObjectGetProperty(context, object, make_string("line").get(), nullptr);
        if (line && JSValueIsNumber(context, line)) texts.push_back(text_of(context, line));
    }
    return texts;
}

// A script that truncates a node's name can split an emoji. JSON.stringify writes the unpaired surrogate as
// an escape, the only kind that begins with \ud, and our JSON reader would reject it.
std::string without_half_pairs(std::string json) {
    for (std::size_t at = 0; (at = json.find('\\', at)) != json.npos; at += 2)
        if (json.compare(at, 3, "\\ud") == 0) json.replace(at, 6, "\\ufffd");
    return json;
}

// __tolmo_log__, which `console` calls. It throws plain strings.
JSValueRef record_script_log(JSContextRef context, JSObjectRef, JSObjectRef, std::size_t count,
                             JSValueRef const values[], JSValueRef* error) {
    auto undefined = JSValueMakeUndefined(context);
    auto refuse = [&](char const* text) {
        *error = JSValueMakeString(context, make_string(text).get());
        // The API throws what stands in `error`; the returned value is then of no account.
        return undefined;
    };
    if (count == 0) return refuse("Missing level argument");
    // Converting an object may run script code. If that throws, `error` is already set and must
    // not be overwritten.
    String level(JSValueToStringCopy(context, values[0], error));
    if (!level) return undefined;
    auto level_text = read_string(level);
    if (!level_text.whole) return refuse("Failed to convert level to string");

    if (count == 1) return refuse("Missing data argument");
    String data(JSValueToStringCopy(context, values[1], error));
    if (!data) return undefined;
    auto data_text = read_string(data);
    if (!data_text.whole) return refuse("Failed to convert data to string");

    // A refusal is thrown into the script, which may catch it and go on.
    auto* refusal = add_log_entry(std::move(level_text.text), std::move(data_text.text));
    return refusal ? refuse(refusal) : undefined;
}

// The keys are views of the request's texts, which therefore have to live until the answer is
// written.
std::unordered_map<std::string_view, std::size_t> sent;  // the pieces of the request and their places
std::vector<std::string> returned;
std::size_t returned_characters = 0;

JSValueRef add_piece(JSContextRef context, JSObjectRef, JSObjectRef, std::size_t, JSValueRef const values[],
                     JSValueRef* error) {
    String json(JSValueCreateJSONString(context, values[0], 0, error));
    // A function has no JSON text and so adds no piece. An exception, say from a toJSON, is left
    // in `error` for the API to throw.
    if (json) {
        returned_characters += JSStringGetLength(json.get());
        // The sum runs over all pieces and counts UTF-16 units. Testing it before the conversion
        // ends an oversized answer early.
        if (returned_characters > most_value_characters) answer(Outcome::too_large);
        auto text = without_half_pairs(read_string(json).text);
        // Compares texts, not values: a piece that means the same but is written differently is
        // sent in full, which costs only size.
        auto same = sent.find(text);
        // "#2" stands for the third piece sent. No JSON text begins with "#", so the two forms
        // can't be confused.
        returned.push_back(same == sent.end() ? std::move(text) : '#' + std::to_string(same->second));
    }
    return JSValueMakeUndefined(context);
}

}  // namespace

// `context_` has to be the first member, since the others are made by running scripts in it. They
// are fetched now so that a user script that replaces Promise or an Object function can't affect
// them.
Context::Context()
    : context_(JSGlobalContextCreate(nullptr)),
      promise_(object("Promise")),
      join_(object(join_pieces)),
      cut_(object(cut_into_pieces)) {}

JSObjectRef Context::object(std::string_view script) {
    return JSValueToObject(context_, evaluate(script), nullptr);
}

// Returns only if the script ran to its end. Lines are counted from 1, which is what
// error_and_line() reports.
JSValueRef Context::evaluate(std::string_view script) {
    JSValueRef error = nullptr;
    auto value = JSEvaluateScript(context_, make_string(script).get(), nullptr, nullptr, 1, &error);
    if (error) answer(Outcome::failed, error_and_line(context_, error));
    return value;
}

// A failure here is `unbound`, which keeps it apart from an error of the user's script, `failed`.
void Context::set_global(std::string_view name, JSValueRef value, JSPropertyAttributes attributes) {
    JSValueRef error = nullptr;
    JSObjectSetProperty(context_, JSContextGetGlobalObject(context_), make_string(name).get(), value,
                        attributes, &error);
    if (error) answer(Outcome::unbound, {text_of(context_, error)});
}

void Context::bind_config(Texts const& pieces) {
    JSValueRef function =
        JSObjectMakeFunctionWithCallback(context_, make_string("__tolmo_log__").get(), record_script_log);
    // Sets the length to 2, for level and data. It takes defineProperty because assignment doesn't
    // change a function's length.
    auto set_length = object("log => Object.defineProperty(log, 'length', {value: 2})");
    JSObjectCallAsFunction(context_, set_length, nullptr, 1, &function, nullptr);
    set_global("__tolmo_log__", function, kJSPropertyAttributeDontEnum);

    auto config = JSObjectMake(context_, nullptr, nullptr);
    for (std::size_t place = 0; place < pieces.size(); ++place) {
        auto piece = pieces[place];
        // Of equal pieces the first place is kept, which serves as well as a later one.
        sent.emplace(piece, place);
        JSValueRef values[] = {config, JSValueMakeFromJSONString(context_, make_string(piece).get())};
        JSValueRef error = nullptr;
        // The parser returns null for invalid JSON, so this has to be tested before the value is
        // passed on.
        if (!values[1]) answer(Outcome::unbound, {"the configuration is not JSON"});
        // The joining script appends to a list that is already there and defines other members, so
        // that even a key such as "__proto__" becomes ordinary data.
        JSObjectCallAsFunction(context_, join_, nullptr, 2, values, &error);
        if (error) answer(Outcome::unbound, {text_of(context_, error)});
    }
    set_global("__tolmo_config__", config, kJSPropertyAttributeNone);
}

// Never returns. A string, true and an object each have an outcome of their own; false, null,
// undefined, numbers and promises are `other`.
void Context::answer_with(JSValueRef value) {
    if (JSValueIsString(context_, value)) {
        auto text = read_string(String(JSValueToStringCopy(context_, value, nullptr)));
        // A string that can't be converted whole is answered as an empty text.
        answer(Outcome::text, {text.whole ? text.text : ""});
    }
    if (JSValueIsBoolean(context_, value) && JSValueToBoolean(context_, value)) answer(Outcome::yes);
    // A promise would be written as an empty object, as if the script had emptied the configuration.
    if (!JSValueIsObject(context_, value) ||
        JSValueIsInstanceOfConstructor(context_, value, promise_, nullptr))
        answer(Outcome::other);

    JSValueRef error = nullptr;
    JSValueRef values[] = {value, JSValueMakeNumber(context_, most_items_in_piece),
                           JSObjectMakeFunctionWithCallback(context_, nullptr, add_piece)};
    // Fills `returned` through add_piece(). A top-level array arrives there as one piece, which
    // read_piece() in config_pieces.cpp rejects as no object.
    JSObjectCallAsFunction(context_, cut_, nullptr, 3, values, &error);
    // Getters and toJSON functions of the script run during the cutting, so an error here counts
    // as the script's.
    if (error) answer(Outcome::failed, {text_of(context_, error)});
    answer(returned.empty() ? Outcome::other : Outcome::object, returned);  // functions have no JSON text
}

}  // namespace tolmo::engine
