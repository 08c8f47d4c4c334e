// Captions for questions that are asked in many places, so that their buttons say what they do.
#pragma once

namespace ButtonTexts {
constexpr const char *Delete = "YesBut=qsdestroy\r\nNoBut=qsCancel";
constexpr const char *Save = "YesBut=qsSave\r\nNoBut=qsDontSave";
constexpr const char *Replace = "YesBut=qsReplace\r\nNoBut=qsCancel";
constexpr const char *Download = "YesBut=qsDownloadNow\r\nNoBut=qsNotNow";
} // namespace ButtonTexts
