/*
 * Gets the catalogue of templates from the service, then their pictures, and imports a chosen
 * template into a message. Requests for the catalogue, the pictures and the news choice run as
 * jobs, whose callbacks update the shared catalogue_ and pictures_ and tell the listeners.
 * Templates without a snapshot are downloaded and drawn one at a time. The login is read from the
 * options file for each request, so after AskLogin has stored a new one, repeating the request is
 * enough.
 */
#include "templates/OnlineTemplates.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "exchange/MessageImport.h"
#include "online/IECache.h"
#include "online/InternetContext.h"
#include "online/NetworkJobs.h"
#include "online/ProxyAuthenticate.h"
#include "online/Transfer.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/Archive.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/WorkFolder.h"
#include <algorithm>
#include <fmt/format.h>
#include <sys/stat.h>

namespace {

// Shifting by 20 counts in units of 1,048,576 bytes, so a template may have up to 67,108,864.
constexpr int64_t largestCatalogue = 16 << 20, largestPicture = 8 << 20, largestTemplate = 64 << 20;
constexpr int64_t mostFiles = 1000;
constexpr size_t picturesAtATime = 4;
constexpr int newsTries = 3, partingTimeout = 3000; // milliseconds

bool IsSameServer(const TUrlParts &a, const TUrlParts &b) {
  return EqualNoCase(a.Host, b.Host) && a.Port == b.Port && a.Secure == b.Secure;
}

// Decides who gets the service's secret and the login. Host, port and security must all match, and
// without a configured host no address belongs to the service.
bool IsOfService(const std::string &url) {
  const TUrlParts service = ParseURL(Loc("~OnlineTemplates"));
  return !service.Host.empty() && IsSameServer(service, ParseURL(url));
}

bool IsRefusal(std::string_view answer) { return BeginsNoCase(answer, "authentication failed"); }

// Goes through the extensions first, so "b.html" wins over "a.htm" wherever it stands in the list.
std::string PageAmong(const std::vector<std::string> &names) {
  for (const char *extension : {"html", "htm"})
    for (const std::string &name : names)
      if (ExtensionOf(name) == extension) return name;
  return "";
}

} // namespace

TCredentials GetLoginToTemplates(const std::string &applicationData) {
  const TIni options = TOptionsFile(applicationData).Read();
  return {.userName = options.ReadString("Options", "tpl_login"),
          .password = DecodeBlowfish(options.ReadString("Options", "tpl_password"))};
}

// Both fields are written each time: a login with only a name, as AskForAddress stores it,
// replaces the old password too.
void StoresLoginToTemplates(const std::string &applicationData, const TCredentials &login) {
  TOptionsFile(applicationData).Change([&](TIni &options) {
    options.WriteString("Options", "tpl_login", login.userName);
    options.WriteString("Options", "tpl_password", EncodeBlowfish(login.password));
  });
}

TOnlineTemplates::TOnlineTemplates(TSession &session, const TInternetContext &internet,
                                   std::function<std::string()> secret)
    : session_(session), internet_(internet), secret_(std::move(secret)) {}

void TOnlineTemplates::Stop() {
  catalogueJob_.Drop();
  newsJob_.Drop();
  drawingJob_.Drop();
  undrawn_.clear();
  drawn_.clear();
  pictureJobs_.clear();
  // Set back by hand, since LaunchImageDownloads refuses to start while this is above 0.
  running_ = 0;
  // Only an open question is forgotten; a catalogue that has arrived keeps its state.
  if (state_ == TState::Asking) state_ = TState::Unknown;
}

TRequestHttpParams TOnlineTemplates::Request(const std::string &url) const {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(url));
  params.Timeout = session_.Options.TimeOut_Com;
  params.Proxy = TProxyAuthenticate::InitProxyAuthenticate(session_.Folders.ApplicationData()).Authenticate();
  // The secret goes to the service's own server only. Requests to other servers carry the
  // account's local servers instead.
  if (IsOfService(url)) params.ServiceSecret = secret_();
  else params.LocalServers = TLocalServers::Of(session_.Account);
  return params;
}

/// Not followed elsewhere, since the body has the password.
TRequestHttpParams TOnlineTemplates::Post(const std::string &url, const std::string &body) const {
  TRequestHttpParams params = Request(url);
  params.IsGet = false;
  params.PostData = body;
  params.FollowRedirects = false;
  return params;
}

