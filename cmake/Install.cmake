include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(config ${CMAKE_INSTALL_LIBDIR}/cmake/TovixGDI)

install(TARGETS TovixGDI EXPORT TovixGDI INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(CODE "
    set(ROOT [[${PROJECT_SOURCE_DIR}]])
    get_filename_component(prefix \"\${CMAKE_INSTALL_PREFIX}\" ABSOLUTE)
    get_filename_component(INTO [[${CMAKE_INSTALL_INCLUDEDIR}/TovixGDI]] ABSOLUTE BASE_DIR \"\${prefix}\")")
install(SCRIPT ${CMAKE_CURRENT_LIST_DIR}/InstallHeaders.cmake)
install(FILES README.md resources/strings.inc DESTINATION ${CMAKE_INSTALL_DOCDIR})
install(DIRECTORY docs examples DESTINATION ${CMAKE_INSTALL_DOCDIR})

install(EXPORT TovixGDI NAMESPACE TovixGDI:: FILE TovixGDITargets.cmake DESTINATION ${config})
if(TARGET TovixGDIDialogs)
    install(TARGETS TovixGDIDialogs EXPORT TovixGDIDialogs)
    install(EXPORT TovixGDIDialogs NAMESPACE TovixGDI:: FILE TovixGDIDialogs.cmake DESTINATION ${config})
endif()
write_basic_package_version_file(TovixGDIConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES cmake/TovixGDIConfig.cmake ${PROJECT_BINARY_DIR}/TovixGDIConfigVersion.cmake DESTINATION ${config})

# Its folders are told from its own place, so that it holds for any prefix.
file(RELATIVE_PATH toHeaders ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(cmake/TovixGDI.pc.in TovixGDI.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/TovixGDI.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
