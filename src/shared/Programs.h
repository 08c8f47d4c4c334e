// Other programs of this machine: opening an address or file with the person's usual one, running a helper,
// and what is installed. No shell is ever between: an argument stays one argument.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Opens an address or a file in the program that the desktop has for it. False when none could be started.
bool BrowseUrl(const std::string &address);
/// Hears on another thread of a web address that nothing has opened after all: there may be no browser.
void SetOnUnopened(std::function<void(const std::string &address)> tell);
/// Runs the program and waits for its end; true when it ended well. The first text names it.
bool ExecAndWait(const std::vector<std::string> &command);

/// A program that the desktop offers.
struct TDesktopProgram {
  std::string name, icon; // `icon` is a name of the icon theme or a path
};
/// The program for a MIME type or for "x-scheme-handler/mailto" and the like, as xdg-open would choose it.
std::optional<TDesktopProgram> FindDesktopProgram(std::string_view mimeType);
/// The mail program that opens stored mails.
std::optional<TDesktopProgram> RetrieveCurrentMailerDetails();
/// True when the file's extension has a program.
bool IsFileTypeRegistered(std::string_view file);

/// The MIME type of an extension, from "content-types.dico" of the assets; "application/octet-stream" when unknown.
std::string NewExtToMimeType(std::string_view extension);

/// The installed ODBC drivers in the order of "odbcinst.ini".
std::vector<std::string> GetDriverODBCList();
/// Also the free drivers of these databases, which are called "FreeTDS" and "MariaDB".
bool IsSQLDriver(std::string_view driver);
bool IsMySQLDriver(std::string_view driver);
bool IsOracleDriver(std::string_view driver);
