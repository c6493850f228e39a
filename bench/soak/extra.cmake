target_link_libraries(bench-soak PRIVATE app)
add_dependencies(bench-soak make-example)
