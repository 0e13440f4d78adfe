find_package(PkgConfig REQUIRED)
find_package(Boost REQUIRED CONFIG)
find_package(TBB REQUIRED)
find_package(Threads REQUIRED)

# Gives a target the libraries that pkg-config knows by these names. What it finds stands under a prefix of our own:
# a bare Qt5Gui_FOUND would keep the next find_package from looking.
function(tovix_use_packages target)
    foreach(package IN LISTS ARGN)
        if(NOT TARGET PkgConfig::tovix_${package})
            pkg_check_modules(tovix_${package} REQUIRED QUIET IMPORTED_TARGET GLOBAL ${package})
        endif()
        target_link_libraries(${target} PRIVATE PkgConfig::tovix_${package})
    endforeach()
endfunction()

# tovix_room([PACKAGES pkg-config names] [LATE packages] [LIBRARIES others] [OPTIONS compiler options])
#
# Late packages give only their headers: the library is loaded through platform/base/LateLibrary.h.
#
# Builds every source below the calling folder as an OBJECT library: out of a static one the linker would drop
# the class records, which nobody calls. Files named *Avx2.cpp are compiled for that instruction set.
function(tovix_room)
    cmake_parse_arguments(ROOM "" "" "PACKAGES;LATE;LIBRARIES;OPTIONS" ${ARGN})
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${PROJECT_SOURCE_DIR} OUTPUT_VARIABLE name)
    string(REPLACE / _ name ${name})
    file(GLOB_RECURSE plain CONFIGURE_DEPENDS *.cpp)
    set(avx2 ${plain})
    list(FILTER avx2 INCLUDE REGEX "Avx2\\.cpp$")
    list(FILTER plain EXCLUDE REGEX "Avx2\\.cpp$")
    if(NOT CMAKE_SYSTEM_PROCESSOR STREQUAL "x86_64")
        set(avx2 "")
    endif()

    foreach(kind plain avx2)
        if(NOT ${kind})
            continue()
        endif()
        set(target tovix_${name}_${kind})
        add_library(${target} OBJECT ${${kind}})
        target_include_directories(${target} PRIVATE ${PROJECT_SOURCE_DIR})
        target_compile_options(${target} PRIVATE ${ROOM_OPTIONS} $<$<STREQUAL:${kind},avx2>:-march=x86-64-v3>)
        target_link_libraries(${target} PRIVATE Boost::headers TBB::tbb ${ROOM_LIBRARIES})
        tovix_use_packages(${target} ${ROOM_PACKAGES})
        foreach(package IN LISTS ROOM_LATE)
            pkg_check_modules(tovix_${package} REQUIRED QUIET ${package})
            target_include_directories(${target} SYSTEM PRIVATE ${tovix_${package}_INCLUDE_DIRS})
        endforeach()
        set_property(GLOBAL APPEND PROPERTY TOVIX_OBJECTS_${kind} ${target})
    endforeach()
endfunction()

# The AVX2 objects come last: of an inline function the linker keeps the first copy, which must run anywhere.
function(tovix_link_rooms library)
    get_property(plain GLOBAL PROPERTY TOVIX_OBJECTS_plain)
    get_property(avx2 GLOBAL PROPERTY TOVIX_OBJECTS_avx2)
    set(rooms ${plain} ${avx2})
    foreach(room IN LISTS rooms)
        target_link_libraries(${library} PRIVATE $<BUILD_INTERFACE:${room}>)
    endforeach()
    target_link_libraries(${library} PUBLIC Boost::headers Threads::Threads PRIVATE TBB::tbb)
    # All is bound inside the library, so that a host's own CFile takes no place of ours, except for variables: of
    # those a host may hold the only copy.
    set(list ${CMAKE_CURRENT_BINARY_DIR}/variables.list)
    list(TRANSFORM rooms REPLACE ".+" "$<TARGET_OBJECTS:\\0>" OUTPUT_VARIABLE objects)
    file(GENERATE OUTPUT ${list}.objects CONTENT "\"$<JOIN:${objects},\"\n\">\"\n")
    add_custom_command(TARGET ${library} PRE_LINK VERBATIM
        COMMAND sh ${PROJECT_SOURCE_DIR}/cmake/variables.sh ${CMAKE_NM} ${list})
    target_link_options(${library} PRIVATE LINKER:--dynamic-list=${list} LINKER:--no-undefined
        LINKER:--wrap=__cxa_atexit # platform/base/ProcessEnd.h
        LINKER:-z,nodelete # its single instances and sleeping threads stay until the process ends
        LINKER:-z,pack-relative-relocs) # vtables alone have 55,000, which every start reads
    target_compile_features(${library} PUBLIC cxx_std_20)
    target_include_directories(${library} PUBLIC
        $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}> $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include>)
    set(soversion ${PROJECT_VERSION_MAJOR})
    if(soversion EQUAL 0) # until 1.0 each minor version may break a host
        set(soversion 0.${PROJECT_VERSION_MINOR})
    endif()
    set_target_properties(${library} PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${soversion})
endfunction()
