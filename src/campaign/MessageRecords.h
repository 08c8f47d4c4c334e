// What people set about a message beside its HTML and text. Everybody reads these like plain members of the message;
// they change in one way, TMessageContent::Change, so that no change goes unnoticed.
#pragma once
#include "message/HeaderInfos.h"
#include "message/TrackedLinks.h"
#include <string>
#include <vector>

struct TMessageRecords {
  THeaderInfos HeaderInfos;
  THeaderUse HeaderUse;
  std::vector<std::string> Attachments; // files, with their path
  TTrackedLinks Links;
  bool TrackingActive = true, OpenTracking = true;
};

class TReadableRecords {
public:
  const THeaderInfos &HeaderInfos = records_.HeaderInfos;
  const THeaderUse &HeaderUse = records_.HeaderUse;
  const std::vector<std::string> &Attachments = records_.Attachments;
  const TTrackedLinks &Links = records_.Links;
  const bool &TrackingActive = records_.TrackingActive, &OpenTracking = records_.OpenTracking;

protected:
  TReadableRecords() = default;
  TReadableRecords(const TReadableRecords &other) : records_(other.records_) {} // the references stay this object's own
  TReadableRecords &operator=(const TReadableRecords &other) {
    records_ = other.records_;
    return *this;
  }
  ~TReadableRecords() = default;

  TMessageRecords records_;
};
