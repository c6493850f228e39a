target_link_libraries(bench-soak PRIVATE app ui_test_support)
add_dependencies(bench-soak zelk make-example)
