// Hands out an Access file as text. The library that reads such files may crash or hang on damaged ones, so it has this
// process of its own, which TAccessFile starts and ends.
//
//   ReadAccess FILE          the names of the tables, a line each
//   ReadAccess FILE TABLE    a line with the number of rows, one with the names of the columns, one with a letter for
//                            each: t text, d date ("2011-03-13 14:10:00"), b 0 or 1, n number, m money; then the rows
//
// Everything is UTF-8, with tabs between columns; a line break within a cell is a vertical tab. Ends with 0, or 1 when the
// file can't be read.
#include <cinttypes>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <glib.h> // not within the next one
#include <malloc.h>
#include <mdbtools.h>
#include <string>
#include <string_view>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <vector>

namespace {

constexpr size_t LongestValue = 200'000; // a note has 65,535 characters at most

/// Tabs and other control characters become one blank each.
void Write(std::string_view value, char lineBreak = ' ') {
  static std::string room;
  room.clear();
  for (size_t i = 0; i < value.size(); ++i) {
    const char c = value[i];
    if (c == '\r' && i + 1 < value.size() && value[i + 1] == '\n') continue;
    room += c == '\n' || c == '\r' ? lineBreak : c >= 0 && c < ' ' ? ' ' : c;
  }
  std::fwrite(room.data(), 1, room.size(), stdout);
}

/// Nothing for pictures and other binary values.
char KindOf(const MdbColumn &column) {
  switch (column.col_type) {
  case MDB_TEXT:
  case MDB_MEMO:
  case MDB_REPID: return 't';
  case MDB_DATETIME: return 'd';
  case MDB_BOOL: return 'b';
  case MDB_BYTE:
  case MDB_INT:
  case MDB_LONGINT:
  case MDB_FLOAT:
  case MDB_DOUBLE:
  case MDB_NUMERIC: return 'n';
  case MDB_MONEY: return 'm';
  default: return '\0';
  }
}

int ListTables(MdbHandle *file) {
  for (unsigned i = 0; i < file->num_catalog; ++i) {
    const auto entry = static_cast<MdbCatalogEntry *>(g_ptr_array_index(file->catalog, i));
    if (!mdb_is_user_table(entry)) continue;
    Write(entry->object_name);
    std::putchar('\n');
  }
  return 0;
}

/// The library makes texts of amounts digit by digit, which takes longer than all the rest.
void WriteMoney(const MdbHandle &file, const MdbColumn &column) {
  constexpr int64_t unit = 10'000;
  int64_t amount = 0;
  const int start = column.cur_value_start;
  if (column.cur_value_len != sizeof amount || start < 0 || start > MDB_PGSIZE - column.cur_value_len) return;
  std::memcpy(&amount, file.pg_buf + start, sizeof amount);
  std::printf("%s%" PRId64 ".%04" PRId64, amount < 0 ? "-" : "", std::abs(amount / unit), std::abs(amount % unit));
}

struct TReadColumn {
  const MdbColumn *Column;
  char Kind;
  std::vector<char> Value; // none for money
};

int ReadRows(MdbHandle *file, char *name) {
  MdbTableDef *table = mdb_read_table_by_name(file, name, MDB_TABLE);
  if (!table || !mdb_read_columns(table)) return 1;
  mdb_rewind_table(table);
  std::string names, kinds;
  std::vector<TReadColumn> columns;
  std::printf("%u\n", table->num_rows);
  for (unsigned i = 0; i < table->num_cols; ++i) {
    const auto &column = *static_cast<MdbColumn *>(g_ptr_array_index(table->columns, i));
    const char kind = KindOf(column);
    if (!kind) continue;
    if (!columns.empty()) std::putchar('\t');
    Write(column.name);
    if (!columns.empty()) kinds += '\t';
    kinds += kind;
    columns.push_back({&column, kind, std::vector<char>(kind == 'm' ? 0 : LongestValue)});
    if (kind != 'm') mdb_bind_column(table, static_cast<int>(i) + 1, columns.back().Value.data(), nullptr);
  }
  std::printf("\n%s\n", kinds.c_str());
  while (mdb_fetch_row(table)) {
    for (size_t i = 0; i < columns.size(); ++i) {
      if (i) std::putchar('\t');
      if (columns[i].Kind == 'm') WriteMoney(*file, *columns[i].Column);
      else Write(columns[i].Value.data(), '\v');
    }
    std::putchar('\n');
  }
  return std::fflush(stdout) == 0 ? 0 : 1;
}

} // namespace

int main(int count, char **arguments) {
  if (count < 2) return 2;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  const rlimit none{0, 0}, memory{rlim_t{2} << 30, rlim_t{2} << 30};
  setrlimit(RLIMIT_CORE, &none); // it would hold addresses
  setrlimit(RLIMIT_AS, &memory);
  const rlimit seconds{3, 3}; // of work; the tables of a damaged file may have no end
  if (count == 2) setrlimit(RLIMIT_CPU, &seconds);
  mallopt(M_MMAP_THRESHOLD, 1 << 30); // the library takes and gives back a large buffer for each value
  mallopt(M_TRIM_THRESHOLD, 1 << 30);

  MdbHandle *file = mdb_open(arguments[1], MDB_NOFLAGS);
  if (!file) return 1;
  if (!IS_JET3(file)) { // the library reads characters of two bytes alone, and emoji have four
    iconv_close(file->iconv_in);
    file->iconv_in = iconv_open("UTF-8", "UTF-16LE");
  }
  mdb_set_bind_size(file, LongestValue);
  mdb_set_date_fmt(file, "%Y-%m-%d %H:%M:%S");
  mdb_set_shortdate_fmt(file, "%Y-%m-%d %H:%M:%S");
  mdb_set_boolean_fmt_numbers(file);
  if (!mdb_read_catalog(file, MDB_TABLE)) return 1;
  return count == 2 ? ListTables(file) : ReadRows(file, arguments[2]);
}
