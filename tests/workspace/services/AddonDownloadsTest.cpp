/*
 * Data files that a service renews are fetched, checked and put in place, while the options keep
 * the date of each file and the day it was last asked for. The tests set these dates to make a
 * check due, then compare files, requests and dates. Check builds a new TAddonDownloads each time,
 * so what one check leaves to the next lies in the options, the data files and the workspace.
 */
#include "workspace/AddonDownloads.h"
#include "ServiceFixture.h"
#include "deliverability/Blacklists.h"
#include "peers/RawServer.h"
#include "shared/Folders.h"
#include "shared/OptionsFile.h"

using namespace testing;

namespace {

// The byte A4 separates the fields. The literals are broken after it where a digit or a letter
// from a to f follows, because a hex escape takes in as many hex digits as it finds: "\xA4" and
// "552" in one literal would be a single, too large character.
const std::string oldCauses = "[Causes]\r\n0=rc_Old\xA4soft\xA4"
                              "552\xA4"
                              "cfg\r\n",
                  newCauses = "[Causes]\r\n0=rc_New\xA4hard\xA4"
                              "550\xA4"
                              "cfg\r\n",
                  texts = "[us]\r\n12=Too many links\r\n";

} // namespace

class AddonDownloads : public TServiceFixture {
protected:
  void Check() {
    TAddonDownloads downloads(*Workspace);
    downloads.DownloadAddons();
    EXPECT_TRUE(WaitUntil([&] { return !downloads.Running(); }));
  }
  std::string Dates(const char *key) const { return TOptionsFile(Data).Read().ReadString("AddonsDownload", key); }
  void SetDates(const char *key, const std::string &dates) const {
    TOptionsFile(Data).Change([&](TIni &options) { options.WriteString("AddonsDownload", key, dates); });
  }
  std::string Now(const char *mask) const { return FormatDateTime(mask, TDateTime::Now()); }
};

TEST_F(AddonDownloads, AreRenewedFromTheService) {
  WriteFile(Data + "BouncesDef.dat", oldCauses);
  ForcePath(Service.Data() + "Addons/");
  WriteFile(Service.Data() + "Addons/BouncesDef.dat", newCauses);
  WriteFile(Service.Data() + "Addons/ModerationRejectCauses.dat", texts);
  SetDates("BouncesDef", "0.0\xA4"
                         "0.0");
  Check();
  EXPECT_EQ(ReadFile(Data + "BouncesDef.dat"), newCauses);
  EXPECT_EQ(ReadFile(Data + "ModerationRejectCauses.dat"), texts);
  EXPECT_EQ(Workspace->Blacklists.Causes.GetCauseText("550"), "rc_New");
  EXPECT_EQ(Dates("BouncesDef"), "");
  // 23 bytes are 14 digits for the date and time of the file, the separator, and 8 digits for the
  // day of the check. The value set above under the earlier key is gone.
  const std::string dates = Dates("BouncesDef2");
  EXPECT_THAT(dates, AllOf(SizeIs(23), EndsWith("\xA4" + Now("yyyymmdd"))));

  // The next day: the service has nothing newer.
  WriteFile(Data + "BouncesDef.dat", oldCauses);
  // Keeps the 14 digits and the separator but moves the day of the check back, as a check made
  // today would put off the next one.
  SetDates("BouncesDef2", dates.substr(0, 15) + "20200101");
  Check();
  EXPECT_EQ(ReadFile(Data + "BouncesDef.dat"), oldCauses);
  EXPECT_EQ(Dates("BouncesDef2"), dates);
}

