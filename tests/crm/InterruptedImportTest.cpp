// The program is killed in the middle of changes to the store: the file is then as before or as after.
#include "crm/Contacts.h"
#include "crm/SentCampaign.h"
#include <csignal>
#include <sys/wait.h>
#include <thread>

namespace {

using namespace std::chrono;

/// Everything that the file holds, and whether each hit has its contact and each contact its file entry.
std::string Content(const std::string &path) {
  TStore store(path);
  EXPECT_EQ(store.Value("PRAGMA integrity_check"), "ok");
  EXPECT_EQ(store.Value("SELECT COUNT(*) FROM ACTIVITE WHERE IDCo NOT IN (SELECT IDCo FROM CONTACT) AND IDCo <> " +
                        std::to_string(TCRM::Nobody)),
            "0");
  std::string all;
  for (const char *sql : {"SELECT IDCo, Email, Nom FROM CONTACT ORDER BY IDCo",
                          "SELECT IDCo, IDCa, '' FROM CAMPAGNEASS", "SELECT IDCo, Date, IDLi FROM ACTIVITE"})
    for (const std::string &row : store.Rows(sql, 3)) all += row + "\n";
  return all;
}

/// Runs the work in a process of its own that is killed after a while. False when it had ended by itself.
bool RunKilled(const std::function<void()> &work, microseconds after) {
  const pid_t child = fork();
  if (child == 0) {
    work();
    _exit(0);
  }
  std::this_thread::sleep_for(after);
  kill(child, SIGKILL);
  int status = 0;
  waitpid(child, &status, 0);
  return WIFSIGNALED(status);
}

void CheckKilled(const std::string &name, const std::function<void(const std::string &path)> &prepare,
                 const std::function<void(const std::string &path)> &change, int times) {
  const TTemporaryFolder folder(MemoryDisk());
  const std::string path = folder / "CRM.db";
  prepare(path);
  const std::string file = ReadFile(path);
  const auto restore = [&] {
    DeleteFile(path + "-journal");
    std::ofstream(path, std::ios::binary) << file;
  };
  microseconds whole = microseconds::max(); // the shortest of three: a busy machine makes single ones long
  for (int i = 0; i < 3; ++i) {
    restore();
    const auto start = steady_clock::now();
    change(path);
    whole = std::min(whole, duration_cast<microseconds>(steady_clock::now() - start));
  }
  const std::string after = Content(path);
  restore();
  const std::string before = Content(path);
  EXPECT_NE(before, after) << name;
  int killed = 0;
  for (int i = 0; i < times; ++i) {
    restore();
    killed += RunKilled([&] { change(path); }, whole * (i + 1) / times);
    const std::string left = Content(path);
    ASSERT_TRUE(left == before || left == after) << name << ", killed after " << i + 1 << "/" << times;
  }
  EXPECT_GT(killed, times / 4) << name;
}

std::string Rows(int from, int count) {
  std::string rows;
  for (int i = from; i < from + count; ++i) rows += std::to_string(i) + "@x.example\tName\tMme\r\n";
  return rows;
}

TEST(InterruptedStore, IsAsBeforeOrAsAfter) {
  const TTemporaryFolder folder(MemoryDisk());
  std::vector<TSentCampaign::THitOf> hits;
  for (int i = 0; i < 3000; ++i) hits.push_back({std::to_string(i) + "@x.example", "202601011030", -1});
  TSentCampaign first(folder / "First/", Rows(0, 2000), hits), second(folder / "Second/", Rows(1000, 2000), hits);
  const auto import = [&](TSentCampaign &campaign, const std::string &path) {
    TStore store(path);
    campaign.ImportInto(store.Crm);
  };
  const auto prepare = [&](const std::string &path) { import(first, path); };
  CheckKilled(
      "import", prepare, [&](const std::string &path) { import(second, path); }, 40);
  CheckKilled(
      "deletion", prepare,
      [](const std::string &path) {
        TStore store(path);
        std::vector<int64_t> ids;
        for (int64_t id = 0; id < 2000; id += 2) ids.push_back(id);
        TCrmContacts(store.Crm).DeleteContactByListOfIDCO(ids);
      },
      30);
  CheckKilled(
      "index",
      [&](const std::string &path) {
        prepare(path);
        TDatabase(path).Execute("CREATE INDEX Old ON ACTIVITE(IDCa)");
      },
      [](const std::string &path) {
        TStore store(path);
        store.Crm.Database().Execute("UPDATE CONTACT SET Nom = 'x' WHERE IDCo = 0");
      },
      30);
}

} // namespace
