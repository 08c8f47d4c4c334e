// What the body of a message says. Blocks are views of the message or of the texts beside them.
#pragma once
#include "engine/blocks/BlockList.h"
#include "engine/scoring/message/MimeOleId.h"
#include "engine/scoring/mime/Charset.h"
#include "engine/scoring/reading/BlockPhone.h"
#include "engine/scoring/reading/LinkList.h"
#include <array>
#include <string>
#include <vector>

struct TBodyFindings {
  // Texts
  std::string HtmlText, PlainText;      // the decoded parts, without quoted answers
  TBlock HtmlTextBlock, PlainTextBlock; // what a reader sees of them
  TBlock BodyText;                      // that of the HTML part when there is one, else of the text part
  bool HasHtml = false;
  bool AnswersRemoved = false; // from the HTML part
  int32_t AnswerWeight = 0;    // positive: quoted answers were recognised
  TBlockList BodyLines;
  int32_t TextLineCount = 0;                // with something on them
  TBlock FirstLine, LastLine, PrevLastLine; // with something on them
  TBlockList Tokens;                        // "name" for leading lines like "Name: Smith"
  TCharset *BodyCharset = nullptr;          // the one that describes the body best
  int32_t HighChars = 0;                    // the share of accented and foreign letters, 0 to 100
  TBlockPhoneList Phones;

  // Links, pictures, attachments
  TLinkList *Links = nullptr; // of the HTML part, or of the text when that has none
  int32_t HttpLinkCount = 0;  // to the web, with or without protocol
  int32_t PlainHttpLinkCount = 0;
  std::array<int32_t, 9> LinkKindCounts{}; // by TUrlProtocol
  int32_t ImageCount = 0;
  std::vector<TMimeOleId> CidInfos;
  TBlockList Unsub, UnsubText; // where and with which words people leave the list
  int32_t AttachmentCount = 0;
  std::string Mp3Info;

  // Words, once ParseWords has run
  TBlockList SubjectWords, BodyWords, NameWords;
  TBlockList SenderList; // parts of the sender's name that are found again elsewhere
  int32_t GuiltyScore = 0;

  // Signatures
  std::string DatesAdn, CountsAdn, Tags, LinkTags, TextAdn, HtmlAdn;
  uint32_t TagBits = 0; // TMsgTag
  std::vector<std::string> UrlAdnList, UrlAdn2List, FileNameAdnList, AttachAdnList, CidAdnList, ImgLinkList;
  std::string PartsAdn, SizeAdn, ImgSizes, ImgWeights, CharCounts, CharCountsAdn, LinesAdn, LineWords, TagParamAdn;
};

/// What SetTags found; the letter is the one in Tags.
enum TMsgTag : uint32_t {
  tgHtml = 0x1,                 // H
  tgBadDate = 0x4,              // D
  tgFromScheme = 0x8,           // F
  tgNewsletter = 0x10,          // N
  tgNamedRecipient = 0x20,      // A
  tgMailingList = 0x40,         // M
  tgIdFromMta = 0x80,           // m
  tgIdNamesUser = 0x100,        // U
  tgBase64 = 0x200,             // B
  tgMultipart = 0x400,          // P
  tgBackground = 0x800,         // G
  tgAnswers = 0x1000,           // S
  tgNoText = 0x2000,            // T
  tgBareFileName = 0x4000,      // Q
  tgIdHoursOff = 0x8000,        // 6
  tgNamesSender = 0x10000,      // f
  tgIdZoneTwice = 0x20000,      // 8
  tgSameAgents = 0x40000,       // 9
  tgIdEndsWithSender = 0x80000, // t
  tgOwnLinks = 0x100000,        // p
  tgIdNamesHost = 0x200000,     // u
  tgIdHoldsDate = 0x400000,     // Z
};
