/*
 * Turns one set of header settings into a list of names and values and compares it as text, so
 * that the order counts too. The values still hold fields such as {Email}, as nothing is filled in
 * here; mode and switches decide which lines appear.
 */
#include "message/HeaderInfos.h"
#include <gtest/gtest.h>

namespace {

/// One header a line.
std::string Headers(const THeaderInfos &infos, const THeaderUse &use, SendMode mode, bool useRouting = false,
                    bool checkTo = false) {
  std::string text;
  for (const auto &[name, value] : HeadersToList(infos, use, mode, useRouting, checkTo))
    text += name + "=" + value + "\n";
  return text;
}

const THeaderInfos Infos = {.FromName = " Shop ",
                            .FromMail = "shop@x.fr",
                            .ToName = "{Nom}",
                            .ToMail = "all@x.fr",
                            .ReplyToMail = "re@x.fr",
                            .Subject = " Bonjour ",
                            .CcName = "C",
                            .CcMail = "c@x.fr",
                            .Organization = "X",
                            .Priority = "1",
                            .ConfirmName = "R",
                            .ConfirmMail = "r@x.fr",
                            .Mailer = "Mine"};

} // namespace

TEST(HeaderInfos, LinesStandInTheirOrder) {
  // Direct mode with all switches on gives the full list: blanks around Shop and Bonjour are gone,
  // priority 1 adds Importance, and an empty reply name leaves the blank before its address.
  const THeaderUse all = {true, true, true, true, true, true};
  EXPECT_EQ(Headers(Infos, all, SendMode::Direct),
            "X-Mailer=Mine\nX-Priority=1\nImportance=high\nMessage-ID={$MESSAGE-ID}\nMime-Version=1.0\nDate={$DATE}\n"
            "From=Shop <shop@x.fr>\nReply-To= <re@x.fr>\nList-Unsubscribe={$List-Unsubscribe}\nTo={Nom} "
            "<all@x.fr>\nCc=C <c@x.fr>\n"
            "Subject=Bonjour\nOrganization=X\nDisposition-Notification-To=R <r@x.fr>\n");
}

TEST(HeaderInfos, WhatModeAndSwitchesLeaveOut) {
  THeaderInfos infos = Infos;
  infos.Subject = " ";
  infos.Priority = "2";
  const std::string common = "Mime-Version=1.0\nDate={$DATE}\nFrom=Shop <shop@x.fr>\nReply-To= <re@x.fr>\n";
  // With checkTo the address of To gives way to {Email}; a blank ToMail does the same below. A
  // blank subject gets no line.
  EXPECT_EQ(Headers(infos, {}, SendMode::Relay, false, true), common + "To={Nom} <{Email}>\n");
  infos.ToMail = " ";
  EXPECT_EQ(Headers(infos, {.Mailer = true, .Priority = true, .To = true}, SendMode::Routing, true),
            "X-Priority=2\n" + common + "List-Unsubscribe={$List-Unsubscribe}\nTo={Nom} <{Email}>\n");
}

// The last two numbers are written in hexadecimal: 10 becomes a and 255 becomes ff.
TEST(HeaderInfos, MailerNamesTheVersion) { EXPECT_EQ(MailerName({5, 1, 10, 255}), "Tovarelle 5.1.a.ff"); }
