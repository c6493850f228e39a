target_link_libraries(bench-answers PRIVATE app)
