add_dependencies(bench-acquire make-example)
