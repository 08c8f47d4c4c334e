// Does an attachment only pass for a document? Names and types tell, also in messages that are attached.
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/judging/LsMsg.h"

namespace {

constexpr int32_t VirusScore = 9999;

void SetVirus(TVirusState &state, std::string_view name, std::string_view description) {
  state.Infected = true;
  state.VirusName = name;
  state.Description = description;
}

/// A returned message that stands in the body without a part of its own begins before this line.
TBlock ReturnedMultipart(TBlock body) {
  TRegExpr mark = NewRegex("\\r?\\n?\\r?\\nThis is a multi-part message in MIME format\\.\\r?\\n");
  if (!mark.ExecInPlace(body)) return {};
  TBlock before(body.Ptr, mark.MatchPos(0) - 1), line;
  const char *start = body.Ptr;
  BlockRightTrim(before);
  // Walks upwards from the mark, line by line, until an empty line or one that starts with "--"
  // shows where the header of the returned message begins.
  while (IsNotEmptyBlock(before)) {
    exBlockLastLine(before, line);
    if (IsEmptyBlock(line) || BlockBeginByStr(line, "--")) {
      start = line.Ptr ? line.Ptr : before.Ptr + before.Len;
      break;
    }
  }
  // With no text left above the line found, or no such line at all, there is no returned message
  // to cut out.
  if (IsEmptyBlock(before)) return {};
  TBlock message(start, static_cast<int32_t>(body.Ptr + body.Len - start));
  BlockLeftTrim(message);
  // A leading boundary line is taken off, so that the message starts with its own header fields.
  if (BlockBeginByStr(message, "--")) BlockFirstLine(message, line);
  return message;
}

} // namespace

// Runs only with the loVirus option, and a dictionary can switch it off with "No-Virus". The
// message's own attachments are judged first, messages inside it only when those gave nothing.
void TlsMsg::CheckVirus() {
  if (!HasOption(loVirus) || Holds("No-Virus")) return;
  VirusState.Clear();
  if (!CheckAttachmentsVirus() && !CheckEmbeddedMessages()) return;
  // A virus replaces the whole spam verdict: earlier causes and scores go, and the cause reads,
  // for example, "$VIRUS unknown 4 (fwd)".
  SpamState.Clear();
  SpamState.Cause = "$VIRUS " + VirusState.VirusName + (VirusState.Forwarded ? " (fwd)" : "");
  SpamState.Score = VirusScore;
  SpamState.State = lsVirus;
}

bool TlsMsg::CheckRegexVirus() {
  const auto found = [&](std::string_view section) {
    if (CountRuleSection(section, VirusState.VirusName) == 0) return false;
    VirusState.Infected = true;
    VirusState.Description = "RegexVirus";
    return true;
  };
  // The rules of "=RegexVirus" count only for a message that looks mass mailed; those of the other
  // section need no such support.
  return found("=AlwaysRegexVirus") || (LooksMassMailed() && found("=RegexVirus"));
}

/// Worms write to the addresses that they find, and make up the names.
bool TlsMsg::LooksMassMailed() {
  // One of these marks, in the content type or in RecipAdn, must be there before the recipients
  // are looked at.
  if (!BlockBeginByStr(ContentTypeBlock, "multipart/mixed") &&
      !BlockBeginByStr(ContentTypeBlock, "multipart/related; type=\"multipart/alternative\"") &&
      !RecipAdn.starts_with("rZ") && !RecipAdn.starts_with("aZ") && RecipAdn.find('u') == std::string::npos)
    return false;
  if (Recipients.empty()) return true;
  const TBlock name = Recipients.front().Name;
  // Several recipients are suspicious only when they all carry the same name, and it is not empty.
  if (Recipients.size() >= 2) {
    if (IsEmptyBlock(name)) return false;
    for (const TMailBox &box : Recipients)
      if (!BlockCompare(box.Name, name)) return false;
  }
  if (IsEmptyBlock(name)) return true;
  const auto beforeDigit = [](TBlock text) {
    TBlock before;
    BlockBeforeBitSet(text, cbDigit, false, before);
    return before;
  };
  TBlock rest = Recipients.front().Address, user;
  // Leaves the part before the "@" in user. Digits at the end are then ignored on both sides:
  // "anna12@..." with the name "anna7" compares "anna" with "anna" and counts as made up.
  BlockBeforeChar(rest, user, '@');
  user = beforeDigit(user);
  return IsEmptyBlock(user) || BlockCompare(user, beforeDigit(name)) || BlockCompareStr(name, "contact") ||
         BlockCompare(name, Recipients.front().Address);
}

