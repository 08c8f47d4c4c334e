#include "workspace/CampaignImport.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/ForeignFiles.h"
#include "message/HeaderFolding.h"
#include "message/HtmlReferences.h"
#include "message/PhysicalUrl.h"
#include "message/ReferenceFiles.h"
#include "recipients/ListImport.h"
#include "recipients/Recipients.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/OwnFiles.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "workspace/BlockedPeople.h"
#include "workspace/CampaignDialogs.h"
#include "workspace/CampaignNames.h"
#include "workspace/Campaigns.h"
#include "workspace/KnownCampaigns.h"
#include "workspace/SentFromHere.h"
#include "workspace/Workspace.h"
#include <algorithm>
#include <map>

namespace {

/// The file whose path ends like the stored one, in the folder or below, when it may come in; empty without one.
std::string FindTail(const std::string &folder, const std::string &stored, CampaignPart part) {
  const std::string path = PlainPath(WithForwardSlashes(stored));
  for (size_t slash = 0; slash != path.npos && slash < path.size(); slash = path.find('/', slash)) {
    if (path[slash] == '/') ++slash;
    const std::string found = ForeignFile(folder, FindWhateverCase(folder + path.substr(slash)), part);
    if (!found.empty()) return found;
  }
  return "";
}

std::string WithoutMarks(std::string_view name) {
  constexpr std::string_view marks = "<>\" ";
  const size_t from = name.find_first_not_of(marks);
  return from == name.npos ? "" : std::string(name.substr(from, name.find_last_not_of(marks) + 1 - from));
}

THeaderInfos HeaderOf(const TOldProject &project) {
  THeaderInfos infos;
  for (const auto &[name, value] : project.Header) {
    // Old versions wrote an address that had no name as its name, in brackets or quotes, and "<>" where there was none.
    const auto mailbox = [&](std::string &who, std::string &address) {
      address = Trim(ExtractEmailAddress(value));
      who = WithoutMarks(std::string_view(value).substr(0, address.empty() ? value.npos : value.rfind('<')));
      if (address.empty() && who.find('@') != who.npos) std::swap(who, address);
      if (EqualNoCase(who, address)) who.clear();
    };
    switch (static_cast<HeaderKind>(HeaderIndex(name))) {
    case HeaderKind::From: mailbox(infos.FromName, infos.FromMail); break;
    case HeaderKind::To: mailbox(infos.ToName, infos.ToMail); break;
    case HeaderKind::ReplyTo: mailbox(infos.ReplyToName, infos.ReplyToMail); break;
    case HeaderKind::Cc: mailbox(infos.CcName, infos.CcMail); break;
    case HeaderKind::Confirmation: mailbox(infos.ConfirmName, infos.ConfirmMail); break;
    case HeaderKind::Subject: infos.Subject = value; break;
    case HeaderKind::Organization: infos.Organization = value; break;
    case HeaderKind::XPriority: infos.Priority = value; break;
    default: break; // the program writes the others itself
    }
  }
  return infos;
}

/// Where the page shows a file of the disk.
std::optional<std::string> StoredPathOf(const std::string &address, AddressPlace place) {
  if (IsLink(place)) return {};
  const bool isBeside = KindOfReference(address) == ReferenceKind::SitePath && !address.starts_with('/');
  return isBeside ? std::optional(HTTPDecode(address, true)) : PathOfReference(address);
}

std::string AddressIn(const TOldProject &project, std::string_view written) {
  const std::string &base = project.Base.empty() ? project.Url : project.Base; // of relative pictures and links
  return IsExternal(base) ? PhysicalUrl(written, base) : std::string(written);
}

/// What it shows and doesn't hold itself.
std::vector<std::string> PicturesBeside(const TOldProject &project, const std::string &from) {
  std::vector<std::string> files;
  ChangeAddressesOf(project.Html, [&](std::string_view written, AddressPlace place) -> std::optional<std::string> {
    const auto isHeld = [&](const auto &object) {
      return !object.Content.empty() && EqualNoCase(object.Name, written);
    };
    if (std::ranges::any_of(project.Objects, isHeld)) return {};
    const auto path = StoredPathOf(AddressIn(project, written), place);
    const std::string found = path ? FindTail(from, *path, CampaignPart::Included) : "";
    if (!found.empty() && std::ranges::find(files, found) == files.end()) files.push_back(found);
    return {};
  });
  return files;
}

std::string PreferencesOf(const std::string &folder) { return FindWhateverCase(folder + CampaignFile::Preferences); }

} // namespace

