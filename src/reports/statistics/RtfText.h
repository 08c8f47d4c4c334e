// RTF as text: pages of documents are templates that any word processor can open, in which marks such as
// "{\*\LineStart}" bound the parts that are taken out, filled and put back.
#pragma once
#include "reports/statistics/ReportCharts.h"
#include <string>
#include <string_view>

/// A plain text for an RTF page.
std::string RtfText(std::string_view text);

/// Deletes from the first `start` to the end of the first `end` in the whole text; nothing when the end comes first.
void DeleteIn(std::string &text, std::string_view start, std::string_view end);
/// The same stretch, which is deleted from the text with `take`.
std::string GetIn(std::string &text, std::string_view start, std::string_view end, bool take);
void DeleteFirstPositioningTag(std::string &text, std::string_view mark);
/// The mark stays. Without it the text is put in front.
void AddTextBefore(std::string &text, std::string_view mark, std::string_view inserted);

/// The picture as a Windows metafile without the placeable header. Empty without a picture.
std::string Bitmap2RTF(const TReportBitmap &picture);