// Goes from the strongest evidence to the weakest: an exempting rule, rules that name a virus, a
// risky file that the HTML loads, and last the look of the file name. It clears VirusState itself
// because CheckForwardedVirus calls it directly.
bool TlsMsg::CheckAttachmentsVirus() {
  VirusState.Clear();
  if (Holds("=RegexNoVirus")) return false;
  if (CheckRegexVirus()) return true;
  for (const TBlockPart *part : Mime.Parts) {
    // Only a part that the HTML refers to by its content id goes on to the test of its extension.
    if (IsEmptyBlock(part->ContentId) || !HtmlUsesFile(part->ContentId)) continue;
    if (!ExtInSection(part->Extension, "LoVirusExt") && !ExtInSection(part->Extension, "HiVirusExt")) continue;
    SetVirus(VirusState, "unknown 1", "HTML use file");
    return true;
  }
  constexpr int32_t fewAttachments = 2;
  if (!BlockCompareStr(Mime.MimeType, "multipart/mixed") || AttachmentCount > fewAttachments) return false;
  TBlock name;
  int32_t level = 0;
  // The loop stops at the first attachment with a level above 0, so that name still belongs to
  // that attachment afterwards.
  for (int i = 0; i < Mime.GetAttachmentCount() && level <= 0; ++i)
    level = AttachmentRiskLevel(Mime.GetAttachment(i), name);
  // A forged ending needs two dots: "setup.exe" has one and ends here, "letter.txt.exe" has two
  // and goes on.
  if (level < 1 || BlockCharCount(name, '.') <= 1) return false;
  // Blanks push the real ending out of sight, as in "photo.jpg     .exe".
  if (ExecRegex(name, "(?i)\\.[a-z]{3,4}( +\\.|\\. +)(com|cmd|exe|bat|scr|pif)$")) {
    SetVirus(VirusState, "unknown 3", "forged file extension");
    return true;
  }
  if (ExecRegex(name, "(?i)\\.(txt|rtf|html?|doc|eml|jpe?g|bmp|gif)\\.(com|cmd|exe|bat|scr|pif)$")) {
    SetVirus(VirusState, "unknown 4", "double file extension");
    return true;
  }
  if (ExecRegex(name, "(?i)\\.crt\\.(exe|zip|rar|arj)$")) VirusState.Description = "Certificat SSL";
  return false;
}

/// -1 to 2. `fileName` is the name to judge: that of the part, or of a file in the archive.
int32_t TlsMsg::AttachmentRiskLevel(TBlockPart *part, TBlock &fileName) {
  // Emptied first, so that a part that is not judged does not leave the name of the one before it
  // in the caller's variable.
  fileName = TBlock();
  if (!part || BlockMatchWord(part->Disposition, "attachment,inline", cbComma) < 0 || IsEmptyBlock(part->FileNameBlock))
    return 0;
  fileName = part->FileNameBlock;
  // An archive is judged by the files in it and not by its own extension or type.
  if (part->Kind == akArchive && !part->ArchiveSummary.empty()) return ArchiveRiskLevel(*part, fileName);
  int32_t level = ExtInSection(part->Extension, "HiVirusExt") ? 2 : ExtInSection(part->Extension, "LoVirusExt") ? 1 : 0;
  if (IsEmptyBlock(part->MimeType)) return level;
  TBlock subtype = part->MimeType, type;
  BlockBeforeChar(subtype, type, '/');
  // A type that says something definite takes one level off. An extension from "HiVirusExt" sent
  // as "image/gif" gets 2 - 1 = 1, while "application/octet-stream" keeps the 2. An unlisted
  // extension with such a type ends at -1.
  if (!BlockCompareStr(type, "application") ||
      BlockMatchWord(subtype, "octet-stream,x-zip-compressed,download,mixed,x-msdownload", cbComma) < 0)
    --level;
  return level;
}

int32_t TlsMsg::ArchiveRiskLevel(TBlockPart &part, TBlock &fileName) {
  constexpr int32_t fewMembers = 3;
  TBlock summary;
  // After the colon the summary lists the members, separated by commas. The first character of a
  // member is a flag and the rest its file name, as in "0letter.exe".
  BlockAfterChar(part.ArchiveSummary, ':', false, summary);
  TBlockList members;
  BlockToBlockList(summary, members, ',', false);
  if (members.Count() > fewMembers) return 0;
  int32_t level = 0, programs = 0, pages = 0, folders = 0;
  for (TBlock member : members) {
    const bool plain = *member.Ptr == '0'; // not encrypted
    TBlock name = member, rest = member, extension;
    OffsetBlock(name, 1);
    // The split works on a copy, so that name stays whole for fileName.
    rest = name;
    BlockSplitFileNameExt(rest, extension);
    if (ExtInSection(extension, "HiVirusExt")) {
      level = 2;
      fileName = name;
    } else if (BlockMatchWord(extension, "exe,zip,vbs", cbComma) >= 0) {
      // An encrypted program or archive gets 1 instead of 2.
      level = plain ? 2 : 1;
      fileName = name;
    }
    programs += BlockCompareStr(extension, "exe");
    pages += BlockCompareStr(extension, "htm") || BlockCompareStr(extension, "html");
    folders += BlockEndByStr(member, "\\") || BlockEndByStr(member, "/");
  }
  // An archive without members gets 2, and so does the set of one exe, one page and one folder,
  // such as "0a.exe,0b.htm,0pics/", whatever the loop found.
  return members.Count() == 0 || (programs == 1 && pages == 1 && folders == 1) ? 2 : level;
}