/// None when the options can't be read: the service says whether it wants one.
TCredentials TOnlineTemplates::Login() const {
  try {
    return GetLoginToTemplates(session_.Folders.ApplicationData());
  } catch (const EFileError &) {
    return {};
  }
}

/// False when there is no other login to try.
bool TOnlineTemplates::AskForLogin(TCredentials login) {
  // An incomplete login counts as giving up and isn't stored. The dialog starts from the login
  // passed in.
  if (!session_.Ask.AskCredentials(login) || login.userName.empty() || login.password.empty()) return false;
  try {
    StoresLoginToTemplates(session_.Folders.ApplicationData(), login);
    return true;
  } catch (const EFileError &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
    return false;
  }
}

// The field for the name differs: "email" for the catalogue and the archives, "login" for the
// news.
std::string TOnlineTemplates::LoginFields(const char *loginName) const {
  const TCredentials login = Login();
  return fmt::format("{}={}&password={}", loginName, UrlStr(login.userName), UrlStr(login.password));
}

void TOnlineTemplates::DownloadTemplateXML() {
  const std::string url = Loc("~OnlineTemplates");
  // Pictures of the old catalogue are given up, and the count goes to 0 so that CatalogueCame can
  // start new ones.
  pictureJobs_.clear();
  running_ = 0;
  // Without an address or a connection the listener hears of it at once, and no job is started.
  if (ParseURL(url).Host.empty() || !internet_.CanReach(url)) {
    state_ = TState::Unreachable;
    if (OnCatalogue) OnCatalogue();
    return;
  }
  state_ = TState::Asking;
  TRequestHttpParams request = Post(url, LoginFields("email") + "&lng=" + UrlStr(InterfaceLanguage()));
  request.LargestAnswer = largestCatalogue;
  request.Attempts = 1; // people can ask again
  catalogueJob_ = session_.Jobs.Start<TServiceAnswer>(
      [request](TJob &job, TServiceAnswer &answer) mutable {
        ConnectToJob(request, job);
        answer.Status = RequestHttp(request);
        // Stands before the test for 200, so a filtered answer isn't read as a catalogue even if
        // its status is 200.
        if (request.Filtered) answer.Status = HttpResult::NotExchanged;
        if (answer.Status == 200) answer.Catalogue = DeserializeOnlineTemplates(request.Content);
      },
      {.OnEnd = [this](TServiceAnswer &answer) { CatalogueCame(answer); }});
}

void TOnlineTemplates::CatalogueCame(TServiceAnswer &answer) {
  const bool isThere = answer.Status == 200;
  state_ = isThere ? TState::There : TState::Unreachable;
  if (isThere) catalogue_ = std::move(answer.Catalogue);
  // The listener is told, and the pictures are started, before any question about the login: the
  // catalogue can be used without one.
  if (OnCatalogue) OnCatalogue();
  if (!isThere) return;
  LaunchImageDownloads("", false);
  // A new login asks for the catalogue again and leads back here, until the service accepts it or
  // the person declines. After that the question isn't repeated until ChangeLogin succeeds.
  if (!catalogue_.Authentication && !isLoginDeclined_) {
    if (AskLogin()) return DownloadTemplateXML();
    isLoginDeclined_ = true;
    session_.Ask.Tell(Loc("qsAuthenticationErrorButUseAnyWay"));
  }
}

/// True when there is another login to try.
bool TOnlineTemplates::AskLogin() {
  const TCredentials login = Login();
  // With no complete login stored, people may log in, get an account in the browser or leave it.
  // Otherwise they hear that the stored one wasn't accepted, and can correct it.
  if (login.userName.empty() || login.password.empty()) {
    const TActQuestion question{.text = Loc("qsHaveCredentialsForTemplatesAcccess"),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsLogIn", "qsGetLogin"},
                                .leave = "qsNotNow"};
    const TAct act = AskAct(session_.Ask, question);
    if (act == "qsGetLogin") BrowseUrl(Loc("~Account"));
    if (act != "qsLogIn") return false;
  } else {
    session_.Ask.Ask({.text = Loc("qsCommunicationAuthenticationError"),
                      .caption = Loc("qsDialogCaptionAttention"),
                      .picture = Picture::Stopped});
  }
  return AskForLogin(login);
}

void TOnlineTemplates::ChangeLogin() {
  if (!AskForLogin(Login())) return;
  isLoginDeclined_ = false;
  DownloadTemplateXML();
}

