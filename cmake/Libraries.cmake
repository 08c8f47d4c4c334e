# Every outside library, found once. Rooms name the imported targets they use.
find_package(Threads REQUIRED)
find_package(ZLIB REQUIRED)
find_package(JPEG REQUIRED)
find_package(PNG REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(CURL REQUIRED)
find_package(fmt REQUIRED)
find_package(pugixml REQUIRED)
find_package(EXPAT REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc i18n data)
find_package(SQLite3 REQUIRED)
find_package(Qt6 REQUIRED COMPONENTS
  Core Gui DBus Widgets Network WebEngineCore WebEngineWidgets Charts Svg SvgWidgets PrintSupport Pdf Test)

# Debian's package brings no CMake or pkg-config file.
find_library(QScintillaLibrary qscintilla2_qt6 REQUIRED)
find_path(QScintillaHeaders Qsci/qsciscintilla.h PATH_SUFFIXES qt6 x86_64-linux-gnu/qt6 aarch64-linux-gnu/qt6 REQUIRED)
add_library(QScintilla INTERFACE IMPORTED)
target_link_libraries(QScintilla INTERFACE ${QScintillaLibrary} Qt6::Widgets Qt6::PrintSupport)
target_include_directories(QScintilla SYSTEM INTERFACE ${QScintillaHeaders})

find_package(PkgConfig REQUIRED)
pkg_check_modules(Xcb REQUIRED IMPORTED_TARGET xcb)
pkg_check_modules(Zip REQUIRED IMPORTED_TARGET libzip)
pkg_check_modules(Gio REQUIRED IMPORTED_TARGET gio-2.0)
pkg_check_modules(CryptoPP REQUIRED IMPORTED_TARGET libcrypto++)
pkg_check_modules(Hunspell REQUIRED IMPORTED_TARGET hunspell)
pkg_check_modules(ImageQuant REQUIRED IMPORTED_TARGET imagequant)
pkg_check_modules(Mdb REQUIRED IMPORTED_TARGET libmdb)
pkg_check_modules(Odbc REQUIRED IMPORTED_TARGET odbc)
pkg_check_modules(Gsf REQUIRED IMPORTED_TARGET libgsf-1)
pkg_check_modules(Qpdf REQUIRED IMPORTED_TARGET libqpdf)
target_compile_definitions(PkgConfig::Qpdf INTERFACE POINTERHOLDER_TRANSITION=4) # without its former pointers

if(TESTS)
  find_package(GTest REQUIRED)
  find_package(benchmark REQUIRED)
endif()
