# The folder of a file decides its target; scripts/lib/check_layers.py holds includes to the same rule.
function(zelk_layer_of path result)
    if(path MATCHES "^app/engine/")
        set(${result} engine PARENT_SCOPE)
    elseif(path MATCHES "^(platform|common|app)/")
        set(${result} ${CMAKE_MATCH_1} PARENT_SCOPE)
    elseif(path MATCHES "/paint/")
        set(${result} paint PARENT_SCOPE)
    elseif(path MATCHES "^(toolkit|workbench)/|/ui/")
        set(${result} ui PARENT_SCOPE)
    else()
        set(${result} engine PARENT_SCOPE)
    endif()
endfunction()

# Only headers from outside the project are precompiled, so that no edit rebuilds a whole layer.
set(ZELK_CORE_HEADERS
    <algorithm> <array> <atomic> <chrono> <cmath> <condition_variable> <cstdint> <deque> <functional> <map> <memory>
    <mutex> <optional> <set> <span> <string> <thread> <unordered_map> <variant> <vector>
    <QByteArray> <QList> <QString> <QStringList> <QUuid> <QVariant>)
set(ZELK_GUI_HEADERS ${ZELK_CORE_HEADERS} <QColor> <QFont> <QFontMetrics> <QIcon> <QImage> <QPainter> <QPainterPath>)
set(ZELK_WIDGET_HEADERS ${ZELK_GUI_HEADERS}
    <QAction> <QApplication> <QBoxLayout> <QCheckBox> <QComboBox> <QDialog> <QFormLayout> <QGridLayout> <QGroupBox>
    <QHeaderView> <QKeyEvent> <QLabel> <QLineEdit> <QListWidget> <QMdiSubWindow> <QMenu> <QPointer> <QPushButton>
    <QRadioButton> <QStyledItemDelegate> <QTableView> <QTimer> <QTreeWidget> <QWidget>)

# A developer's program from all sources of a folder. It links the engine, or more if it includes more.
function(zelk_add_program name folder)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    if(NOT sources)
        return()
    endif()
    add_executable(${name} ${ARGN} ${sources})
    set(layer common)
    foreach(source IN LISTS sources)
        file(STRINGS ${source} includes REGEX "^#include \".*/")
        if(includes MATCHES "\"(toolkit|workbench)/|/(ui|paint)/")
            set(layer ui)
            break()
        elseif(includes MATCHES "\"(engine|drivers|features|app/engine)/")
            set(layer engine)
        endif()
    endforeach()
    target_link_libraries(${name} PRIVATE ${layer})
    target_include_directories(${name} PRIVATE ${folder}/..)
    if(layer STREQUAL ui)
        target_precompile_headers(${name} REUSE_FROM ui)
    endif()
endfunction()