const std::string &TOnlineTemplates::PictureAt(const std::string &address) const {
  // Gives the returned reference something to point to when there is no picture. An entry of
  // pictures_ can be empty as well, so callers test for empty text.
  static const std::string none;
  const auto found = pictures_.find(address);
  return found == pictures_.end() ? none : found->second;
}

// An empty category means the whole catalogue. With `anew`, known pictures are fetched again and
// their cache entries deleted first. False means that earlier downloads are still running and
// nothing was started.
bool TOnlineTemplates::LaunchImageDownloads(const std::string &category, bool anew) {
  if (running_ > 0) return false;
  std::vector<std::string> addresses;
  for (const TCatalogueCategory &each : catalogue_.Categories) {
    if (!category.empty() && each.Id != category) continue;
    addresses.push_back(each.ImageUrl);
    for (const TTemplateDefinition &shown : each.Templates)
      for (const std::string *url : {&shown.SnapshotUrl, &shown.BannerUrl}) addresses.push_back(*url);
  }
  std::erase_if(addresses, [&](const std::string &url) { return url.empty() || (!anew && !PictureAt(url).empty()); });
  // Built afresh from all categories, whichever was asked for. The archive's address is the key of
  // a drawn picture, and the template being drawn now is left out.
  undrawn_.clear();
  for (const TCatalogueCategory &each : catalogue_.Categories)
    for (const TTemplateDefinition &shown : each.Templates)
      if (shown.SnapshotUrl.empty() && !shown.ZipUrl.empty() && PictureAt(shown.ZipUrl).empty() &&
          shown.ZipUrl != drawn_)
        undrawn_.push_back(shown);
  // If one is being drawn, its end calls DrawMissing, which goes on with the new list.
  if (drawn_.empty()) DrawMissing();
  pictureJobs_.clear();
  const size_t jobs = std::min(addresses.size(), picturesAtATime);
  for (size_t first = 0; first < jobs; ++first) {
    std::vector<TRequestHttpParams> requests;
    std::vector<std::string> urls;
    // Deals the addresses out in turn. With ten addresses and four jobs, the first job gets 0, 4
    // and 8, the second 1, 5 and 9, the third 2 and 6, the last 3 and 7. With no addresses no job
    // starts.
    for (size_t i = first; i < addresses.size(); i += jobs) {
      TRequestHttpParams request = Request(addresses[i]);
      request.UseCache = true;
      request.LargestAnswer = largestPicture;
      request.Attempts = 1;
      requests.push_back(std::move(request));
      urls.push_back(addresses[i]);
    }
    ++running_;
    pictureJobs_.push_back(session_.Jobs.Start<int>(
        [this, requests = std::move(requests), urls = std::move(urls), anew](TJob &job, int &) mutable {
          // The try is inside the loop, so a failed picture costs only itself and the job goes on
          // with the next.
          for (size_t i = 0; i < urls.size() && !job.Stop().stop_requested(); ++i) try {
              if (anew) TIECache().DeleteEntry(urls[i]);
              requests[i].Stop = job.Stop();
              if (RequestHttp(requests[i]) != 200 || requests[i].Filtered) continue;
              // The job doesn't write to pictures_ itself but hands the bytes over in a callback,
              // picture by picture, so each can be shown before the others are there.
              job.Tell([this, url = urls[i], bytes = std::move(requests[i].Content)] {
                pictures_[url] = bytes;
                if (OnPicture) OnPicture(url);
              });
            } catch (const ETovarelle &) { // a picture less
            }
        },
        {.OnEnd = [this](int &) { --running_; }}));
  }
  return true;
}

void TOnlineTemplates::ShowDetails(const TTemplateDefinition &shown) {
  if (!shown.DetailsUrl.empty()) BrowseUrl(shown.DetailsUrl + "&lng=" + InterfaceLanguage());
}

TRequestHttpParams TOnlineTemplates::ArchiveRequest(const TTemplateDefinition &wanted,
                                                    const std::string &folder) const {
  // The login is posted only to the service; an archive on another server is fetched by a plain
  // request without it.
  TRequestHttpParams request =
      IsOfService(wanted.ZipUrl) ? Post(wanted.ZipUrl, LoginFields("email")) : Request(wanted.ZipUrl);
  request.FileName = folder + "template.zip";
  request.LargestAnswer = largestTemplate;
  return request;
}

