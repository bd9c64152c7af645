# How everything is compiled.
set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS ON)  # statement expressions (TRY) and 128-bit integers
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

add_compile_options(-Wall -Wextra -Wno-missing-field-initializers -fpch-preprocess)
# GCC 12 moved a vector out of a std::expected half read: it mixes up the types that share its storage.
add_compile_options(-fno-strict-aliasing)
# Log lines and failures name their source file within the tree. ccache hands on relative paths.
add_compile_options(-fmacro-prefix-map=${CMAKE_SOURCE_DIR}/= -fmacro-prefix-map=../../=)

# Only the build itself starts these. A missing one is reported here, rather than amid its work.
find_program(CCACHE ccache PATHS ENV PATH NO_CACHE REQUIRED)
find_program(NPM npm PATHS ENV PATH NO_CACHE REQUIRED)

# Links in a third of the time, which the daily cycle of change and test feels.
find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# Set by the presets `asan`, `tsan` and `fuzz`.
set(SANITIZE "" CACHE STRING "address, thread or fuzzer")
if(SANITIZE STREQUAL "address")
  # The compiler's warnings about uninitialized values go astray in what the sanitizers add.
  # "vptr" opens a pipe for each check, which fails in tests that use up the descriptors.
  add_compile_options(-fsanitize=address,undefined -fno-sanitize=vptr -fno-sanitize-recover=undefined
                      -fno-omit-frame-pointer -Wno-maybe-uninitialized)
  add_link_options(-fsanitize=address,undefined)
elseif(SANITIZE STREQUAL "thread")
  add_compile_options(-fsanitize=thread -Wno-tsan)
  add_link_options(-fsanitize=thread)
elseif(SANITIZE STREQUAL "fuzzer")
  # Clang warns about a deprecated call inside libstdc++ 12's own stable_sort.
  add_compile_options(-fsanitize=fuzzer-no-link,address,undefined -fno-sanitize-recover=undefined
                      -Wno-deprecated-declarations)
  add_link_options(-fsanitize=address,undefined)
endif()

enable_testing()
