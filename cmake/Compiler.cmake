set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

add_compile_options(
    -Wall -Wextra $<$<BOOL:${PROJECT_IS_TOP_LEVEL}>:-Werror>
    -Wno-missing-field-initializers # members have defaults, and initialisers name only what differs
    -Wno-restrict                   # g++ 12 sees overlaps in std::string that are not there
    -Wno-psabi                      # vectors cross no interface
    -ffp-contract=off               # every processor gives the same bytes
    -fno-math-errno -fno-trapping-math -fvect-cost-model=dynamic -fno-semantic-interposition)

if(TOVIX_SANITIZE)
    add_compile_options(-fsanitize=${TOVIX_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer
                        -Wno-maybe-uninitialized -Wno-array-bounds -Wno-stringop-overflow) # false alarms there
    add_link_options(-fsanitize=${TOVIX_SANITIZE})
endif()
