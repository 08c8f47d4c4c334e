// The vocabulary of HTML as mail uses it. The place of a tag in the list is part of what rules compare, as are
// its two letters in the signature of a message's structure.
#pragma once
#include "engine/blocks/Block.h"

// clang-format off
enum THtmlTag : uint8_t {
  tagFONT, tagBR, tagP, tagTD, tagDIV, tagSPAN, tagB, tagA, tagTR, tagIMG, tagI, tagTABLE, tagXml, tagSTRONG,
  tagBODY, tagHTML, tagHEAD, tagMETA, tagLI, tagTBODY, tagCENTER, tagTITLE, tagBLOCKQUOTE, tagSMALL, tagINPUT, tagU,
  tagSTYLE, tagOPTION, tagHR, tagH4, tagUL, tagEM, tagLINK, tagSUP, tagMARQUEE, tagAREA, tagTT, tagBIG, tagFORM,
  tagPARAM, tagPRE, tagDD, tagH2, tagDT, tagH1, tagSCRIPT, tagH3, tagTH, tagMAP, tagSELECT, tagBASE, tagCOL, tagOL,
  tagEMBED, tagOBJECT, tagBGSOUND, tagX, tagDL, tagS, tagH5, tagLABEL, tagSTRIKE, tagNOBR, tagIFRAME, tagNOEMBED,
  tagTEXTAREA, tagNOSCRIPT, tagH6, tagCOMMENT, tagBASEFONT, tagADDRESS, tagCAPTION, tagCODE, tagBLINK, tagLAYER,
  tagMENU, tagDIR, tagXML, tagPLAINTEXT, tagFRAMESET, tagSERVER, tagILAYER, tagISINDEX, tagNOFRAME, tagNOLAYER,
  tagAPPLET, tagFRAME, tagCOLOR, tagCITE, tagXMP, tagKBD, tagSUB, tagVAR, tagWBR, tagCF, tagTHEAD, tagTFOOT, tagID,
  tagEMAIL, tagABBR, tagACRONYM, tagBDO, tagBUTTON, tagCOLGROUP, tagDEL, tagDFN, tagFIELDSET, tagINS, tagLEGEND,
  tagOPTGROUP, tagQ, tagSAMP, tagSpacer, tagListing, tagKeygen, tagMulticol, tagTEXT, tagNone,
};
// clang-format on

/// What a tag does to the text around it.
enum THtmlTagProperty : uint8_t {
  tfContainer = 1, // has an end tag
  tfSpace = 2,     // separates words
  tfBlock = 4,     // begins a paragraph
  tfLine = 8,      // begins a line
};

struct THtmlTagRow {
  std::string_view Name, Code;
  uint8_t Properties;
};
extern const THtmlTagRow HtmlTags[tagNone + 1];

/// tagNone for an unknown name. "o:p" and its like are tagXml, "x-sigsep" tagX, names that begin with "cf" tagCF.
THtmlTag FindHtmlTag(TBlock name);
