add_dependencies(bench-web make-example)
target_sources(bench-web PRIVATE ${CMAKE_CURRENT_LIST_DIR}/../acquire/example_run.cpp)
