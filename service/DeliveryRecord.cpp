/*
 * Maps a session's file of states into memory, so that setting a state is a plain store and only
 * Flush waits for the disk. The constructor settles what another start of the machine has left
 * open, Announce moves the group along with the sending, and the destructor clears it. Each of
 * them flushes the bytes before it changes the head that covers them: a group forgotten too early
 * would leave a lost byte looking like somebody still to be written to.
 */
#include "service/DeliveryRecord.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

TDeliveryRecord::TDeliveryRecord(const std::string &path, int64_t recipients) : path_(path), recipients_(recipients) {
  const int handle = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (handle < 0) throw EFileError(path, errno);
  // All of its room is taken now: a full disk must not show when somebody is being written to.
  const int error = posix_fallocate(handle, 0, HeadSize + recipients);
  void *mapped =
      error ? MAP_FAILED
            : mmap(nullptr, static_cast<size_t>(HeadSize + recipients), PROT_READ | PROT_WRITE, MAP_SHARED, handle, 0);
  // posix_fallocate returns its error instead of setting errno. The value is kept here because
  // close may overwrite errno.
  const int failure = error ? error : errno;
  close(handle);
  if (mapped == MAP_FAILED) throw EFileError(path, failure);
  bytes_ = static_cast<uint8_t *>(mapped);
  head_ = static_cast<THead *>(mapped);

  const std::string start = Trim(ReadFileIfExists("/proc/sys/kernel/random/boot_id").value_or(""));
  // All 40 bytes are compared and stored, so the rest behind the text must be zeros.
  char now[sizeof head_->start] = {};
  start.copy(now, sizeof now - 1);
  SyncFolder(FolderOf(path));
  const bool isOther = head_->start[0] != '\0' && std::memcmp(head_->start, now, sizeof now) != 0;
  for (int64_t i = head_->first; isOther && i < std::min(head_->last, recipients); ++i)
    if (IsLeft(Get(i))) Set(i, Delivery::InDoubt);
  if (isOther) Flush(); // before the group is forgotten
  std::memcpy(head_->start, now, sizeof now);
  head_->first = head_->last = 0;
  Flush();
}

TDeliveryRecord::~TDeliveryRecord() {
  try {
    Flush();
    head_->first = head_->last = 0;
    Flush();
  } catch (const EFileError &) {
    // Then the announced ones stay in doubt.
  }
  munmap(head_, static_cast<size_t>(HeadSize + recipients_));
}

void TDeliveryRecord::Flush() {
  if (msync(head_, static_cast<size_t>(HeadSize + recipients_), MS_SYNC) != 0) throw EFileError(path_, errno);
}

void TDeliveryRecord::Announce(int64_t number) {
  if (number >= head_->first && number < head_->last) return;
  // Those of the former group are safe before it is forgotten.
  Flush();
  head_->first = number;
  // `last` lies behind the group: with 400 recipients, Announce(300) covers 300 to 399.
  head_->last = std::min(number + GroupSize, recipients_);
  Flush();
}

int64_t TDeliveryRecord::Count(Delivery state) const {
  return std::count(bytes_ + HeadSize, bytes_ + HeadSize + recipients_, static_cast<uint8_t>(state));
}
