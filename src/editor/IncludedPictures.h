// Brings pictures into the campaign, whose message may only show what lies there.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class TIncludedPictures {
public:
  explicit TIncludedPictures(std::string campaignFolder) : folder_(std::move(campaignFolder)) {}

  /// Hears of the addresses that Take and TakeBytes give.
  std::function<void(const std::string &address)> OnTaken;
  /// Makes a smaller file of one that came, in the same folder, before anything shows it.
  std::function<std::string(const std::string &folder, const std::string &file)> Lighten;

  /// Makes pixels of a drawing, as PNG: many mail programs show no SVG. Empty when it can't.
  std::function<std::string(std::string_view drawing)> Draw;

  /// Whether files come in that a page on the disk shows and that may be private; none when the person leaves. Nobody to ask:
  /// they stay out.
  std::function<std::optional<bool>(const std::vector<std::string> &files)> MayTake;

  /// A picture that came with a fragment from outside: "file:///..." or "data:...". Its new address, empty when it is no
  /// picture or can't be read. A picture of the same name stays beside it.
  std::string Take(const std::string &reference) const;
  /// The same for what pasted HTML names. A web page may have written it, which guesses at the photos of this person: only
  /// files come in that programs made for the clipboard just now. Pictures of messages travel in it themselves.
  std::string TakeNamed(const std::string &reference) const;
  /// A picture that is only in memory.
  std::string TakeBytes(std::string_view bytes, const std::string &name) const;

  /// A source that was edited as text: the pictures, style sheets and sounds that it shows come into the campaign, of the
  /// files that TakeNamed takes, and of messages. Others keep their address, which stops the message, and so does what `before` showed already:
  /// a stranger may have named them, where this person has changed but a letter.
  std::string TakeObjects(std::string_view html, std::string_view before = "") const;

  /// Pictures that stand within the page, as in one that was saved as a single file: large webmails show none of them.
  std::string TakeData(std::string_view html) const;

  /// A file that the person chose; empty when it isn't there. Another one of its name stays beside it: "logo-2.png". An address
  /// of the web stays as it is: its copy is fetched in the background.
  std::string CheckFileName(const std::string &source) const;

private:
  std::string TakeFile(const std::string &path) const;
  std::string Drawn(std::string_view bytes) const;
  std::string Taken(const std::string &copy) const;
  std::string folder_;
};

/// Both files are there and hold the same, the notes in photos apart.
bool SameCRC(const std::string &file1, const std::string &file2);
