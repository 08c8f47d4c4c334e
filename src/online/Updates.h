// Newer versions of the program: whether there is one, and fetching it. The online service tells the latest in lines of
// key=value:
//
//   version=3.1.0.0
//   url=http://news.example.com/qv/updates/tovarelle_3.1.0_amd64.deb
//   sha256=<digest of that file in hexadecimal digits>
//
// With a version alone people learn of it, and that there is no file yet. A file with another digest is deleted.
// Installing is the matter of the system's packages.
#pragma once
#include "online/TrackingActions.h"
#include "shared/Version.h"
#include <string>

struct TUpdate {
  std::string Version, Url, Sha256;
};

enum class UpdateState { Current, Newer, Unreachable };
/// What an answer says to somebody who has this version. `update` is filled when there is a newer one.
UpdateState ReadUpdateAnswer(const TTrackingAnswer &answer, const TVersion &installed, TUpdate &update);

struct TDownloadedUpdate {
  std::string File;  // empty when there is none
  std::string Error; // for people; empty when it was stopped
};
/// Fetches it into a folder that only this person can read.
[[nodiscard]] TJobHandle DownloadUpdate(TSession &session, const TUpdate &update,
                                        TJobCallbacks<TDownloadedUpdate> callbacks);
