// The templates of the online service: its catalogue, their pictures, the archive of one that a person wants, and whether
// they get news of them by mail. Requests run by themselves and tell when something has come; whoever shows the templates
// sets the callbacks, and calls Stop when nobody looks any more.
//
// The login goes to the service's own server only, whatever addresses the catalogue names.
#pragma once
#include "jobs/Jobs.h"
#include "online/HttpClient.h"
#include "templates/files/Catalogue.h"
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

class TInternetContext;
class TMessageImport;
class TWorkFolder;
class TSession;

/// "Options.Ini" [Options]: tpl_login, tpl_password (enciphered).
TCredentials GetLoginToTemplates(const std::string &applicationData);
void StoresLoginToTemplates(const std::string &applicationData, const TCredentials &login);

class TOnlineTemplates {
public:
  /// `secret` gives what the service knows this program by.
  TOnlineTemplates(TSession &session, const TInternetContext &internet, std::function<std::string()> secret);

  enum class TState { Unknown, Asking, There, Unreachable };
  TState State() const { return state_; }
  /// The last one that came.
  const TTemplateCatalogue &Catalogue() const { return catalogue_; }
  std::function<void()> OnCatalogue; // it came, or can't be had

  /// Asks for a login when the service wants one. Without it people see what the answer holds all the same.
  void DownloadTemplateXML();
  /// The button for it: another login, and the catalogue that it gives.
  void ChangeLogin();

  /// Fetches the pictures of a category, or of all when it is empty. `anew`: also those that are there. False while a
  /// former call is at work.
  bool LaunchImageDownloads(const std::string &category, bool anew);
  /// The bytes of a picture; empty as long as there is none.
  const std::string &PictureAt(const std::string &address) const;
  std::function<void(const std::string &address)> OnPicture;
  /// By which PictureAt knows the picture of a template, also when the service has none of it.
  static const std::string &PictureAddress(const TTemplateDefinition &shown) {
    return shown.SnapshotUrl.empty() ? shown.ZipUrl : shown.SnapshotUrl;
  }
  /// Draws a page into the file and calls back. Given by windows, for templates that came to the service without a picture.
  std::function<void(const std::string &page, const std::string &picture, std::function<void()> then)> DrawPicture;

  /// Fetches the archive and makes its page the message, behind a progress window. What fails is told.
  bool ImportTemplate(const TTemplateDefinition &wanted, TMessageImport &message);
  /// Its page at the service, in the browser.
  static void ShowDetails(const TTemplateDefinition &shown);

  /// Tells the service whether the person wants news; `then` hears whether it is stored.
  void SetUserChoiceForTemplateNews(bool wanted, std::function<void(bool stored)> then);
  /// The same for a window that closes: nobody hears of it.
  void SendUserChoiceForTemplateNews(bool wanted);

  /// Ends what runs.
  void Stop();

private:
  struct TServiceAnswer {
    int Status = 0;
    std::string Content;
    TTemplateCatalogue Catalogue;
  };
  enum class TFetched { Page, Refused, Unreachable, Failed };
  /// The request for an archive, which comes into the folder.
  TRequestHttpParams ArchiveRequest(const TTemplateDefinition &wanted, const std::string &folder) const;
  static TFetched FetchPage(TRequestHttpParams &request, const std::string &folder, std::string &page);
  void DrawMissing();
  void Draw(const std::string &address, const std::string &page, std::shared_ptr<TWorkFolder> folder);
  TRequestHttpParams Request(const std::string &url) const;
  TRequestHttpParams Post(const std::string &url, const std::string &body) const;
  TCredentials Login() const;
  bool AskForAddress();
  bool AskForLogin(TCredentials login);
  std::string LoginFields(const char *loginName) const;
  void CatalogueCame(TServiceAnswer &answer);
  bool AskLogin();
  void SendChoice(bool wanted, int tries, std::function<void(bool)> then);

  TSession &session_;
  const TInternetContext &internet_;
  std::function<std::string()> secret_;
  TState state_ = TState::Unknown;
  TTemplateCatalogue catalogue_;
  std::map<std::string, std::string> pictures_; // files by address
  bool isLoginDeclined_ = false;                // until the person wants to give one
  std::vector<TTemplateDefinition> undrawn_;    // templates that the service has no picture of
  std::string drawn_;                           // the address of the one that is fetched and drawn now
  TJobHandle catalogueJob_, newsJob_, drawingJob_;
  std::vector<TJobHandle> pictureJobs_;
  int running_ = 0; // of the jobs for pictures
};
