# Compiles schema files of proto/ into the room that calls it, after its kelbrant_room():
#
#   kelbrant_schema(PACKAGE kelbrant.raftlog NAMESPACE kelbrant::raftlog FILES kelbrant/raftlog/log.proto)
#
# In the room raft this gives "raft/pb/log.h". The files may import the published schema. Whatever
# calls the room is compiled after the headers are generated.
#
#   PROJECTIONS file  also generates pb/projections.h from the lines of that file
#   PUBLISHED         also defines wire::descriptor_set(), and lists the records in pb/all_messages.h

# What clients see through reflection, in this order: each file after those it imports.
set(KELBRANT_PUBLISHED_SCHEMA
    kelbrant/v1/records.proto
    kelbrant/v1/effects.proto
    kelbrant/v1/pack.proto
    kelbrant/v1/search.proto
    google/protobuf/struct.proto
    kelbrant/v1/query.proto
    kelbrant/v1/delegation.proto
    kelbrant/v1/memory.proto
    kelbrant/v1/llm_config.proto
    kelbrant/v1/meta.proto
    kelbrant/v1/admin.proto
    kelbrant/v1/admin_inspect.proto
    kelbrant/v1/raft.proto
    kelbrant/v1/settings.proto
    kelbrant/v1/inference.proto
    kelbrant/v1/debug_log.proto
    kelbrant/v1/prompts.proto)

find_program(PROTOC protoc REQUIRED)
find_path(PROTOBUF_SCHEMA google/protobuf/struct.proto REQUIRED)

function(kelbrant_schema)
  cmake_parse_arguments(PARSE_ARGV 0 arg "PUBLISHED" "PACKAGE;NAMESPACE;PROJECTIONS" "FILES")
  file(RELATIVE_PATH room ${PROJECT_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "_" library ${room})

  set(options home=kelbrant.v1=kelbrant::pb=wire/pb home=google.protobuf=kelbrant::pb::google=wire/pb)
  if(arg_PACKAGE)
    list(APPEND options home=${arg_PACKAGE}=${arg_NAMESPACE}=${room}/pb)
  endif()
  set(inputs ${arg_FILES} ${KELBRANT_PUBLISHED_SCHEMA})
  list(FILTER inputs EXCLUDE REGEX ^google/)
  list(TRANSFORM inputs PREPEND ${PROJECT_SOURCE_DIR}/proto/)

  set(names)
  foreach(file IN LISTS arg_FILES)
    cmake_path(GET file STEM stem)
    list(APPEND names ${stem}.h ${stem}.cc)
  endforeach()
  if(arg_PROJECTIONS)
    list(APPEND options projections=${arg_PROJECTIONS})
    list(APPEND inputs ${CMAKE_CURRENT_SOURCE_DIR}/${arg_PROJECTIONS})
    list(APPEND names projections.h projections.cc)
  endif()
  if(arg_PUBLISHED)
    list(APPEND options published)
    list(APPEND names descriptor_set.cc all_messages.h)
  endif()
  list(TRANSFORM options PREPEND --kelbrant_opt=)

  # Only files whose text changed leave the staging directory, so that little is compiled again.
  set(staging ${CMAKE_CURRENT_BINARY_DIR}/schema)
  set(generated ${PROJECT_BINARY_DIR}/generated)
  file(MAKE_DIRECTORY ${staging} ${generated}/${room}/pb)
  list(TRANSFORM names PREPEND ${staging}/${room}/pb/ OUTPUT_VARIABLE staged)
  list(TRANSFORM names PREPEND ${generated}/${room}/pb/ OUTPUT_VARIABLE outputs)
  add_custom_command(
    OUTPUT ${outputs}
    COMMAND ${PROTOC} --plugin=$<TARGET_FILE:protoc-gen-kelbrant> --kelbrant_out=${staging}
            ${options} -I${PROJECT_SOURCE_DIR}/proto -I${PROTOBUF_SCHEMA} ${arg_FILES}
    COMMAND ${CMAKE_COMMAND} -E copy_if_different ${staged} ${generated}/${room}/pb
    DEPENDS protoc-gen-kelbrant ${inputs}
    WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR}
    COMMENT "Compiling the schema of ${room}"
    VERBATIM)
  # What is generated for a library alone waits until all that it links is built.
  add_custom_target(${library}_schema DEPENDS ${outputs})
  target_sources(${library} PRIVATE ${outputs})
  target_include_directories(${library} PUBLIC ${generated})
endfunction()
