// A program that loads the library by path, as any host does.
#include "base/Files.h"
#include "engine/scoring/judging/LsInfos.h"
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <iostream>

using testing::EndsWith;
using testing::HasSubstr;

namespace {

// Opens the library once and hands out its functions by name. The handle is not closed, so the
// pointers stay valid until the program ends.
class TLibrary {
public:
  // PROGRAM_FOLDER must be set and end with a slash, because the file name is appended directly.
  // RTLD_NOW resolves all functions at once, so a missing one shows up here and not in the middle
  // of a later test.
  TLibrary()
      : handle_(dlopen((std::string(std::getenv("PROGRAM_FOLDER")) + "antispam.so").c_str(), RTLD_NOW | RTLD_LOCAL)) {
    if (!handle_) ADD_FAILURE() << dlerror();
  }
  // The cast can't check anything: TFunction must be exactly the exported signature. A missing
  // name is reported as a failure and yields null.
  template <class TFunction> TFunction *Get(const char *name) {
    void *const place = dlsym(handle_, name);
    if (!place) ADD_FAILURE() << name << " is missing";
    return reinterpret_cast<TFunction *>(place);
  }

private:
  void *handle_;
};

// Loaded at the first call and shared by the tests after that.
TLibrary &Library() {
  static TLibrary library;
  return library;
}

using TRecordCall = int32_t(TLsInfos *);

// Later tests rely on details of this mail: its date, its subject, its sender and the place where
// its body begins.
const std::string Mail =
    "From: Anna <anna@example.org>\r\nTo: bert@example.com\r\nSubject: Our walk\r\n"
    "Date: Mon, 04 Sep 2006 10:00:00 +0000\r\nMessage-ID: <1.2@example.org>\r\n\r\nSee you on Sunday.\r\n";

// Zeroes the record and fills in its size, which the library compares before it reads on. Data
// points into the string passed in, so that string must outlive the record.
TLsInfos RequestOn(const std::string &mail) {
  TLsInfos infos{};
  infos.Size = sizeof infos;
  infos.Data = mail.data();
  infos.DataLen = static_cast<int32_t>(mail.size());
  return infos;
}

std::string TemporaryFile(const std::string &name, const std::string &content) {
  const std::string path = testing::TempDir() + name;
  WriteFile(path, content);
  return path;
}

TEST(Antispam, LoadsFast) {
  // The time means something only if this is the first call of Library() in the process; later
  // calls merely return the object.
  const auto start = std::chrono::steady_clock::now();
  Library();
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  std::cout << "loaded in " << time.count() << " ms\n";
  EXPECT_LT(time.count(), 1000);
}

TEST(Antispam, TellsItsVersionAndThresholds) {
  EXPECT_EQ(Library().Get<int32_t()>("LsVersion")(), 134831);
  const auto threshold = Library().Get<int32_t(int32_t)>("lsGetSpamThreshold");
  EXPECT_EQ(threshold(0), 100);
  EXPECT_EQ(threshold(1), 500);
  EXPECT_EQ(threshold(2), 1000);
  // Levels outside of 0 to 2 give 0 instead of an error code.
  EXPECT_EQ(threshold(3), 0);
  EXPECT_EQ(threshold(-1), 0);
}

TEST(Antispam, RefusesWrongRecordsWithoutTouchingThem) {
  for (const char *name : {"LsSpamFilter", "LsGetSpamState", "LsSetSpamState"}) {
    const auto call = Library().Get<TRecordCall>(name);
    TLsInfos infos = RequestOn(Mail);
    // A value that none of the calls would leave by chance, so any write to the four results is
    // noticed.
    infos.Score = infos.State = infos.HeaderLen = infos.OutLen = 77;
    // Captures by reference and therefore looks at the record as it is after all calls.
    const auto untouched = [&] {
      return infos.Score == 77 && infos.State == 77 && infos.HeaderLen == 77 && infos.OutLen == 77;
    };
    EXPECT_EQ(call(nullptr), -1);
    // The size is checked first: one byte less gives -1 although the data is fine. With the size
    // restored, empty data and then null data give -2.
    --infos.Size;
    EXPECT_EQ(call(&infos), -1) << name;
    ++infos.Size;
    infos.DataLen = 0;
    EXPECT_EQ(call(&infos), -2) << name;
    infos.Data = nullptr;
    EXPECT_EQ(call(&infos), -2) << name;
    EXPECT_TRUE(untouched()) << name;
  }
  TLsUserSetup setup;
  // A setup hanging on the record has a size of its own, and a wrong one refuses the whole call.
  setup.Size = 24;
  TLsInfos infos = RequestOn(Mail);
  infos.UserSetup = &setup;
  EXPECT_EQ(Library().Get<TRecordCall>("LsSpamFilter")(&infos), -1);
  EXPECT_EQ(Library().Get<int32_t(TLsInfos *, const char *, int32_t)>("LsOutlookFilter")(&infos, nullptr, 0), -1);
}

TEST(Antispam, ScoresBytes) {
  TLsInfos infos = RequestOn(Mail);
  // Deliberately small: the cause has to be cut to four characters and a closing zero.
  char cause[5], header[2000];
  const std::string list = "-anna@example.org";
  infos.PersonalList1 = list;
  infos.CauseBuf = cause;
  infos.CauseSize = sizeof cause;
  infos.OutBuf = header;
  infos.OutSize = sizeof header;
  infos.SubjectTag = "[SPAM] ";
  EXPECT_EQ(Library().Get<TRecordCall>("LsSpamFilter")(&infos), 1);
  EXPECT_EQ(infos.State, 1);
  EXPECT_GE(infos.Score, 5000);
  EXPECT_EQ(std::string(cause).size(), 4u);
  // The header length includes the empty line, so it equals the offset of the first byte of the
  // body.
  EXPECT_EQ(infos.HeaderLen, static_cast<int32_t>(Mail.find("See you")));
  // The length comes from OutLen, so the test doesn't depend on a closing zero in the buffer.
  EXPECT_THAT(std::string(header, static_cast<size_t>(infos.OutLen)), HasSubstr("subject: [SPAM] Our walk\r\n"));

  infos.Flags = 0x100;
  // With this flag the score passed in is added to the new one. If the first run gave 5000, -4930
  // goes in and 5000 - 4930 = 70 comes out, which is below 100 and so not spam.
  infos.Score = -infos.Score + 70;
  Library().Get<TRecordCall>("LsSpamFilter")(&infos);
  EXPECT_EQ(infos.Score, 70);
  EXPECT_EQ(infos.State, 0);

  const auto notes = Library().Get<TLumasieveNotes>("LumasieveNotes");
  EXPECT_LT(notes(Mail.data(), static_cast<int32_t>(Mail.size()), "bert@example.com", "", ""), 100);
  EXPECT_GE(notes(Mail.data(), static_cast<int32_t>(Mail.size()), "", "", list.c_str()), 5000);
  // Null data yields a value far above all thresholds, not a negative code.
  EXPECT_EQ(notes(nullptr, 0, "", "", ""), 100000);
}

TEST(Antispam, RewritesAFileWithoutLosingAnything) {
  std::string fields;
  // Makes the header almost 15,000 bytes long, so that rewriting it has to cope with more than a
  // few short lines.
  for (int i = 0; i < 200; ++i) fields += "X-Field-" + std::to_string(i) + ": " + std::string(60, 'a') + "\r\n";
  // A zero byte and bytes of any kind belong to the body as they are.
  const std::string body = std::string("a\0b\r\n\r\n\xFF\xFE", 10) + "\n.";
  // The file starts with an empty line in front of the header. Cutting Mail two bytes behind the
  // start of its blank line keeps the break of the last field and drops the empty line, so the
  // extra fields still belong to the header.
  const std::string path =
      TemporaryFile("rewritten.eml", "\r\n" + Mail.substr(0, Mail.find("\r\n\r\n") + 2) + fields + "\r\n" + body);
  // Data holds a path this time, and DataLen is the length of that path.
  TLsInfos infos = RequestOn(path);
  infos.Flags = 0x2 | 0x4;
  // The second round meets the state fields written by the first. They must be replaced and not
  // added again, which the comparison of first and last position proves.
  for (int i = 0; i < 2; ++i) {
    EXPECT_GE(Library().Get<TRecordCall>("LsSpamFilter")(&infos), 0);
    const std::string file = ReadFile(path);
    EXPECT_THAT(file, EndsWith("\r\n\r\n" + body));
    EXPECT_THAT(file, HasSubstr("From: Anna <anna@example.org>\r\n"));
    for (int field : {0, 100, 199})
      EXPECT_THAT(file, HasSubstr("X-Field-" + std::to_string(field) + ": " + std::string(60, 'a') + "\r\n"));
    for (const char *name : {"X-SPAM-STATE: ", "X-SPAM-SCORE: ", "X-SPAM-AGENT: "}) {
      EXPECT_THAT(file, HasSubstr(name));
      EXPECT_EQ(file.find(name), file.rfind(name));
    }
  }
  // A state set by hand must come back from the file, and the body must survive this second way of
  // writing too.
  infos.State = 6;
  infos.Flags = 0x2;
  EXPECT_EQ(Library().Get<TRecordCall>("LsSetSpamState")(&infos), 0);
  EXPECT_EQ(Library().Get<TRecordCall>("LsGetSpamState")(&infos), 6);
  EXPECT_THAT(ReadFile(path), EndsWith("\r\n\r\n" + body));
  infos.Data = "/no/such/file.eml";
  EXPECT_EQ(Library().Get<TRecordCall>("LsSpamFilter")(&infos), -2);
}

TEST(Antispam, ReadsTheStateOfTheHeaderOnly) {
  const auto state = [](const std::string &mail) {
    TLsInfos infos = RequestOn(mail);
    return Library().Get<TRecordCall>("LsGetSpamState")(&infos);
  };
  // The field name is matched in any case. A value that isn't a number counts as 0, and a field in
  // the body counts for nothing.
  EXPECT_EQ(state("Subject: a\r\nx-spam-state: 1\r\n\r\nb"), 1);
  EXPECT_EQ(state("X-SPAM-STATE: no\r\n\r\nb"), 0);
  EXPECT_EQ(state("Subject: a\r\n\r\nX-SPAM-STATE: 1\r\n"), 0);
}

TEST(Antispam, PreparesRecords) {
  const auto clear = Library().Get<void(TLsInfos *)>("LsClearInfos");
  TLsInfos infos = RequestOn(Mail);
  clear(&infos);
  EXPECT_EQ(infos.Data, nullptr);
  EXPECT_EQ(infos.Size, static_cast<int32_t>(sizeof infos));
  infos = RequestOn(Mail);
  // A record of another size can't be cleared without risk of writing past its end, so it has to
  // stay as it was.
  ++infos.Size;
  clear(&infos);
  EXPECT_NE(infos.Data, nullptr);

  TLsUserSetup setup;
  setup.MinTimeZone = 5;
  EXPECT_EQ(Library().Get<int32_t(TLsUserSetup *)>("LsSetDefaultUserSetup")(&setup), 0);
  EXPECT_EQ(setup.MinTimeZone, -100);
  const auto fromIni = Library().Get<int32_t(TLsUserSetup *, const char *)>("LsUserSetupFromIni");
  const std::string path = TemporaryFile("setup.ini", "[Setup]\r\nMinTimeZone=-300\r\nScoreTimeZone=7\r\n");
  EXPECT_EQ(fromIni(&setup, path.c_str()), 0);
  EXPECT_EQ(setup.MinTimeZone, -300);
  // The file doesn't mention this value, so the default stays.
  EXPECT_EQ(setup.MaxTimeZone, 200);
  EXPECT_EQ(setup.ScoreTimeZone, 7);
  EXPECT_EQ(fromIni(&setup, "/no/such/file.ini"), -2);
  // A missing file still resets the setup: the -300 read before is gone and the default is back.
  EXPECT_EQ(setup.MinTimeZone, -100);
}

TEST(Antispam, ReadsFilesDatesAndReports) {
  const std::string path = TemporaryFile("mail.eml", Mail), report = testing::TempDir() + "report.txt";
  // The old text shows whether the call wrote to the buffer, even if it wrote an empty cause.
  char cause[100] = "old";
  EXPECT_LT(Library().Get<int32_t(const char *, char *, int32_t, int32_t)>("LsFileScore")(path.c_str(), cause,
                                                                                          sizeof cause, 0),
            100);
  EXPECT_STRNE(cause, "old");
  const int32_t length = static_cast<int32_t>(Mail.size());
  // The date counts days, with the time as a fraction: ten o'clock is 10/24. The tolerance of a
  // millionth of a day is less than a tenth of a second.
  EXPECT_NEAR(Library().Get<double(const char *, int32_t)>("LsMsgDate")(Mail.data(), length), 38964 + 10.0 / 24, 1e-6);
  Library().Get<void(const char *, const char *)>("LsMsgInfo")(path.c_str(), report.c_str());
  EXPECT_THAT(ReadFile(report), HasSubstr("Subject=Our walk"));
  // Without this the next check could read the report of the call before.
  std::filesystem::remove(report);
  Library().Get<void(const char *, int32_t, const char *)>("LsBufInfo")(Mail.data(), length, report.c_str());
  EXPECT_THAT(ReadFile(report), HasSubstr("From-addr=anna@example.org"));
  // These two are only called: they must exist and bear null and empty arguments.
  Library().Get<void(void *, void *)>("LsDecodeKeywords")(nullptr, nullptr);
  Library().Get<int32_t(const char *, const char *)>("LsUpdateKeywords")("", "");
  TLsInfos infos = RequestOn(Mail);
  // The mail in the record scores below 100 by itself, so the 300 points must come from this
  // separate header.
  const std::string header = "From: a@lottery.example\r\nSubject: Other\r\n\r\n";
  EXPECT_GE(Library().Get<int32_t(TLsInfos *, const char *, int32_t)>("LsOutlookFilter")(
                &infos, header.data(), static_cast<int32_t>(header.size())),
            0);
  EXPECT_GE(infos.Score, 300);
}

} // namespace
