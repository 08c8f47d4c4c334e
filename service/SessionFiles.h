// What the platform keeps of a session until it has ended, in "Sessions/<id>/" of the data folder:
//
//   PowerMTA.eml    the message, see MergeMessage.h
//   Recipients.txt  taken out of it
//   Delivered       who has got it, see DeliveryRecord.h
//   LeftOut.txt     keys of people whom the company has taken out since, one a line
//
// They hold people's addresses, so they go as soon as nobody needs them.
#pragma once
#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// Ids come from outside and name a folder, which may be deleted.
bool IsSessionId(std::string_view id);

class TSessionFiles {
public:
  /// Throws EBadUpload for what is no id.
  TSessionFiles(const std::string &data, const std::string &id);
  std::string Message() const { return folder_ + "PowerMTA.eml"; }
  std::string Recipients() const { return folder_ + "Recipients.txt"; }
  std::string Record() const { return folder_ + "Delivered"; }
  std::string LeftOut() const { return folder_ + "LeftOut.txt"; }

  /// Checks what was uploaded and takes it over, in the place of what is there. Gives the number of recipients. Throws
  /// EArchiveError, EBadUpload or EFileError.
  int64_t Take(const std::string &archive) const;
  void Delete() const;
  /// Nothing without a message. Throws EFileError.
  void LeaveOut(const std::vector<std::string> &addresses) const;

  /// For uploads that are still arriving, in the folder of all sessions.
  static std::string NewUpload(const std::string &data);
  /// What a former run has left behind, also when it was killed just as a session ended.
  static void DeleteAllBut(const std::string &data, const std::set<std::string> &open);

private:
  const std::string folder_;
};
