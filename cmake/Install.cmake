include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(headers ${CMAKE_INSTALL_INCLUDEDIR}/TovixGDI)
set(config ${CMAKE_INSTALL_LIBDIR}/cmake/TovixGDI)

# The family headers include the class headers by their place in the tree, so the tree goes along.
install(TARGETS TovixGDI EXPORT TovixGDI INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR} ${headers}/detail)
install(DIRECTORY include/TovixGDI/ DESTINATION ${headers})
install(DIRECTORY platform src DESTINATION ${headers}/detail FILES_MATCHING PATTERN "*.h")

install(EXPORT TovixGDI NAMESPACE TovixGDI:: FILE TovixGDITargets.cmake DESTINATION ${config})
write_basic_package_version_file(TovixGDIConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES cmake/TovixGDIConfig.cmake ${PROJECT_BINARY_DIR}/TovixGDIConfigVersion.cmake DESTINATION ${config})
