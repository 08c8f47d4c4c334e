// What the values of a column mean, whatever its caption says. The numbers stand in files.
#pragma once
#include <cstdint>
#include <initializer_list>

enum class ContentKind : uint16_t {
  None = 0,
  Greeting = 1,
  FirstName = 2,
  LastName = 3,
  Address = 4,
  ExtraAddress = 5,
  Zip = 6,
  City = 7,
  Country = 8,
  Phone = 9,
  Mobile = 10,
  Fax = 11,
  Email = 12,
  Url = 13,
  Company = 14,
  Job = 15,
  Domain = 16,
  BirthDate = 17,
  ExtraAddress2 = 20,

  // Columns that the program keeps itself.
  Sent = 4096,        // empty: not sent; "1" sent, "2" sent and bounced, "3" sent and reported as abuse
  TrackedLink = 4097, // the caption is the link's id, "-1" for the opening
  Md5 = 4098,         // of the address
  CampaignId = 4100,  // or another source
  BounceCause = 4101,
  BounceDate = 4102,
  FirstHitDate = 4103,
  LastHitDate = 4104,
  CrmContactId = 4105,
  CrmGroup = 4106,
  UserField1 = 4113,
  UserField2 = 4114,
  UserField3 = 4115,
  UserField4 = 4116,
  Comments = 4117, // "|" in a value is a line break
  AbuseDate = 4118,
  AbuseCampaignId = 4119,
  AbuseType = 4120,
};

/// Whatever people write there, perhaps with markup. All others hold a name, a place, a number ...
constexpr bool IsFreeText(ContentKind kind) {
  return kind == ContentKind::None || (kind >= ContentKind::UserField1 && kind <= ContentKind::Comments);
}

/// What readers did, by link: counted again from the results whenever they change.
inline constexpr std::initializer_list<ContentKind> ResultKinds = {ContentKind::TrackedLink, ContentKind::FirstHitDate,
                                                                   ContentKind::LastHitDate};
/// What a blocklist tells of an address.
inline constexpr std::initializer_list<ContentKind> BlocklistKinds = {
    ContentKind::CampaignId, ContentKind::BounceCause,     ContentKind::BounceDate,
    ContentKind::AbuseDate,  ContentKind::AbuseCampaignId, ContentKind::AbuseType};

enum class FieldType : uint8_t { Str, Int, Dec, Bool, Date };
