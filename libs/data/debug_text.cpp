/*
 * Writes an object described by a Shape as readable text, on one line or indented over several.
 * `debug_text` makes a DebugWriter for each call; its `write` switches on the shape's kind, reads
 * the untyped source as that kind and calls itself for the parts inside. Records and printed forms
 * meet in `write_form`, while trees of Value go through `write_value`, which needs no shape. Line
 * breaks and the depth shared by all nesting are handled in `group` alone.
 */
#include "data/json.h"
#include "data/record.h"

namespace tolmo::shapes {

namespace {

class DebugWriter {
public:
    explicit DebugWriter(bool in_lines) : in_lines_(in_lines) {}

    // `source` must point to an object of exactly the type that `shape` describes: the casts below
    // check nothing.
    void write(Shape const& shape, void const* source) {
        switch (shape.kind) {
            case Shape::Kind::nothing:
            case Shape::Kind::unread:
                out_ += "()";
                break;
            case Shape::Kind::boolean:
                out_ += *static_cast<bool const*>(source) ? "true" : "false";
                break;
            case Shape::Kind::whole:
                out_ += write_json(shape.as<WholeShape>().get(source));
                break;
            case Shape::Kind::real:
                out_ += write_json(Value(*static_cast<double const*>(source)));
                break;
            case Shape::Kind::text:
                quote(*static_cast<Text const*>(source));
                break;
            case Shape::Kind::string:
                quote(*static_cast<std::string const*>(source));
                break;
            case Shape::Kind::enumeration:
                // The word's name, not its text: a row `word(x, "install", "Install")` prints as
                // Install, without quotes.
                out_ += word_at(shape.as<EnumerationShape>(), source).name;
                break;
            case Shape::Kind::open:
                out_ += shape.as<OpenShape>().get(source);
                break;
            case Shape::Kind::optional:
                // A value counts as a group of one: `Some(5)`, or in lines the 5 on its own line
                // with a comma after it.
                if (auto const* inner = shape.as<OptionalShape>().get(source))
                    group("Some(", ")", 1,
                          [&](std::size_t) { write(*shape.as<OptionalShape>().inner, inner); });
                else
                    out_ += "None";
                break;
            case Shape::Kind::list: {
                auto const& list = shape.as<ListShape>();
                auto [first, count] = list.items(source);
                // The list's type is unknown here, so items are found by bytes: with an item size
                // of 16, the third starts 32 bytes after the first.
                group("[", "]", count, [&, first = static_cast<char const*>(first)](std::size_t i) {
                    write(*list.item, first + i * list.item_size);
                });
                break;
            }
            case Shape::Kind::map:
                write_map(shape.as<MapShape>(), source);
                break;
            case Shape::Kind::record:
                write_record(shape.as<RecordShape>(), source);
                break;
            case Shape::Kind::choice: {
                auto const& choice = shape.as<ChoiceShape>();
                auto const& one = choice.cases[choice.index(source)];
                write_record(*one.record, one.get(source));
                break;
            }
            case Shape::Kind::value:
                write_value(*static_cast<Value const*>(source));
                break;
            case Shape::Kind::mapping:
                write_value(*static_cast<Mapping const*>(source));
                break;
            case Shape::Kind::printed:
                write_form(shape.as<PrintedShape>().form(source));
                break;
        }
    }
    // Moves the text out, so the writer is done after this.
    std::string take() { return std::move(out_); }

private:
    // Puts parts between brackets: "[a, b]", or each on a line of its own.
    template <class Part>
    void group(std::string_view open, std::string_view close, std::size_t count, Part part) {
        out_ += open;
        // Parts are written while the depth is raised, so a group inside another indents by 8, the
        // next by 12. In lines, [1, 2] gives "[", "    1,", "    2," and "]", each on its own
        // line; without parts both brackets stay together.
        depth_ += 4;
        for (std::size_t i = 0; i < count; ++i) {
            if (in_lines_)
                out_.append("\n").append(depth_, ' ');
            else if (i > 0)
                out_ += ", ";
            part(i);
            if (in_lines_) out_ += ',';
        }
        depth_ -= 4;
        if (in_lines_ && count > 0) out_.append("\n").append(depth_, ' ');
        out_ += close;
    }

    void write_record(RecordShape const& record, void const* source) {
        DebugForm form(record.name);
        for (auto const& field : record.fields)
            form.members.push_back(
                {field.row->is_unnamed ? "" : field.row->name, field.shape, member(source, field)});
        write_form(form);
    }

    void write_form(DebugForm const& form) {
        out_ += form.name;
        auto const& members = form.members;
        if (members.empty()) return;
        // The first member decides for all: without a name they stand in parentheses, as in
        // `Name(1)`, otherwise in braces, as in `Name { a: 1 }`.
        bool is_unnamed = members.front().name.empty();
        auto open = is_unnamed ? "(" : in_lines_ ? " {" : " { ";
        auto close = is_unnamed ? ")" : in_lines_ ? "}" : " }";
        group(open, close, members.size(), [&](std::size_t i) {
            if (!is_unnamed) out_.append(members[i].name).append(": ");
            write(*members[i].shape, members[i].value);
        });
    }

    void write_map(MapShape const& map, void const* source) {
        // Collected first, since `group` needs the count before it starts. Keys are copied, but
        // items are only pointed to, so the map must not change until they are written.
        std::vector<std::pair<std::string, void const*>> entries;
        map.visit(source, &entries, [](void* to, std::string_view key, void const* item) {
            static_cast<decltype(entries)*>(to)->emplace_back(key, item);
        });
        group("{", "}", entries.size(), [&](std::size_t i) {
            quote(entries[i].first);
            out_ += ": ";
            write(*map.item, entries[i].second);
        });
    }

    void write_value(Value const& value) {
        if (auto* text = value.text()) {
            out_ += "String(";
            quote(*text);
            out_ += ')';
        } else if (value.is_null()) {
            out_ += "Null";
        } else if (value.is_boolean() || value.is_number()) {
            out_.append(value.is_boolean() ? "Bool(" : "Number(").append(write_json(value)) += ')';
        } else if (auto* list = value.list()) {
            group("Sequence [", "]", list->size(), [&](std::size_t i) { write_value((*list)[i]); });
        } else if (auto* mapping = value.mapping()) {
            group("Mapping {", "}", mapping->size(), [&](std::size_t i) {
                write_value(mapping->begin()[i].key);
                out_ += ": ";
                write_value(mapping->begin()[i].value);
            });
        } else {
            // Only a tagged value is left, so `tag()` is there to be read.
            out_.append(value.tag()->view()) += ' ';
            write_value(value.without_tag());
        }
    }

    void quote(std::string_view text) {
        out_ += '"';
        for (char c : text) {
            if (c == '"' || c == '\\')
                (out_ += '\\') += c;
            else if (c == '\n')
                out_ += "\\n";
            else if (c == '\r')
                out_ += "\\r";
            else if (c == '\t')
                out_ += "\\t";
            else if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f)
                out_ += fmt::format("\\u{{{:x}}}", static_cast<int>(c));
            else
                out_ += c;
        }
        out_ += '"';
    }

    bool in_lines_;
    std::size_t depth_ = 0;
    std::string out_;
};

}  // namespace

std::string debug_text(Shape const& shape, void const* source, bool in_lines) {
    DebugWriter writer(in_lines);
    writer.write(shape, source);
    return writer.take();
}

}  // namespace tolmo::shapes
