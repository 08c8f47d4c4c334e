// What a message says, in a few hundred characters: enough to tell a corrected one from next month's.
#pragma once
#include <string>
#include <string_view>
#include <vector>

/// Of the different words, in hexadecimal digits. Case, punctuation and where links lead don't matter.
std::string SketchOfWords(std::string_view text);
/// Somebody has corrected a few words, a date or a price, say. Two issues of a newsletter share less, even short ones with a long
/// foot.
bool SayNearlySame(std::string_view sketch, std::string_view other);
/// The second has so many new words that nobody has only corrected the first, however short that is.
bool SaysSomethingElse(std::string_view sketch, std::string_view later);
/// Of the words of the first that `former` lacks, the other one has most, or they are too few to tell: not only the frame of their
/// template is the same.
bool ShareNewWords(std::string_view sketch, std::string_view other, std::string_view former);
/// The words that the former message lacks: the frame of the template says nothing about the next one. All of them when somebody has
/// only corrected it.
std::string NewWords(std::string_view sketch, std::string_view former);
/// The same of each sentence, with a blank between them; the numbers of all on a line below.
std::string SketchOfSentences(std::string_view text);
/// By those: without the sentences that both have, such as the frame of their template, nearly all words are the same. Two colleagues
/// have written one invitation, say, and not two offers.
bool HaveSameSentences(std::string_view sentences, std::string_view others);
/// Of those with digits alone: dates, times, prices.
std::string SketchOfNumbers(std::string_view text);
/// Days later nobody corrects a date or many words: it is the next message of its kind. `numbers`: those of the later one.
bool IsNextIssue(std::string_view sketch, std::string_view later, std::string_view numbers);
/// For who sees no other sketch: numbers in decimal digits. Two messages that say nearly the same have one of them in common, but
/// for a few in a hundred; only within a `family`.
std::vector<std::string> TracesOfWords(std::string_view sketch, std::string_view family);
