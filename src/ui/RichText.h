// The small HTML that the texts of the language table use, in the form that Qt's labels understand.
#pragma once
#include <QString>
#include <string>
#include <string_view>

/// "|" and line ends break the line; "<link>...</link>" is a link whose anchor is its own text; "<color=x>" colours.
QString RichText(const std::string &text);
/// A text that came from outside (file name, server answer, subject), made safe to stand in such an HTML text.
std::string EscapeHtml(std::string_view text);
/// The same for a whole plain text, whose line breaks stay.
std::string EscapeHtmlLines(std::string_view text);
/// A plain text as a tip. Qt guesses what a tip is: one that is only escaped would show "&amp;".
QString PlainTip(const QString &text);
