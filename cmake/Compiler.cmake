set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

# Warnings are errors only where CMAKE_COMPILE_WARNING_AS_ERROR is set: the next compiler has new ones.
add_compile_options(
    -Wall -Wextra
    -Wno-missing-field-initializers # members have defaults, and initialisers name only what differs
    -Wno-psabi                      # vectors cross no interface
    -ffp-contract=off               # every processor gives the same bytes
    -fno-math-errno -fno-trapping-math -fno-semantic-interposition)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    add_compile_options(-Wno-restrict # g++ 12 sees overlaps in std::string that are not there
                        -fvect-cost-model=dynamic)
else()
    add_compile_options(-Wno-unknown-warning-option) # the false alarms of g++ that rooms silence
endif()
if(CMAKE_CXX_COMPILER_VERSION VERSION_GREATER_EQUAL 13)
    add_compile_options(-Wno-overloaded-virtual) # each class has its own assignment
endif()

if(TOVIX_SANITIZE)
    add_compile_options(-fsanitize=${TOVIX_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer
                        -Wno-maybe-uninitialized -Wno-array-bounds -Wno-stringop-overflow) # false alarms there
    add_link_options(-fsanitize=${TOVIX_SANITIZE})
endif()
