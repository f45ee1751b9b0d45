# What `cmake --install` puts where. Installed files find each other by relative paths, so any prefix will do.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

install(TARGETS h264out EXPORT h264out INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(DIRECTORY ${PROJECT_SOURCE_DIR}/include/h264out TYPE INCLUDE)

file(RELATIVE_PATH to_library ${CMAKE_INSTALL_FULL_BINDIR} ${CMAKE_INSTALL_FULL_LIBDIR})
set_target_properties(h264enc PROPERTIES INSTALL_RPATH "$ORIGIN/${to_library}")
install(TARGETS h264enc)

# For CMake: find_package(h264out), and link with h264out::h264out.
set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/h264out)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/h264outConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/h264outConfigVersion.cmake DESTINATION ${package_dir})
install(EXPORT h264out FILE h264outConfig.cmake NAMESPACE h264out:: DESTINATION ${package_dir})

# For everything else: pkg-config --cflags --libs h264out
set(pkgconfig_dir ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig)
file(RELATIVE_PATH to_headers ${pkgconfig_dir} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(${PROJECT_SOURCE_DIR}/cmake/h264out.pc.in ${PROJECT_BINARY_DIR}/h264out.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/h264out.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
