include(CMakeFindDependencyMacro)
find_dependency(Boost CONFIG)
find_dependency(Threads)
include(${CMAKE_CURRENT_LIST_DIR}/TovixGDITargets.cmake)

foreach(component IN LISTS TovixGDI_FIND_COMPONENTS) # the only one is Dialogs
    include(${CMAKE_CURRENT_LIST_DIR}/TovixGDI${component}.cmake OPTIONAL RESULT_VARIABLE TovixGDI_${component}_FOUND)
    if(NOT TovixGDI_${component}_FOUND AND TovixGDI_FIND_REQUIRED_${component})
        set(TovixGDI_FOUND FALSE)
        set(TovixGDI_NOT_FOUND_MESSAGE "TovixGDI was installed without ${component}")
    endif()
endforeach()