TEST_F(AddonDownloads, TheDeliveredCausesReachWhoeverHasEarlierOnesButForThoseOfTheCompany) {
  const std::string delivered = ReadFile(AssetsFolder() + "BouncesDef.dat");
  WriteFile(Data + "BouncesDef.dat", oldCauses);
  Check(); // the service has none
  Workspace->CopyDataFiles();
  EXPECT_EQ(ReadFile(Data + "BouncesDef.dat"), delivered);

  const TRawServer server([&](TRawServer::TConnection &connection, const std::string &request) {
    connection.Send(TRawServer::Ok(request.find("/BouncesDef3024 ") != request.npos ? newCauses + "|COK" : texts, ""));
  });
  Workspace->Account.GetUrl = server.Address();
  // A day kept by the first Check would hold back the second.
  SetDates("BouncesDef2", "");
  Check();
  Workspace->CopyDataFiles();
  EXPECT_EQ(ReadFile(Data + "BouncesDef.dat"), newCauses);
}

TEST_F(AddonDownloads, AskOnceADayAndOnlyForWhatChanged) {
  // Captured by reference: what is put here later is what the server answers next.
  std::string bounces = newCauses + "|COK";
  const TRawServer server([&](TRawServer::TConnection &connection, const std::string &request) {
    const std::string body = request.find("/BouncesDef3024 ") != request.npos ? bounces : texts;
    connection.Send(TRawServer::Ok(body, "Last-Modified: Sun, 05 Jul 2026 09:30:00 GMT\r\n"));
  });
  Workspace->Account.GetUrl = server.Address();
  Check();
  EXPECT_THAT(server.Requests(), AllOf(SizeIs(2), Each(Not(HasSubstr("If-Modified-Since")))));
  EXPECT_EQ(Dates("BouncesDef2"), "20260705093000\xA4" + Now("yyyymmdd"));
  Check();
  EXPECT_THAT(server.Requests(), SizeIs(2));

  // Just this file is due again, the other was asked for today, so the count rises from 2 to 3 and
  // not to 4.
  SetDates("BouncesDef2", "20260705093000\xA4"
                          "20200101");
  Check();
  ASSERT_THAT(server.Requests(), SizeIs(3));
  EXPECT_THAT(server.Requests().back(), HasSubstr("If-Modified-Since: Sun, 05 Jul 2026 09:30:00 GMT\r\n"));

  // What isn't whole or no such file changes nothing, and is asked for again.
  for (const std::string &body : {oldCauses, std::string("<html>Sign in</html>|COK"), std::string("|COK")}) {
    // The first body lacks |COK at its end, the others have it but no causes before it. The file
    // date has to stay at 2025, so that the next question still asks for what is newer, while the
    // day of the check moves on.
    bounces = body;
    SetDates("BouncesDef2", "20250101000000\xA4"
                            "20200101");
    Check();
    EXPECT_EQ(ReadFile(Data + "BouncesDef.dat"), newCauses) << body;
    EXPECT_EQ(Dates("BouncesDef2"), "20250101000000\xA4" + Now("yyyymmdd")) << body;
  }
}

TEST(AddonDates, AreReadInBothForms) {
  // The shorter numbers count days from 30 December 1899, with the time as a fraction: 46208.5 is
  // noon on 5 July 2026. Day zero, and what can't be read, such as a decimal comma, give an empty
  // date.
  const struct {
    std::string value;
    TDateTime file, check;
  } cases[] = {
      {"20260705093011\xA4"
       "20260706",
       {2026, 7, 5, 9, 30, 11},
       {2026, 7, 6}},
      {"20260705093011¤20260706", {2026, 7, 5, 9, 30, 11}, {2026, 7, 6}},
      {"18991230000000\xA4"
       "20260706",
       {},
       {2026, 7, 6}},
      {"46208.5\xA4"
       "46209.0",
       {2026, 7, 5, 12},
       {2026, 7, 6}},
      {"0.0\xA4"
       "0.0",
       {},
       {}},
      {"46208,5\xA4"
       "46209,0",
       {},
       {}},
      {"", {}, {}},
      {"nonsense", {}, {}},
  };
  for (const auto &[value, file, check] : cases) {
    TDateTime readFile, readCheck;
    GetAddonLastDates(value, readFile, readCheck);
    EXPECT_EQ(readFile, file) << value;
    EXPECT_EQ(readCheck, check) << value;
  }
}