// The first generation

bool TCampaignImport::ImportTovarelleMLG(std::string file, bool newOnly) {
  std::string &lastFolder = w_.Program.Folder(DefaultFolder::Campaigns);
  if (file.empty()) file = w_.Ask.AskFile({.kinds = "mlg,all", .start = lastFolder}).value_or("");
  if (file.empty()) return false;
  lastFolder = FolderOf(file);
  TOldProject project;
  try {
    project = TOldProject::Read(file, w_.Program.HistoryKey);
  } catch (const ETovarelle &) {
    w_.Ask.Tell(LocFormat("qsOpenError", file), Picture::Error);
    return false;
  }
  const std::string folder = SelectCampaignFolder({.ImportFirstGeneration = true,
                                                   .MustName = newOnly,
                                                   .OpenCampaign = w_.Campaign.Folder,
                                                   .CanceledKey = "qsImportCanceled"},
                                                  w_.Folders, w_.Ask);
  if (folder.empty()) return false;
  const auto isAsSaved = [&] { // else the import would save what the person has just given up
    return w_.Campaigns.DirtyWork() && (!w_.Campaign.IsDirty() || w_.Campaigns.Open(folder));
  };
  if (folder == w_.Campaign.Folder ? !isAsSaved() : !w_.Campaigns.NewCampaign(folder)) return false;
  const std::optional<OldResults> results = AskAboutResults(w_.Campaign, w_.Ask);
  if (!results) return false;
  try {
    Apply(project, file, *results);
  } catch (const ETovarelle &error) {
    if (!dynamic_cast<const EAbort *>(&error)) // else the person has given up, or was told of the list
      w_.Ask.Ask({.text = LocFormat("qsImportError", error.what()),
                  .caption = Loc("qsImportErrorTitle"),
                  .picture = Picture::Error});
    w_.Campaign.SetDirty(false);
    w_.Campaigns.LoadCampaign(folder); // as it was
    return false;
  }
  if (!missing_.empty()) w_.Ask.Tell(LocFormat("qsImportMissingFiles", FolderOf(file), NamesOf(missing_)));
  return w_.Campaigns.SaveCampaign();
}

/// What the project attaches and to whom it writes, nobody sees in the message, nor a picture of one point: the person is
/// asked before anything comes in.
TCampaignImport::TNamed TCampaignImport::TakeNamed(const TOldProject &project, const std::string &from) {
  TNamed named{.TakesPictures = true};
  std::vector<std::string> names = PicturesBeside(project, from);
  const auto find = [&](const std::string &stored, CampaignPart part) {
    std::string found = FindTail(from, stored, part);
    (found.empty() ? missing_ : names).push_back(found.empty() ? stored : found);
    return found;
  };
  for (const std::string &stored : project.Files)
    if (std::string found = find(stored, CampaignPart::Attached); !found.empty())
      named.Attachments.push_back(std::move(found));
  if (!project.Dest.empty()) named.List = find(project.Dest, CampaignPart::Recipients);
  if (names.empty()) return named;
  const TActQuestion question{.text = LocFormat("qsImportNamedFiles", AllNamesOf(names)),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsImportTakeFiles"},
                              .leave = "qsImportWithoutFiles",
                              .enterLeaves = true};
  return AskAct(w_.Ask, question) ? named : TNamed();
}

