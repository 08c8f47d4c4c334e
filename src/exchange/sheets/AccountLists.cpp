#include "exchange/sheets/AccountLists.h"
#include "base/Errors.h"
#include "data/DataContents.h"
#include "online/ProxyAuthenticate.h"
#include "shared/Ciphers.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>

namespace {

constexpr const char *Passwords = "MailingListsPwd";
constexpr int NotConnected = -1002, WrongPassword = 410;

constexpr ContentKind Kinds[] = {ContentKind::Email,        ContentKind::LastName,  ContentKind::FirstName,
                                 ContentKind::Greeting,     ContentKind::BirthDate, ContentKind::Address,
                                 ContentKind::ExtraAddress, ContentKind::Zip,       ContentKind::City,
                                 ContentKind::Country,      ContentKind::Phone,     ContentKind::Fax,
                                 ContentKind::Mobile,       ContentKind::Company};

/// Codes between -1003 and -1000 are our own and say nothing to people.
std::string ErrorOf(const TMailingListResult &result, const char *key, const char *keyWithCode) {
  if (result.Code == 0) return "";
  const std::string why = result.Code == WrongPassword ? Loc("qsMailingListsWrongPassword") : result.ErrorText;
  const bool isOwn = result.Code >= TMailingListResult::NotWhole && result.Code <= TMailingListResult::NotRead;
  return isOwn ? LocFormat(key, why) : LocFormat(keyWithCode, result.Code, why);
}

TImportedList ListOf(const TMailingListResult &result, const std::string &name) {
  TImportedList imported;
  imported.Source = "MailingLists\"" + name + "\"";
  imported.List.SetLineFormat(std::string(std::size(Kinds) - 1, '\t'));
  imported.List.LoadFromText(result.ListText, {.Separator = '\t', .Header = HeaderLine::Absent});
  KnownContentUpdateFieldsDef(imported.List, false);
  return imported;
}

} // namespace

void KnownContentUpdateFieldsDef(TCustomDataList &list, bool keepSpaces) {
  list.BeginUpdate();
  for (int field = 0; field < list.GetfieldCount(); ++field) {
    TFieldDef &column = list.Fields()[field];
    if (column.IsOwn() || field >= static_cast<int>(std::size(Kinds))) continue;
    const std::string name = TDataContents::NameFromContent(Kinds[field]);
    setFieldDef(column, FieldType::Str, Kinds[field], keepSpaces ? name : Replace(name, " ", "_"));
  }
  list.EndUpdate();
}

void TAccountLists::Request(TMailingListJob job, TOnEnd onEnd) {
  const std::string &service = session_.Account.ListUrl;
  if (service.empty() || !internet_.CanReach(service)) {
    onEnd({.Code = NotConnected, .ErrorText = Loc("qsMailingListsConnectError")});
    return;
  }
  job.ServiceUrl = service;
  job.AccountId = session_.Account.RoutID;
  job.Lng = LanguageOfValues();
  job.TimeOut = session_.Options.TimeOut_Com;
  job.Proxy = TProxyAuthenticate::InitProxyAuthenticate(session_.Folders.ApplicationData()).Authenticate();
  job.Secret = tracking_.Secret();
  request_ = MailingListJob(session_.Jobs, std::move(job), {.OnEnd = std::move(onEnd)});
}

void TAccountLists::ReadNames(std::string_view text) {
  lists_.clear();
  std::vector<std::string> lines = ParseTokens(text, "\r\n");
  if (lines.empty()) return;
  token_ = lines.back();
  lines.pop_back();
  for (const std::string &line : lines) {
    std::vector<std::string> fields = StringToList(line, '\t');
    fields.resize(3);
    lists_.push_back({fields[0], fields[1], static_cast<int>(converttoint(fields[2]))});
  }
}

void TAccountLists::Enumerate(std::function<void(const std::string &error)> onEnd) {
  const auto ask = [this, onEnd] {
    Request({}, [this, onEnd](const TMailingListResult &result) {
      if (result.Code == 0) ReadNames(result.ListText);
      onEnd(ErrorOf(result, "qsMailingListsEnumError1", "qsMailingListsEnumError2"));
    });
  };
  if (!session_.Account.ListUrl.empty()) return ask();
  // The account says where its lists are.
  request_ =
      tracking_.CheckRegister({.KindOfRequest = KindOfRequest::Account}, [ask](const TTrackingAnswer &) { ask(); });
}

std::string TAccountLists::StoredPassword(const TList &list) const {
  try {
    const TIni options = TOptionsFile(session_.Folders.ApplicationData()).Read();
    return Trim(DecodeBlowfish(HTTPDecode(options.ReadString(Passwords, UrlStr(list.Id)))));
  } catch (const EFileError &) {
    return "";
  }
}

void TAccountLists::StorePassword(const TList &list, const std::string &password) {
  try {
    TOptionsFile(session_.Folders.ApplicationData()).Change([&](TIni &options) {
      options.WriteString(Passwords, UrlStr(list.Id), HTTPEncode(EncodeBlowfish(password)));
    });
  } catch (const EFileError &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
  }
}

std::optional<std::string> TAccountLists::AskPassword(const TList &list) {
  if (std::string stored = StoredPassword(list); !stored.empty()) return stored;
  const TTextAnswer answer = session_.Ask.AskText({.text = LocFormat("qsMailingListEnterKey", list.Name),
                                                   .caption = Loc("qsMailingListEnterKeyCaption"),
                                                   .masked = true,
                                                   .noMoreText = Loc("qsMailingListNoMore")});
  std::string password = Trim(answer.value);
  if (!answer.confirmed || password.empty()) return std::nullopt;
  if (answer.noMore) StorePassword(list, password);
  return password;
}

void TAccountLists::Download(const TList &list, const std::string &password,
                             std::function<void(std::optional<TImportedList> list, const std::string &error)> onEnd) {
  Request({.ListId = list.Id, .Key = MailingListKey(token_, password), .PassPhrase = password},
          [this, list, onEnd = std::move(onEnd)](const TMailingListResult &result) {
            if (result.Code == WrongPassword) StorePassword(list, "");
            if (result.Code == 0) onEnd(ListOf(result, list.Name), "");
            else onEnd(std::nullopt, ErrorOf(result, "qsMailingListsDownloadError1", "qsMailingListsDownloadError2"));
          });
}
