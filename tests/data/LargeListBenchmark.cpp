// A list of a million rows and 20 columns, loaded, sorted, searched, edited and saved, beside the same work
// done by sqlite3 and GNU sort. Run by hand: build/benchmarks/large_list_benchmark [rows]
#include "data/RowView.h"
#include "support/LargeList.h"
#include "support/Seconds.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <iterator>
#include <string>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

/// The middle one of three runs: a machine's first touch of its memory can cost more than the work.
double MiddleSeconds(const std::function<void()> &work) {
  // The work is run three times, so it must be repeatable: runs of 3.0, 1.2 and 1.3 seconds give
  // 1.3.
  double runs[] = {Seconds(work), Seconds(work), Seconds(work)};
  std::sort(std::begin(runs), std::end(runs));
  return runs[1];
}

/// Runs the work in a process of its own, whose peak memory is then known.
void Report(const char *name, const std::function<void()> &work) {
  // What is still in the buffer would be copied into the child and printed twice.
  std::fflush(stdout);
  if (const pid_t child = fork(); child == 0) {
    work();
    std::fflush(stdout);
    // _exit skips the buffers and the exit handlers inherited from the parent, hence the flush by
    // hand just before.
    _exit(0);
  } else {
    int status = 0;
    rusage usage{};
    // The usage covers the child and the processes it has waited for, so the peak of sqlite3 or
    // sort, started through the shell, counts too. Linux gives ru_maxrss in kilobytes.
    wait4(child, &status, 0, &usage);
    std::printf("%s: peak memory %ld MB\n\n", name, usage.ru_maxrss / 1024);
  }
}

void Command(const char *name, const std::string &command) {
  int status = 0;
  const double seconds = MiddleSeconds([&] { status = std::system(command.c_str()); });
  std::printf("  %-28s %6.2f s%s\n", name, seconds, status ? "  (failed)" : "");
}

void RunTable(const std::string &path) {
  TDataList list;
  TRowView view(list);
  // Runs the work once only, because the steps change the list and build on each other.
  const auto timed = [](const char *name, const std::function<void()> &work) {
    std::printf("  %-28s %6.3f s\n", name, Seconds(work));
  };
  std::printf("  %-28s %6.3f s\n", "load", MiddleSeconds([&] { list.LoadFromFile(path, {.Force = true}); }));
  // Columns count from 0 here: 2 and then 1 are the fields 3 and 2 of the sort command below.
  const TSortKey keys[] = {{2, CompareType::Plain, false}, {1, CompareType::Plain, false}};
  timed("sort by two columns", [&] { list.Rows().Sort(keys); });
  TSearchOptions search;
  search.Text = "PERSON1234567@";
  search.Action = SearchAction::Mark;
  timed("search in all columns", [&] { FullSearch(view, list.Rows(), search); });
  search.Scope = SearchScope::OneField;
  search.Field = 0;
  timed("search in one column", [&] { FullSearch(view, list.Rows(), search); });
  timed("edit one cell", [&] { list.Get(list.GetCount() / 2).SetField(3, "Lyon"); });
  timed("copy for a worker", [&] { TDataList copy(list); });
  timed("group by domain", [&] { view.ChangeKeyField(0, {KeyKind::Domain}); });
  // The keys are those of the grouping by domain, so this step has to follow it.
  timed("filter by three keys", [&] {
    for (int key : {1, 5, 9}) view.AddKeyFilter(key);
    view.ApplyFilters();
  });
  timed("edit every row", [&] {
    list.BeginUpdate();
    for (const TRow row : list.Rows()) row.SetField(19, "edited");
    // Ends inside the timed work, so that whatever was put off until the end of the update is
    // counted.
    list.EndUpdate();
  });
  // Goes to another name, since sqlite3 and sort still have to read the original file.
  timed("save", [&] { list.Save(path + ".saved"); });
}

} // namespace

int main(int argc, char **argv) {
  const int rows = argc > 1 ? std::atoi(argv[1]) : 1000000;
  // mkdtemp writes the final name into this array, so it cannot be a constant string.
  char folder[] = "/tmp/large-list-XXXXXX";
  if (!mkdtemp(folder)) return 1;
  const std::string path = std::string(folder) + "/list.txt", database = std::string(folder) + "/list.db";
  // Done in a child as well, so that the text of the whole list never adds to the memory of this
  // process, which the later children inherit.
  Report("making the file", [&] { std::ofstream(path, std::ios::binary) << MakeLargeList(rows); });
  std::printf("%d rows, %ld MB\n", rows, static_cast<long>(FileSize(path) >> 20));
  if (std::system(("cat " + path + " > /dev/null").c_str())) return 1; // nobody pays for the first reading
  Report("row table", [&] { RunTable(path); });
  Report("sqlite3", [&] {
    // The old database is removed first, or each of the three runs would add to the rows of the
    // last. The third one stays for the commands that follow.
    Command("load", "rm -f " + database + "; sqlite3 " + database + " -cmd '.mode tabs' '.import " + path + " list'");
    Command("sort by two columns",
            "sqlite3 " + database +
                " 'drop table if exists sorted; create table sorted as select * from list order by Nom, Prénom'");
    Command("search in one column",
            "sqlite3 " + database + " \"select count(*) from list where Email like '%person1234567@%'\"");
  });
  Report("GNU tools", [&] {
    Command("sort by two columns", "LC_ALL=C sort -t '\t' -k3,3 -k2,2 " + path + " -o " + path + ".sorted");
  });
  return std::system(("rm -rf " + std::string(folder)).c_str());
}