/// Files come first: when one of them can't be copied, the campaign is as it was.
void TCampaignImport::Apply(const TOldProject &project, const std::string &file, OldResults results) {
  TCampaign &campaign = w_.Campaign;
  const std::string from = FolderOf(file), &folder = campaign.Folder;
  const std::string sender = campaign.Content.HeaderInfos.FromMail;
  missing_.clear();
  const TNamed named = TakeNamed(project, from);
  std::map<std::string, std::string> places; // in lower case, by their old names
  for (const TOldProject::TObject &object : project.Objects)
    if (!object.Content.empty()) {
      const std::string copy = CopyFile2Campaign(folder, object.Name, object.Content);
      if (!IsExternal(object.Name)) places[LowerText(object.Name)] = copy;
    }
  const auto bring = [&](const std::string &stored) {
    const std::string found = named.TakesPictures ? FindTail(from, stored, CampaignPart::Included) : "";
    if (found.empty() && named.TakesPictures) missing_.push_back(stored);
    return found.empty() ? found : CopyFile2Campaign(folder, CampaignPart::Included, found);
  };
  const std::string html =
      ChangeAddressesOf(project.Html, [&](std::string_view written, AddressPlace place) -> std::optional<std::string> {
        const std::string address = AddressIn(project, written);
        for (const std::string_view name : {written, std::string_view(address)})
          if (const auto known = places.find(LowerText(name)); known != places.end()) return FileUrl(known->second);
        const auto path = StoredPathOf(address, place);
        if (!path) return address == written ? std::nullopt : std::optional(address);
        std::string &copy = places[LowerText(*path)];
        for (const auto &[name, other] : places)
          if (copy.empty() && EqualNoCase(WithForwardSlashes(name), *path)) copy = other;
        if (copy.empty()) copy = bring(*path);
        if (copy.empty())
          copy = folder + CampaignFolder::Included + FileNameOf(*path); // the check before a send names it
        return FileUrl(copy);
      });
  std::vector<std::string> attachments;
  for (const std::string &file : named.Attachments) attachments.push_back(CopyAttachment(folder, file, attachments));
  std::optional<TImportedList> people;
  if (!named.List.empty()) people = RecipientsFileImport(named.List, w_.Ask);

  BeginAnotherMessage(campaign, results);
  TMessageContent &content = campaign.Content;
  content.SetProjectCharset(project.Charset.empty() ? w_.Program.Charset : project.Charset);
  content.SetSourceUrl(IsExternal(project.Url) ? project.Url : "");
  content.SetSource(html);
  content.SetText(project.Text);
  for (const TOldProject::TObject &object : project.Objects) content.SetEmbedded(object.Name, object.IsEmbedded);
  content.Change([&](TMessageRecords &message) {
    const std::string recipient = message.HeaderInfos.ToMail;
    message.HeaderInfos = HeaderOf(project);
    if (message.HeaderInfos.ToMail.empty()) message.HeaderInfos.ToMail = recipient;
    message.HeaderUse = {project.Use.Cc,       project.Use.Organization, project.Use.Mailer,
                         project.Use.Priority, project.Use.Confirmation, project.Use.To};
    message.Attachments = attachments;
  });
  // Not its mail server: the next new campaign would take it, with the password, for this person's own.
  campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    const auto take = [](int &setting, int value) {
      if (value >= 0) setting = value;
    };
    take(settings.MaxCount, project.MaxCount);
    take(settings.PauseType, project.PauseType);
    take(settings.PauseCount, project.PauseCount);
    if (project.SetupFlags >= 0)
      settings.SetupFlags = static_cast<uint8_t>((settings.SetupFlags & ~SetupFlag::EightBitBodies) |
                                                 (project.SetupFlags & SetupFlag::EightBitBodies));
    settings.GlobalVars = FromCommaText(project.GlobalVars);
    settings.IsSenderGiven = settings.IsMessageGiven = settings.Tracking.IsLinkGiven = true; // anybody may have made it
    if (!campaign.History.Nodes.empty()) return;
    // Shown as its history. None of it counts as a session from here: the first one notes whose copy this is.
    settings.SendCount = project.SentCount;
    settings.FilteredCount = project.Filtered;
  });
  FollowSender(w_, sender);
  if (campaign.History.Nodes.empty())
    campaign.History = TSendHistory::FromText(project.History).value_or(TSendHistory());
  if (people) {
    people->ComesWithMessage = true;
    if (w_.Recipients.ReplaceWith(std::move(*people)) < 0) throw EAbort();
  }
  campaign.Open(campaign.Copy(), true); // every page shows another message now
}

