find_package(Qt6 6.4 REQUIRED COMPONENTS Core DBus Qml Gui Widgets PrintSupport Svg)
find_package(Threads REQUIRED)
find_package(OpenSSL 3 REQUIRED)
find_package(fmt REQUIRED)
find_package(GIF REQUIRED)
find_package(ZLIB REQUIRED)
find_package(PkgConfig REQUIRED)
pkg_check_modules(Lzo REQUIRED IMPORTED_TARGET lzo2)
pkg_check_modules(Ldap REQUIRED IMPORTED_TARGET ldap lber)
pkg_check_modules(Curl REQUIRED IMPORTED_TARGET libcurl)
pkg_check_modules(FFmpeg REQUIRED libavformat libavcodec libswscale) # their headers; they are loaded when needed
pkg_check_modules(Odbc REQUIRED IMPORTED_TARGET odbc)
pkg_check_modules(Ffi REQUIRED IMPORTED_TARGET libffi)
pkg_check_modules(Aravis REQUIRED IMPORTED_TARGET aravis-0.8)
find_library(PAHO_MQTT paho-mqtt3as REQUIRED) # the asynchronous client with TLS
# libbacktrace comes with GCC, in the folder of its own headers.
execute_process(COMMAND gcc -print-file-name=include OUTPUT_VARIABLE GCC_HEADERS OUTPUT_STRIP_TRAILING_WHITESPACE)
find_program(PYTHON python3 HINTS /usr/bin REQUIRED)

if(BUILD_TESTING)
    find_package(GTest REQUIRED)
    find_package(Qt6 REQUIRED COMPONENTS Test)
    # These name the build folder, which would keep checkouts from sharing compiled tests.
    set_target_properties(Qt6::Test PROPERTIES INTERFACE_COMPILE_DEFINITIONS QT_TESTLIB_LIB)
endif()
