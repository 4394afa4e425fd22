# The stock code for the same schema, to compare with.
set(stock_dir ${CMAKE_CURRENT_BINARY_DIR}/stock)
set(stock_files)
foreach(name records effects)
  list(APPEND stock_files ${stock_dir}/kelbrant/v1/${name}.pb.cc ${stock_dir}/kelbrant/v1/${name}.pb.h)
endforeach()
set(stock_schema ${PROJECT_SOURCE_DIR}/proto/kelbrant/v1/records.proto
                 ${PROJECT_SOURCE_DIR}/proto/kelbrant/v1/effects.proto)
file(MAKE_DIRECTORY ${stock_dir})
add_custom_command(
  OUTPUT ${stock_files}
  COMMAND ${PROTOC} --cpp_out=${stock_dir} -I${PROJECT_SOURCE_DIR}/proto ${stock_schema}
  DEPENDS ${stock_schema}
  VERBATIM)
set_source_files_properties(${stock_files} PROPERTIES COMPILE_OPTIONS -w)

kelbrant_bench(wire_bench CALLS wire USES protobuf benchmark::benchmark)
target_sources(wire_bench PRIVATE ${stock_files})
target_include_directories(wire_bench SYSTEM PRIVATE ${stock_dir})
