// What the header of a message says. Blocks are views of the message or of the texts beside them.
#pragma once
#include "engine/blocks/BlockList.h"
#include "engine/scoring/message/MimeOleBound.h"
#include "engine/scoring/message/MimeOleId.h"
#include "engine/scoring/message/ThreadIndex.h"
#include "engine/scoring/mime/BlockReceived.h"
#include "engine/scoring/mime/Charset.h"
#include "engine/scoring/reading/MailBox.h"
#include <memory>
#include <string>
#include <vector>

struct THeaderFindings {
  // Fields, with encoded words decoded
  std::string FromText, ToText, CcText, BccText, SubjectText, ReplyToText, ReturnPathText, SenderText, MailerText;
  TBlock FromBlock, ToBlock, CcBlock, BccBlock;
  TBlock Subject; // without tags like "[SPAM]"
  TBlock ReplyToBlock, ReturnPathBlock, MailerBlock, SenderBlock;
  TCharset SubjectCharset, FromCharset;

  // Fields as written
  TBlock MessageIdBlock, DateBlock, PrecedenceBlock, ContentTypeBlock, MimeOleBlock, PriorityBlock, UserAgentBlock;
  TBlock SpamStateField, SpamScoreField, SpamAgentField, SpamCauseField, SpamSubjectField, SpamTypeField;
  TBlock Boundary, ThreadIndexBlock;
  TBlock MsgIdBlock, OrigMsgIdBlock; // without angle brackets

  // The way of the message, newest server first
  TBlockList ReceivedLines;
  std::vector<std::unique_ptr<TBlockReceived>> ReceivedList;
  TBlockReceived *NewestReceived = nullptr, *FirstHop = nullptr, *SecondHop = nullptr; // in ReceivedList
  TBlock ReceivedLine; // the oldest with "from ", with its field name
  TBlock FirstHopIpBlock;
  TIp FirstHopIp;
  TBlock DeliveredTo; // the address that the message was delivered to
  TBlockDate NewestRcvdDate, LastRcvdDate, FirstHopDate, SecondHopDate, HeaderDate;
  TBlockDate MsgDate;  // when it was written, as far as known
  TBlockDate RcvdDate; // when it arrived

  // People
  TMailBox FromBox, ReplyToBox, ReturnPathBox, SenderBox;
  TMailBox RecipientBox; // the first of Recipients
  TMbArray Recipients;   // of To and Cc
  std::string RecipientBase64;
  int32_t FromScheme = 0; // positive: the sender's address is made like many others

  // Identifiers that hold a clock
  TMimeOleId MsgIdInfo, InReplyToInfo;
  TMimeOleBound BoundInfo;
  TThreadIndex ThreadInfo;
  bool IdFromMta = false; // a server added the Message-ID

  int32_t MailingListWeight = 0;
  std::string CountryText;
  TBlockList Profiles; // names of the rules in "Profils" that fired

  // Signatures: short texts that show how a part of the message is built
  std::string HeaderAdn, TabAdn, RecipAdn;
  std::string MsgIdAdn, BoundAdn, ThreadAdn, SubjectAdn, FromAdn;
  std::string ByIdAdn, RcvdFromAdn, RcvdByAdn, RcvdWithAdn; // of FirstHop
};
