// What lies beside the text and the list of an open campaign: pictures, attachments, who has said no elsewhere. No document
// holds these, and somebody may delete the folder, or a synchronizing tool take away a picture that only this program's text
// names. So each program keeps copies in the person's own data while the campaign is open, and brings back what is missing.
#pragma once
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <vector>

class TWorkFolder;

class TKeptFiles {
public:
  explicit TKeptFiles(std::string ownData);
  ~TKeptFiles();
  TKeptFiles(const TKeptFiles &) = delete;
  TKeptFiles &operator=(const TKeptFiles &) = delete;

  /// Copies what has come since the last time: for a worker, one at a time. What can't be read or has no room is left out.
  void Take(const std::string &campaignFolder, const std::stop_token &stop);
  /// Those that the folder lacks, by their names in it. What can't be brought back stays missing.
  void PutBack(const std::string &campaignFolder, const std::vector<std::string> &names) const;
  /// All of them: the folder is one that was made anew.
  void PutBack(const std::string &campaignFolder) const;

private:
  std::string Folder() const; // empty until there is something
  const std::string ownData_;
  mutable std::mutex mutex_;
  std::unique_ptr<TWorkFolder> folder_;
};

/// Copies these files of a campaign: those that are missing there, or all that are others. Throws EFileError.
enum class CopiedFiles { Missing, Changed };
void CopyFilesBesideText(const std::string &sourceFolder, const std::string &targetFolder,
                         CopiedFiles which = CopiedFiles::Missing, const std::stop_token &stop = {});