// The second generation

void TCampaignImport::ImportS2() {
  const std::string folder =
      w_.Dialogs.SelectFolder(Loc("qsImportTovarelle2Title"), Loc("qsImportTovarelle2Text"), GetQXCampaignsFolder());
  if (!folder.empty()) ImportFolder(AddEndSlash(folder));
}

void TCampaignImport::ImportFolder(const std::string &source) {
  constexpr int secondGeneration = 2;
  const auto tell = [this](const std::string &text, int picture) {
    w_.Ask.Ask({.text = text, .caption = Loc("qsDialogCaptionAttention"), .picture = picture});
  };
  std::string target;
  try {
    if (!FileExists(PreferencesOf(source)) ||
        TIni::FromFile(PreferencesOf(source)).ReadInteger("Others", "Version") != secondGeneration)
      return tell(LocFormat("qsImportTovarelle2IsNotTovarelle2", source), Picture::Stopped);
    target = SelectCampaignFolder(
        {.Numbered = true, .SourceName = LastFolder(source), .OpenCampaign = w_.Campaign.Folder}, w_.Folders, w_.Ask);
    if (target.empty()) return tell(Loc("qsImportTovarelle2Cancelled"), Picture::Information);
    // It is no campaign of this generation before it has lost what the services knew of the old one.
    const std::string id = w_.CampaignIds.GetCampaignID();
    const std::string hidden = MakeTempFileName(w_.Folders.Campaigns) + "/";
    const std::vector<std::string> leftOut = ForeignEntries(source);
    std::vector<std::string> reached;
    try {
      w_.Ask.RunWithProgress(Loc("qsOpeningCampaign"), false, [&](TProgress &) {
        CopyTree(source, hidden);
        NormaliseNames(hidden);
        ForgetForeignMessages(hidden);
        WriteFile(hidden + CampaignFile::Id, NewRecordId());
        const std::string settings = hidden + CampaignFile::Preferences;
        TIni ini = TIni::FromFile(settings);
        ini.WriteString("Others", "StartSendCmp", "");
        ini.WriteString("Others", "CampaignID", id);
        ini.WriteBool("Routing", "UseRouting", false);
        ini.WriteBool("GoogleAnalytics", "Use", false);
        for (const char *count : {"NbBounces", "NbAbuses"}) ini.WriteInteger("Routing", count, 0);
        ini.WriteInteger("Others", "Version", TCampaignPreferences::CurrentVersion);
        ini.SaveTo(settings);
        DelTree(hidden + CampaignFolder::Tracking);
        KeepOwnSettings(hidden);
        DoubtForeignSettings(hidden);
        NoteGivenPeople(hidden, target, w_.Folders.ApplicationData());
        reached = KeepReachedOfItsList(hidden, w_.Ask);
        MovePath(hidden, target);
        KnowCampaign(target, w_.Folders.ApplicationData());
      });
    } catch (...) {
      DelTree(hidden);
      throw;
    }
    TellLeftOut(w_.Ask, leftOut);
    TellLeftOutByArchive(w_.Ask, reached);
  } catch (const ETovarelle &error) {
    return tell(LocFormat("qsImportTovarelle2CopyError", error.what()), Picture::Error);
  }
  w_.Campaigns.LoadCampaign(target);
}
