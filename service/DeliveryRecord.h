// Who of a session has got the message: one byte for each recipient, in the order of their file. It is written before the
// last line of a message leaves, and what the program wrote survives its death at any moment: nobody gets a message twice.
//
// A machine that goes down may lose the latest bytes. So a group of recipients is announced before the first of them is
// written to, and is on the disk by then. After another start of the machine all who were announced are in doubt, unless
// their byte says more. Nobody in doubt is written to again.
//
// The file: the machine's start (40 bytes), first and last number of the group (8 each), then the bytes.
#pragma once
#include <cstdint>
#include <string>

enum class Delivery : uint8_t {
  Waiting = 0,
  Sent = 1,
  Refused = 2, // the address will never work
  LeftOut = 3, // the person has unsubscribed or was blocked meanwhile
  InDoubt = 4, // sent, but the answer is missing
  Tried = 5,   // in vain, and will be again
};

/// Still to be written to.
inline bool IsLeft(Delivery state) { return state == Delivery::Waiting || state == Delivery::Tried; }

class TDeliveryRecord {
public:
  static constexpr int64_t GroupSize = 250;

  /// Makes the file. Throws EFileError.
  TDeliveryRecord(const std::string &path, int64_t recipients);
  /// After an end in order nobody is in doubt, whatever becomes of the machine.
  ~TDeliveryRecord();
  TDeliveryRecord(const TDeliveryRecord &) = delete;
  TDeliveryRecord &operator=(const TDeliveryRecord &) = delete;

  Delivery Get(int64_t number) const { return static_cast<Delivery>(bytes_[HeadSize + number]); }
  /// One store to memory that the system keeps: nothing can come between it and what follows but the death of the program.
  void Set(int64_t number, Delivery state) { bytes_[HeadSize + number] = static_cast<uint8_t>(state); }
  /// Whoever isn't in the group that is announced waits for the disk. Throws EFileError.
  void Announce(int64_t number);
  int64_t Count(Delivery state) const;

private:
  struct THead {
    char start[40];
    int64_t first, last;
  };
  static constexpr int64_t HeadSize = sizeof(THead);
  void Flush();
  const std::string path_;
  const int64_t recipients_;
  volatile uint8_t *bytes_ = nullptr;
  THead *head_ = nullptr;
};
