#include "record/json.h"
#include "record/reader.h"
#include "record/text_input.h"

namespace qv::record::detail {

void read_document(std::string_view text, const Shape& shape, void* target) {
    TextInput input(text);
    Reader(input).read(shape, target);
    input.end_text();
}

void read_body(std::string_view text, const Shape& shape, void* target) {
    TextInput input(text);
    input.reports_path = true;
    Reader(input).read(shape, target);
}

void read_value(const Json& value, const Shape& shape, void* target) {
    const BufferedValue buffered = buffer_value(value);
    BufferedInput input(buffered);
    Reader(input).read(shape, target);
}

}  // namespace qv::record::detail
