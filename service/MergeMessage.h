// A campaign's message as the program uploads it: complete but for its merge tags, with the recipients at its end. Filled
// in for one of them, it is the message that the program would have sent itself.
//
//   [Nom]                     the value of a column of the recipients
//   [ref_a_b] ... [/ref_a_b]  a content that only those get whose "Ref_Parts" names it
//   [[                        the character
//
// The file may be larger than the memory. What is the same for everybody is encoded once, so a message belongs to one
// thread at a time.
#pragma once
#include "base/Errors.h"
#include "message/BuiltMessage.h"
#include "message/HeaderFolding.h"
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// It was cut, or its tags and recipients don't fit each other.
class EBadUpload : public ETovarelle {
public:
  using ETovarelle::ETovarelle;
};

/// Where recipients reached the service when the message was made, and where they do now.
struct TServiceMove {
  std::string From, To;
};

class TMergeMessage {
public:
  /// Throws EFileError and EBadUpload. The file must stay as it is. Links to the service follow a move.
  explicit TMergeMessage(const std::string &file, TServiceMove move = {});
  ~TMergeMessage();

  /// Writes the recipients into a file of their own: the names of their columns, then a line for each.
  void ExtractRecipients(const std::string &file) const;
  /// The line with those names. Throws EBadUpload when the message has a tag without a column.
  void SetColumns(std::string_view names);
  /// `line` is one of the recipients'.
  void Fill(std::string_view line, TBuiltMessage &message);
  /// The address that the message is from; empty when each recipient has another one.
  const std::string &Sender() const { return sender_; }

private:
  struct TPart;
  struct TSegment;
  void ReadContent(std::string_view content);
  void ReadEntity(std::string_view entity);
  void ReadMultipart(std::string_view entity, const std::string &delimiter);
  void ReadHeader(std::string_view header);
  void ReadHeaderLine(std::string_view line);
  void Keep(std::string_view text);
  std::string Moved(const std::string &text) const;
  TSegment &Add();
  std::string_view ValueOf(const TPart &part) const;
  template <class TTake> void Walk(const std::vector<TPart> &parts, TTake take) const;
  std::string TextOf(const TSegment &segment) const;

  const TBuiltMessage file_; // holds the bytes
  const TServiceMove move_;
  std::string_view recipients_;
  int depth_ = 0; // of parts within parts
  std::string charset_ = "UTF-8", sender_, hostName_;
  int codePage_;
  std::vector<std::unique_ptr<TSegment>> segments_;
  const TSegment *proof_ = nullptr; // the program's own id for each person
  std::string OwnId() const;
  int refParts_ = -1; // its column

  // Of the recipient who is filled in
  std::vector<std::string_view> fields_;
  std::set<std::string, std::less<>> contents_;
};
