// The mail programs that show a message, and how far their pictures have come. "Captures/Captures.ini" of the campaign:
//
//   [Details]      Job and Cmp (the two numbers of the preview), version=2, LastSubmit (yyyymmddhhnnss, local time), Done
//                  (all small pictures are there), EndJobStatus
//   [Capture_000]  name, Id, State, PictureState; version 1 has no PictureState, and State counts for both
//
// The pictures lie beside it: "Cap_03.png" and "Thumb_03.png", by the capture's id.
#pragma once
#include "online/WebServices.h"
#include "shared/Dates.h"
#include <cstdint>
#include <string>
#include <vector>

enum class CaptureState : uint8_t {
  Waiting = 0,
  Ready = 1 /* at the service */,
  Finished = 2 /* here, if there is any */
};
enum class PictureState : uint8_t { None = 0, Requested = 1, Finished = 2 };

struct TCapture {
  std::string Name;
  int Id = -1; // not assigned yet
  CaptureState State = CaptureState::Waiting;
  ::PictureState PictureState = ::PictureState::None;
};

class TCaptureList {
public:
  std::vector<TCapture> Items;

  /// Empties it. `folder` is the campaign's "Captures/".
  void SetFolder(const std::string &folder);
  const std::string &Folder() const { return folder_; }
  std::string ThumbFile(int id) const;
  std::string PictureFile(int id) const;

  /// Gives the last position with that id; -1 without any.
  int ChangeCaptureState(int id, CaptureState state);
  int ChangePictureState(int id, PictureState state);
  bool AllThumbsAreDone() const;
  bool AllPicturesAreDone() const;
  void ForceAllThumbsAreDone();
  /// The first one that is ready at the service; -1 without any.
  int IsThereAThumbToDownload() const;
  bool IsSomeUnassignedID() const;
  int PictureIndex(int id) const;

  /// What was kept of the preview. The list stays empty without a file.
  struct TDetails {
    TPreviewId Id;
    bool IsDone = false;
  };
  TDetails LoadFromFile();
  // Each writes the file at once, and throws EFileError.
  void SaveCaptureIDOnly(const TPreviewId &id, TDateTime lastSubmit) const;
  void SaveCaptureState(const TPreviewId &id) const;
  void SaveEndJobStatus(int status) const;
  /// None when nothing was ever submitted.
  TDateTime GetLastSubmit() const;
  /// Forgets the preview, with its pictures.
  void ClearCaptureDetails();

private:
  std::string File() const { return folder_ + "Captures.ini"; }
  std::string folder_;
};
