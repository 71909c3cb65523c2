# Generates the source file that defines the version, the source revision and the build time.
set(version "2.0.0")
execute_process(COMMAND git -C ${SOURCE} rev-parse --short=8 HEAD
                OUTPUT_VARIABLE revision OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
string(SUBSTRING "${revision}00000000" 0 8 revision)
string(TIMESTAMP time "%Y%m%d%H%M%S" UTC)
file(WRITE ${OUTPUT} "#include \"base/build_id.h\"

namespace qv {

std::string_view version() { return \"${version}\"; }
std::string_view build_hash() { return \"${version}-${revision}-${time}\"; }

}  // namespace qv
")