// Leaves the path of the unpacked page in `page`, but that path is set even when no page was
// found, so callers must go by the result. Throws EAbort when the request was stopped.
TOnlineTemplates::TFetched TOnlineTemplates::FetchPage(TRequestHttpParams &request, const std::string &folder,
                                                       std::string &page) {
  const int status = RequestHttp(request);
  if (request.Stop.stop_requested()) throw EAbort();
  // The server did answer here, but the archive was too large or broke off, so this isn't reported
  // as a failed connection.
  const bool isCut = request.ErrorNumber == CURLE_FILESIZE_EXCEEDED || request.ErrorNumber == CURLE_PARTIAL_FILE;
  if (status != 200 || request.Filtered) return isCut ? TFetched::Failed : TFetched::Unreachable;
  // A refusal comes with status 200 and a short text in place of the archive. The size is tested
  // first, so a large archive isn't read into memory just to look for it.
  if (FileSize(request.FileName) < 256 && IsRefusal(ReadFile(request.FileName))) return TFetched::Refused;
  const std::string files = folder + "page/";
  // The limits hold for the unpacking as well, since a small archive can unpack to far more than
  // its own size.
  const std::string name =
      PageAmong(ExtractArchive(request.FileName, files, {.maxBytes = largestTemplate, .maxFiles = mostFiles}));
  page = files + name;
  return name.empty() ? TFetched::Failed : TFetched::Page;
}

/// One after the other: they take the processor of people who are choosing.
void TOnlineTemplates::DrawMissing() try {
  // Empty means that nothing is being drawn. The method takes the last template of undrawn_, and
  // each way of finishing it calls the method again until the list is empty.
  drawn_.clear();
  if (undrawn_.empty() || !DrawPicture) return;
  const TTemplateDefinition wanted = undrawn_.back();
  undrawn_.pop_back();
  // The prefix keeps the drawn picture apart from a cache entry for the archive under its own
  // address.
  if (const auto known = TIECache().GetEntryInfo("picture of " + wanted.ZipUrl)) {
    pictures_[wanted.ZipUrl] = ReadFileIfExists(known->LocalFileName).value_or("");
    if (OnPicture) OnPicture(wanted.ZipUrl);
    return DrawMissing();
  }
  // Shared by the job and the callbacks, so the folder outlives the download and stays until the
  // picture has been drawn and read.
  const auto folder = std::make_shared<TWorkFolder>();
  drawn_ = wanted.ZipUrl;
  drawingJob_ = session_.Jobs.Start<std::string>(
      [request = ArchiveRequest(wanted, folder->Path()), folder](TJob &job, std::string &page) mutable {
        request.Stop = job.Stop();
        try {
          // FetchPage may have set the path without finding a page. Cleared, it tells OnEnd to go
          // on with the next template.
          if (FetchPage(request, folder->Path(), page) != TFetched::Page) page.clear();
        } catch (const ETovarelle &) { // a picture less
          page.clear();
        }
      },
      {.OnEnd = [this, folder, address = wanted.ZipUrl](std::string &page) {
        page.empty() ? DrawMissing() : Draw(address, page, folder);
      }});
} catch (const EFileError &) { // a full disk has no room for pictures
  drawn_.clear();
}

void TOnlineTemplates::Draw(const std::string &address, const std::string &page, std::shared_ptr<TWorkFolder> folder) {
  const std::string picture = folder->Path() + "picture.png";
  DrawPicture(page, picture, [this, address, picture, folder] {
    // A missing or empty picture is neither kept nor cached, so a later LaunchImageDownloads puts
    // the template on the list again.
    if (const std::string bytes = FileExists(picture) ? ReadFile(picture) : ""; !bytes.empty()) {
      TIECache().Store("picture of " + address, "", bytes);
      pictures_[address] = bytes;
      if (OnPicture) OnPicture(address);
    }
    DrawMissing();
  });
}

