# What is delivered with the program lies in a folder "assets" beside it, in the build folder as after
# `cmake --install`. The target runs with each build and takes new files without configuring again.
find_package(Python3 REQUIRED COMPONENTS Interpreter)
add_custom_target(assets ALL
  COMMAND Python3::Interpreter ${CMAKE_SOURCE_DIR}/cmake/assemble-assets.py ${CMAKE_SOURCE_DIR} ${CMAKE_BINARY_DIR}/bin/assets
  COMMENT "Assets beside the program")

# Tests and benchmarks are programs too, in folders of their own.
foreach(folder tests benchmarks)
  file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/${folder})
  file(CREATE_LINK ../bin/assets ${CMAKE_BINARY_DIR}/${folder}/assets SYMBOLIC)
endforeach()

# Program, libraries and assets stay together in one folder; bin/ gets a link to each command.
set(PROGRAM_DESTINATION lib/tovarelle)
set(CMAKE_INSTALL_RPATH "$ORIGIN")
function(InstallCommand name)
  install(TARGETS ${name} RUNTIME DESTINATION ${PROGRAM_DESTINATION})
  install(CODE "
    set(link \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/bin/${name}\")
    get_filename_component(folder \"\${link}\" DIRECTORY)
    file(MAKE_DIRECTORY \"\${folder}\")
    file(CREATE_LINK ../${PROGRAM_DESTINATION}/${name} \"\${link}\" SYMBOLIC)")
endfunction()
install(DIRECTORY ${CMAKE_BINARY_DIR}/bin/assets DESTINATION ${PROGRAM_DESTINATION} REGEX "assets/Services.ini$" EXCLUDE)
install(CODE "execute_process(COMMAND \"${Python3_EXECUTABLE}\" \"${CMAKE_SOURCE_DIR}/cmake/copy_services.py\"
  \"${CMAKE_SOURCE_DIR}/assets/Services.ini\"
  \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${PROGRAM_DESTINATION}/assets/Services.ini\" COMMAND_ERROR_IS_FATAL ANY)")
