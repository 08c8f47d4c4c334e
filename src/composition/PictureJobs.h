// What a person does to the file of a picture in the message: make it lighter, resize, mirror or crop it, or go back to
// how it came. Each time the file is made anew from the untouched copy, so that losses don't add up, and gets another
// name: the saved campaign and the steps that can be taken back still show the former one, which goes with a later save.
//
// All of this takes long for a photo, and runs on any thread.
#pragma once
#include "composition/pictures/Picture.h"
#include <QRect>
#include <string>

enum class TPictureJob { LowerWeight = 1, Resize, Mirror, Crop, Reset };

struct TPictureOrder {
  TPictureJob Job;
  TPictureKind Kind = TPictureKind::ItNone;              // LowerWeight; the others keep the kind
  bool ReduceColors = false;                             // LowerWeight
  QSize Size = {};                                       // Resize
  bool MirrorLeftRight = false, MirrorTopBottom = false; // Mirror
  QRect Crop = {};                                       // in pixels of the present file
};

/// How the present file of a picture was made.
struct TPictureTransforms {
  bool ReduceColors = false, MirrorLeftRight = false, MirrorTopBottom = false;
};
TPictureTransforms QualityGraphicTransformsDetails(const std::string &campaignFolder, const std::string &file);

/// Brings the file among the pictures that travel with the campaign, unless it is one, and keeps an untouched copy. Gives
/// its path there. Throws EFileError.
std::string QualityGraphicJobFileNames(const std::string &campaignFolder, const std::string &file);

/// Of the file behind a picture that the message shows in that size: with twice the pixels for sharp screens, but none wider
/// than a message, and not more than the untouched copy has.
QSize SharpSize(QSize shown, QSize untouched);
/// Throws EPictureError and EFileError.
QSize UntouchedSize(const std::string &campaignFolder, const std::string &file);

/// `file` comes from QualityGraphicJobFileNames. Gives the path of the new one; throws EPictureError and EFileError.
std::string QualityGraphicJob(const std::string &campaignFolder, const std::string &file, const TPictureOrder &order);

/// The message shows a file again that went with a save, after a step was taken back: it is made anew from the untouched
/// copy. False when there is none.
bool RestorePicture(const std::string &campaignFolder, const std::string &file);

/// A photo that came into a text gets the size that a mail can hold. The file itself when it has it, or can't be read.
std::string LightenPicture(const std::string &folder, const std::string &file);
