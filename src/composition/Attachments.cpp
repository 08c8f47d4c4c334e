/*
 * Lists, adds and removes the files that go with a message. The paths in the content are the only
 * state; changes to them go through content.Change, while sizes are read from the disk at each
 * listing.
 */
#include "composition/Attachments.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "shared/Strings.h"

std::vector<TAttachment> Attachments(const TMessageContent &content) {
  std::vector<TAttachment> attachments;
  for (const std::string &file : content.Attachments) {
    TAttachment attachment{file, FileNameOf(file), FolderOf(file), {}};
    // An empty place tells the caller that the file lies in the campaign's own folder.
    if (BeginsNoCase(attachment.Place, content.CampaignFolder + CampaignFolder::Attached)) attachment.Place.clear();
    if (FileExists(file)) attachment.Bytes = FileSize(file);
    attachments.push_back(std::move(attachment));
  }
  return attachments;
}

std::vector<std::string> Attach(TMessageContent &content, const std::vector<std::string> &files) {
  // Starts with the present files and grows with each copy, so CopyAttachment is shown the names
  // taken earlier in the same call too.
  std::vector<std::string> all = content.Attachments, errors;
  // The try stands inside the loop: one file that fails costs a line in the errors, and the rest
  // are still added.
  for (const std::string &file : files) try {
      all.push_back(CopyAttachment(content.CampaignFolder, file, all));
    } catch (const EFileError &error) {
      errors.emplace_back(error.what());
    }
  if (all.size() > content.Attachments.size())
    content.Change([&](TMessageRecords &message) { message.Attachments = std::move(all); });
  return errors;
}

void Detach(TMessageContent &content, size_t index) {
  content.Change([&](TMessageRecords &message) {
    // The index is checked against the list being changed; one beyond its end removes nothing.
    if (index < message.Attachments.size())
      message.Attachments.erase(message.Attachments.begin() + static_cast<std::ptrdiff_t>(index));
  });
}
