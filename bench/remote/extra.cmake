add_dependencies(bench-remote make-example)
target_compile_definitions(bench-remote PRIVATE ZELK_REMOTE_PEER="${PROJECT_SOURCE_DIR}/tests/support/remote_peer.py")
target_link_libraries(bench-remote PRIVATE app)
