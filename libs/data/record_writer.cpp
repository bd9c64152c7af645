/*
 * Turns an object in memory into YAML or JSON text by walking its Shape and the object side by
 * side. One recursive walk serves both formats: write picks a branch by kind, and the branches for
 * lists, maps, records and choices call it again for what they hold. A value that can't be kept
 * leaves a failure behind while the walk goes on, and take hands over either that failure or the
 * text.
 */
#include "data/json_emitter.h"
#include "data/record.h"
#include "data/yaml_emitter.h"

namespace tolmo::shapes {

namespace {

// Writes anything with a Shape through either emitter.
template <class Emitter>
class RecordWriter {
public:
    // The casts are unchecked: source must point to an object of the very type that shape
    // describes. A present optional is written as its bare inner value.
    void write(Shape const& shape, void const* source) {
        switch (shape.kind) {
            case Shape::Kind::nothing:
            case Shape::Kind::unread:
                return out_.plain({});
            case Shape::Kind::boolean:
                return out_.boolean(*static_cast<bool const*>(source));
            case Shape::Kind::whole:
                return out_.plain(shape.as<WholeShape>().get(source));
            case Shape::Kind::real:
                return out_.plain(*static_cast<double const*>(source));
            case Shape::Kind::text:
                return out_.text(*static_cast<Text const*>(source));
            case Shape::Kind::string:
                return out_.text(*static_cast<std::string const*>(source));
            case Shape::Kind::enumeration:
                return out_.text(word_at(shape.as<EnumerationShape>(), source).text);
            case Shape::Kind::open:
                return out_.text(shape.as<OpenShape>().get(source));
            case Shape::Kind::optional:
                if (auto const* inner = shape.as<OptionalShape>().get(source))
                    return write(*shape.as<OptionalShape>().inner, inner);
                return out_.plain({});
            case Shape::Kind::list:
                return write_list(shape.as<ListShape>(), source);
            case Shape::Kind::map:
                return write_map(shape.as<MapShape>(), source);
            case Shape::Kind::record:
                return write_record(shape.as<RecordShape>(), source);
            case Shape::Kind::choice:
                return write_choice(shape.as<ChoiceShape>(), source);
            case Shape::Kind::value:
                return emit(*static_cast<Value const*>(source), out_);
            case Shape::Kind::mapping:
                return emit(*static_cast<Mapping const*>(source), out_);
            case Shape::Kind::printed:
                return out_.text(shape.as<PrintedShape>().form(source).name);
        }
    }

    Result<std::string> take() {
        // A failure wins over the text, so call this once the whole walk is done.
        if (failure_) return *failure_;
        return out_.take();
    }

private:
    void write_list(ListShape const& shape, void const* source) {
        auto [first, count] = shape.items(source);
        out_.begin_list();
        // Items lie side by side, so with an item_size of 24 the item at index 2 starts at byte
        // 48. An empty list never touches first.
        for (std::size_t i = 0; i < count; ++i)
            write(*shape.item, static_cast<char const*>(first) + i * shape.item_size);
        out_.end_list();
    }

    void write_map(MapShape const& shape, void const* source) {
        // visit takes a plain function pointer, so the lambda can't capture; the writer and the
        // item's shape travel through the void pointer instead.
        struct Visitor {
            RecordWriter& writer;
            Shape const& item;
        } visitor{*this, *shape.item};
        out_.begin_mapping();
        shape.visit(source, &visitor, [](void* to, std::string_view key, void const* item) {
            auto& visitor = *static_cast<Visitor*>(to);
            visitor.writer.out_.key(key);
            visitor.writer.write(visitor.item, item);
        });
        out_.end_mapping();
    }

    void write_record(RecordShape const& shape, void const* source) {
        if (shape.rules.as_list) {
            out_.begin_list();
            for (auto const& field : shape.fields)
                if (auto const* value = member(source, field);
                    !field.is_omitted || !is_absent(*field.shape, value))
                    write(*field.shape, value);
            return out_.end_list();
        }
        out_.begin_mapping();
        write_fields(shape, source);
        out_.end_mapping();
    }

    // Begins and ends no mapping itself, so that write_choice can place the fields beside the tag
    // in a mapping it has already begun.
    void write_fields(RecordShape const& shape, void const* source) {
        for (auto const& field : shape.fields) {
            auto const* value = member(source, field);
            // This has to come before the key: once a key is out, a value must follow it.
            if (field.is_omitted && is_absent(*field.shape, value)) continue;
            out_.key(field);
            // A field's keeping applies to YAML only; JSON gets the value as it is in memory.
            if constexpr (std::same_as<Emitter, YamlEmitter>)
                if (field.row->keeping) {
                    write_kept(field, value);
                    continue;
                }
            write(*field.shape, value);
        }
        if (!shape.other_keys) return;
        // These entries go to the same level as the fields, after them. Each key must be a text,
        // since text() is dereferenced.
        for (auto const& [key, value] : *static_cast<Mapping const*>(member(source, *shape.other_keys))) {
            out_.key(*key.text());
            emit(value, out_);
        }
    }

    void write_kept(FieldShape const& field, void const* value) {
        // A field with a keeping must be an optional of Text or std::string: any inner kind but
        // text is cast to std::string.
        auto const& optional = field.shape->template as<OptionalShape>();
        auto const* text = optional.get(value);
        if (!text) return out_.plain({});
        auto kept = field.row->keeping->write(optional.inner->kind == Shape::Kind::text
                                                  ? static_cast<Text const*>(text)->view()
                                                  : std::string_view(*static_cast<std::string const*>(text)));
        if (!kept.ok()) {
            // The key is already out, so an empty value completes the pair and the walk can go on.
            failure_ = kept.failure();
            return out_.plain({});
        }
        out_.text(*kept);
    }

    // {"tag": "case", fields…}; with a key for the content {"tag": "case", "content": …}; without a
    // tag {"case": …}, or just "case" when there is nothing in it.
    void write_choice(ChoiceShape const& shape, void const* source) {
        auto const& one = shape.cases[shape.index(source)];
        auto const* record = one.get(source);
        bool is_empty = one.record->fields.empty();
        if (shape.rules.tag.empty() && is_empty) return out_.text(one.text);

        out_.begin_mapping();
        if (!shape.rules.tag.empty()) {
            out_.key(shape.rules.tag);
            out_.text(one.text);
        }
        if (!shape.rules.tag.empty() && shape.rules.content.empty()) {
            write_fields(*one.record, record);
        } else if (!is_empty) {
            out_.key(shape.rules.tag.empty() ? std::string_view(one.text) : shape.rules.content);
            // An unnamed first field stands for the whole content: an untagged case "limit"
            // holding 5 gives {"limit": 5}, where a field named n gives {"limit": {"n": 5}}.
            auto const& first = one.record->fields.front();
            if (first.row->is_unnamed)
                write(*first.shape, member(record, first));
            else
                write_record(*one.record, record);
        }
        out_.end_mapping();
    }

    Emitter out_;
    std::optional<Failure> failure_;
};

}  // namespace

Result<std::string> write_yaml(Shape const& shape, void const* source) {
    RecordWriter<YamlEmitter> writer;
    writer.write(shape, source);
    return writer.take();
}

std::string write_json(Shape const& shape, void const* source) {
    RecordWriter<JsonEmitter> writer;
    writer.write(shape, source);
    // Only write_kept sets failure_, and it is called for YAML alone, so the Result from the first
    // take holds no failure of the walk.
    return writer.take().take();
}

}  // namespace tolmo::shapes