bool TlsMsg::ExtInSection(TBlock extension, std::string_view section) const {
  const TLsSection *known = Dico ? Dico->SectionByName(section) : nullptr;
  // Without a dictionary, or when the section is missing or does not hold plain values, no
  // extension counts as known.
  if (!known || known->Kind != TSectionKind::Values) return false;
  for (const TLsLine &line : Dico->Lines(known))
    if (BlockCompare(Dico->LineStringBlock(&line), extension)) return true;
  return false;
}

bool TlsMsg::HtmlUsesFile(TBlock contentId) const {
  if (IsEmptyBlock(contentId) || !Links) return false;
  for (int32_t i = 0; i < Links->Count(); ++i) {
    const TBlockUrl &url = Links->GetLink(i)->Url;
    TBlock identifier = url.Url;
    if (url.Protocol != upCid) continue;
    // Cuts the protocol off, so that "cid:part1" is compared as "part1".
    ParseBlockUrlProtocol(identifier);
    if (BlockCompare(identifier, contentId)) return true;
  }
  return false;
}

// Loads the message into a TlsMsg of its own with the same dictionary and setups. That one may
// call CheckEmbeddedMessages and come back here, one level deeper each time, until MostNested ends
// the recursion.
bool TlsMsg::CheckForwardedVirus(TBlock message) {
  if (depth_ >= MostNested) return false;
  TlsMsg inner(Dico);
  inner.depth_ = depth_ + 1;
  inner.FilterSetupPtr = FilterSetupPtr;
  inner.UserSetupPtr = UserSetupPtr;
  inner.LoadFromBlock(message, true);
  if (!inner.CheckAttachmentsVirus() && !inner.CheckEmbeddedMessages()) return false;
  // The finding of the inner message moves outwards with its name and description, and Forwarded
  // stays set through every level above.
  VirusState = inner.VirusState;
  VirusState.Infected = VirusState.Forwarded = true;
  return true;
}

bool TlsMsg::CheckEmbeddedMessages() {
  bool embedded = false;
  for (TBlockPart *part : Mime.Parts) {
    // The message itself can stand in its own list of parts. Taking it for an embedded one would
    // check it again inside itself.
    if (part == &Mime ||
        !(BlockCompareStr(part->MimeType, "message/rfc822") || BlockCompareStr(part->Extension, "eml")))
      continue;
    embedded = true;
    if (CheckForwardedVirus(part->DecodeContent())) return true;
  }
  // Once there was a real message part, the body is not searched for a message pasted into it.
  if (embedded) return false;
  TBlock message;
  if (Mime.GetPartCount() == 1) AfterCopyMark(Mime.Body, message);
  if (IsEmptyBlock(message)) message = ReturnedMultipart(Mime.Body);
  return IsNotEmptyBlock(message) && CheckForwardedVirus(message);
}

/// For the white pass: attachments that people send.
bool TlsMsg::CheckAttachments() {
  if (!Dico) return false;
  for (const TLsLine &line : Dico->Lines("AttachContent")) {
    // A line reads "type=text": type gets the part before the sign, and text keeps what must occur
    // in the decoded content.
    TBlock text = Dico->LineStringBlock(&line), type;
    BlockBeforeChar(text, type, '=');
    for (TBlockPart *part : Mime.Parts)
      if (BlockCompare(part->MimeType, type) && BlockContain(part->DecodeContent(), text)) {
        AddLine(&line, "Suspect Attach");
        // One suspect attachment ends the check, so that nothing below can speak for the message.
        return false;
      }
  }
  // The counts belong to the dictionary and not to this message, so they are reset before the
  // parts are counted and scored.
  Dico->ClearMatchCount("AttachExt");
  int32_t headers = 0;
  for (TBlockPart *part : Mime.Parts) {
    // The parts that are shown as the message text are not attachments.
    if (part == Mime.TextPart || part == Mime.HtmlPart) continue;
    Dico->CompareStringAll("AttachExt", part->Extension, false);
    headers += MatchHeaderSection("AttachHeader", part);
  }
  AttachmentMatched = ScoreSectionLines("AttachExt", 0, "%s attached") != 0;
  // The header score stands first because it must be added even when an extension has matched
  // already.
  return AddScoreIf(headers != 0, headers, "Attach Header") || AttachmentMatched;
}
