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
function(suite_resources target)
  set(owner ${target})
  if(ARGC GREATER 1)
    set(owner ${ARGV1})
  endif()
  set(folder ${PROJECT_BINARY_DIR}/generated/resources/${owner})
  set(attach ${PROJECT_SOURCE_DIR}/tools/attach_resources.py)
  file(GLOB files ${folder}/*)
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${files} ${attach})
  add_custom_command(TARGET ${target} POST_BUILD VERBATIM
    COMMAND ${Python3_EXECUTABLE} ${attach} $<TARGET_FILE:${target}> ${folder})
endfunction()
