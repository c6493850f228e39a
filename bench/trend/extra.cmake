target_link_libraries(bench-trend PRIVATE app)
# Without QCustomPlot the benchmark measures only the trend.
find_library(QCUSTOMPLOT_LIBRARY QCustomPlotQt6)
if(QCUSTOMPLOT_LIBRARY)
    target_link_libraries(bench-trend PRIVATE ${QCUSTOMPLOT_LIBRARY})
endif()
set_source_files_properties(trend/custom_plot.cpp PROPERTIES
    COMPILE_DEFINITIONS WITH_QCUSTOMPLOT=$<BOOL:${QCUSTOMPLOT_LIBRARY}>
    SKIP_PRECOMPILE_HEADERS ON)
