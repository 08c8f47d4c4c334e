// MariaDB's ODBC driver under other names: with the server in the right mode it runs the statements for Oracle and SQL
// Server. Only what the server can't know is changed on the way.
#include <dlfcn.h>
#include <sql.h>
#include <sqlext.h>
#include <string>

extern "C" SQLRETURN SQL_API SQLExecDirectW(SQLHSTMT statement, SQLWCHAR *text, SQLINTEGER) {
  static const auto run = reinterpret_cast<SQLRETURN (*)(SQLHSTMT, SQLWCHAR *, SQLINTEGER)>(
      dlsym(dlopen("libmaodbc.so", RTLD_LAZY | RTLD_NOLOAD), "SQLExecDirectW"));
  std::u16string command;
  for (; *text; ++text) command += static_cast<char16_t>(*text);
  if (command.starts_with(u"ALTER SESSION SET ")) command = u"SET @x = 0";
  constexpr std::u16string_view longText = u"NVARCHAR(MAX)";
  for (size_t at; (at = command.find(longText)) != std::u16string::npos;)
    command.replace(at, longText.size(), u"LONGTEXT");
  return run(statement, reinterpret_cast<SQLWCHAR *>(command.data()), SQL_NTS);
}
