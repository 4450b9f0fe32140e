# The catalogue of capabilities and models in db/data: what is derived from it is written while configuring, because
# everybody includes its headers ("db/built/db_def.h"). A changed table or a new item unit configures again by itself.
find_package(Python3 REQUIRED COMPONENTS Interpreter)

file(GLOB catalogue CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/db/data/*.tsv ${PROJECT_SOURCE_DIR}/tools/modeldata/*.py
  ${PROJECT_SOURCE_DIR}/sim/models/* ${PROJECT_SOURCE_DIR}/apps/tarnix/*.tsv ${PROJECT_SOURCE_DIR}/apps/tarnix/*.xml
  ${PROJECT_SOURCE_DIR}/apps/velmond/*.sh)
file(GLOB item_units CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/db/items/*/db_id_*.cpp)
set(catalogue_tool ${PROJECT_SOURCE_DIR}/tools/gen_modeldata.py)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${catalogue} ${catalogue_tool})
execute_process(COMMAND ${Python3_EXECUTABLE} ${catalogue_tool} ${PROJECT_BINARY_DIR}/generated ${PROJECT_BINARY_DIR}/model
  COMMAND_ERROR_IS_FATAL ANY)

# Gives a program or library its read-only files after every link: suite_resources(<target> [<whose files>])
set(suite_attach ${Python3_EXECUTABLE} ${PROJECT_SOURCE_DIR}/tools/attach_resources.py)
function(suite_resources target)
  set(owner ${target})
  if(ARGC GREATER 1)
    set(owner ${ARGV1})
  endif()
  set(folder ${PROJECT_BINARY_DIR}/generated/resources/${owner})
  file(GLOB files ${folder}/*)
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${files} ${PROJECT_SOURCE_DIR}/tools/attach_resources.py)
  if(target STREQUAL driver)
    suite_check_sources()
    suite_full_driver()
  endif()
  add_custom_command(TARGET ${target} POST_BUILD VERBATIM
    COMMAND ${suite_attach} $<TARGET_FILE:${target}> ${folder})
endfunction()

# A second file of a simulated library, for a model of the legacy kind. Call it before suite_resources.
function(suite_legacy_copy target)
  set(file ${PROJECT_BINARY_DIR}/legacy/${target}.so)
  add_custom_command(TARGET ${target} POST_BUILD VERBATIM BYPRODUCTS ${file}
    COMMAND ${suite_attach} $<TARGET_FILE:${target}> ${PROJECT_BINARY_DIR}/generated/resources/device_legacy ${file})
endfunction()

# The database's forms have two authors: the catalogue's tool, whose output is carried, and the driver's own compiler.
# The build stops where they differ in a byte. (A driver with missing functions may not even load.)
function(suite_check_sources)
  if(SUITE_INCOMPLETE)
    return()
  endif()
  add_executable(dezcompile ${PROJECT_SOURCE_DIR}/tools/dezcompile.cpp)
  target_link_libraries(dezcompile PRIVATE ${CMAKE_DL_LIBS})
  add_dependencies(driver dezcompile)
  set(generated ${PROJECT_BINARY_DIR}/generated)
  set(compiled ${PROJECT_BINARY_DIR}/compiled)
  file(MAKE_DIRECTORY ${compiled})
  add_custom_command(TARGET driver POST_BUILD VERBATIM
    COMMAND ${CMAKE_COMMAND} -E env ZOR_NOLOGGING=1 ASAN_OPTIONS=detect_leaks=0 $<TARGET_FILE:dezcompile>
      $<TARGET_FILE:driver> ${generated}/db/built ${generated}/dez ${compiled}
    COMMAND cmp ${compiled}/database.brant ${generated}/resources/driver/DATABASE
    COMMAND cmp ${compiled}/lookup.brant ${generated}/resources/driver/LOOKUP
    COMMAND cmp ${compiled}/labels.brant ${generated}/resources/driver/LABELS)
endfunction()

# A second driver file for the tests of the capabilities' rules: its default database holds every capability, also those
# that no model of the family has.
function(suite_full_driver)
  set(file ${PROJECT_BINARY_DIR}/full/driver.so)
  set(folder ${PROJECT_BINARY_DIR}/generated/resources/driver_full)
  set_property(TARGET driver APPEND PROPERTY LINK_DEPENDS ${folder}/DATABASE)
  add_custom_command(TARGET driver POST_BUILD VERBATIM BYPRODUCTS ${file}
    COMMAND ${suite_attach} $<TARGET_FILE:driver> ${folder} ${file})
  add_library(driver_full SHARED IMPORTED GLOBAL)
  set_target_properties(driver_full PROPERTIES IMPORTED_LOCATION ${file} IMPORTED_SONAME driver.so)
  add_dependencies(driver_full driver)
endfunction()