// Returns what the message makes of the page, or false when nothing was imported. A template
// without an archive only has its details opened in the browser.
bool TOnlineTemplates::ImportTemplate(const TTemplateDefinition &wanted, TMessageImport &message) {
  if (wanted.ZipUrl.empty()) {
    ShowDetails(wanted);
    return false;
  }
  const auto fail = [&](const char *key) {
    session_.Ask.Tell(Loc(key), Picture::Stopped);
    return false;
  };
  try {
    for (;;) {
      // Each round has its own folder, so nothing of a refused download is left in the next. It
      // lives until HtmlFromTemplate has returned, which reads the page from it.
      const TWorkFolder folder;
      TRequestHttpParams request = ArchiveRequest(wanted, folder.Path());
      std::string page;
      TFetched fetched = TFetched::Failed;
      session_.Ask.RunWithProgress(Loc("qsTemplateDownload"), true, [&](TProgress &progress) {
        request.Stop = progress.Stop();
        request.OnProgress = [&](int64_t done, int64_t total, std::string_view, bool &cancel) {
          // Step answers false when the person cancels. FetchPage then throws EAbort if the stop
          // was requested, and the import ends without a message.
          cancel = !progress.Step(done, total);
        };
        fetched = FetchPage(request, folder.Path(), page);
      });
      switch (fetched) {
      case TFetched::Page: return message.HtmlFromTemplate(page, folder.Path() + "page/");
      case TFetched::Unreachable: return fail("qsTemplateConnectionError");
      case TFetched::Failed: return fail("qsTemplateImportFailed");
      case TFetched::Refused:
        // With another login the loop goes round and builds the request again, now with the stored
        // new login.
        if (!AskLogin()) return fail("qsTemplateImportFailed");
      }
    }
  } catch (const EAbort &) { // the person has stopped it
    return false;
  } catch (const ETovarelle &) {
    return fail("qsTemplateImportFailed");
  }
}

void TOnlineTemplates::SetUserChoiceForTemplateNews(bool wanted, std::function<void(bool)> then) {
  SendChoice(wanted, newsTries, std::move(then));
}

/// A service without logins needs no more than an address to write to.
bool TOnlineTemplates::AskForAddress() {
  const TTextAnswer answer = session_.Ask.AskText({.text = Loc("qsTemplateNewsAddress"),
                                                   .value = session_.Campaign.Content.HeaderInfos.FromMail,
                                                   .caption = Loc("qsTemplateNewsCaption")});
  const std::string address = Trim(answer.value);
  // Only a confirmed, well-formed address is stored; otherwise SendChoice reports false without
  // sending anything.
  if (!answer.confirmed || !IsEmail(address)) return false;
  try {
    StoresLoginToTemplates(session_.Folders.ApplicationData(), {.userName = address});
    return true;
  } catch (const EFileError &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
    return false;
  }
}

void TOnlineTemplates::SendChoice(bool wanted, int tries, std::function<void(bool)> then) {
  if (catalogue_.Authentication && !IsEmail(Login().userName) && !AskForAddress()) return then(false);
  TRequestHttpParams request =
      Post(Loc("~OnlineTemplatesAboNews"), LoginFields("login") + (wanted ? "&infomail=1" : "&infomail=0"));
  newsJob_ = session_.Jobs.Start<TServiceAnswer>(
      [request](TJob &job, TServiceAnswer &answer) mutable {
        ConnectToJob(request, job);
        answer.Status = RequestHttp(request);
        answer.Content = request.Content;
      },
      {.OnEnd = [this, wanted, tries, then = std::move(then)](TServiceAnswer &answer) {
        // Status 200 isn't enough, as a refusal has it too: the text must be "OK", in capitals or
        // not. Only then does the catalogue take on the choice.
        if (answer.Status == 200 && EqualNoCase(Trim(answer.Content), "OK")) {
          catalogue_.InfoMail = wanted;
          return then(true);
        }
        if (answer.Status != 200) {
          session_.Ask.Tell(LocFormat("qsCommunicationError", answer.Status), Picture::Stopped);
        } else if (IsRefusal(answer.Content)) {
          // Starting with three tries, the first two refusals each ask for a login and send again;
          // the third ends with the message below. A person who declines gets no further message.
          if (tries > 1 && AskLogin()) return SendChoice(wanted, tries - 1, then);
          if (tries <= 1) session_.Ask.Tell(Loc("qsCommunicationAuthenticationError2"), Picture::Stopped);
        }
        // Reached after every failure that isn't tried again, so the caller can put its own
        // display back.
        then(false);
      }});
}

// Sends the choice without waiting for the outcome: one attempt of at most three seconds, no
// question and no message. The job has its own copy of the request and no OnEnd, so it uses
// nothing of this object, and InfoMail stays as it was.
void TOnlineTemplates::SendUserChoiceForTemplateNews(bool wanted) {
  TRequestHttpParams request =
      Post(Loc("~OnlineTemplatesAboNews"), LoginFields("login") + (wanted ? "&infomail=1" : "&infomail=0"));
  request.Timeout = partingTimeout;
  request.Attempts = 1;
  session_.Jobs
      .Start<int>(
          [request](TJob &job, int &status) mutable {
            request.Stop = job.Stop();
            status = RequestHttp(request);
          },
          {})
      .Detach();
}
