/*
 * Makes pictures of the sessions view, of the questions and notices around a send, and of the
 * account form, without a real platform. A local server answers any request with the same four
 * sessions; a second workspace, whose questions go to a TBoxAsk, asks it and fills the view. The
 * boxes come up in three ways: by a call to the sessions, by emitting their signal directly, or by
 * asking with the texts that the program uses. The dialogs serve the second workspace meanwhile
 * and are handed back at the end.
 */
#include "support/Gallery.h"
#include "peers/RawServer.h"
#include "routing/RoutingSessions.h"
#include "sending/SendSession.h"
#include "sending/windows/RoutingInfosView.h"
#include "shared/Acts.h"
#include "ui/BoxAsk.h"
#include "ui/dialogs/SmtpSetupForm.h"

int main(int argc, char **argv) {
  // The four sections differ so that the view has four kinds of row to draw: a long problem text
  // that tests the wrapping, the same state without a problem, and two with a reason, one of them
  // finished.
  TRawServer platform([](TRawServer::TConnection &connection, const std::string &) {
    connection.Send(TRawServer::Ok(
        "[1-1]\r\nstate=-1\r\ndate=29/12/2026 10:00\r\nrecipients_no=4000\r\nauthid=x\r\nproblem=450 4.1.8 "
        "<newsletter@example.com>: Sender address rejected: Domain not found. Ask the postmaster of "
        "mail.provider.example, and name this transaction: 8f3a-22c1-9b70\r\n"
        "[1-2]\r\nstate=-1\r\ndate=29/12/2026 10:00\r\nrecipients_no=40\r\nauthid=x\r\n"
        "[1-3]\r\nstate=0\r\nreason=8\r\ndate=29/12/2026 10:00\r\nrecipients_no=40\r\nauthid=x\r\n"
        "[1-4]\r\nstate=2\r\nreason=8\r\ndate=29/12/2026 10:00\r\nrecipients_no=40\r\nfinished=true\r\n"));
  });
  return MakeGallery(argc, argv, [&](TWindowWorkspace &windows, const QString &folder, const std::string &) {
    windows.OpenExample();
    const std::string campaign = windows.workspace.Campaign.Folder;
    TBoxAsk ask;
    // Shares settings and dialogs with the workspace of the windows, but asks through the same
    // object that the direct calls below use. It loads the example by its folder, as it starts
    // without a campaign.
    TWorkspace workspace{windows.settings, ask, windows.dialogs};
    windows.dialogs.Serve(workspace);
    workspace.Campaigns.LoadCampaign(campaign);

    TRoutingSessions &sessions = workspace.RoutingSessions;
    workspace.Account.RoutServers = "127.0.0.1:" + std::to_string(platform.Port());
    for (const char *id : {"1-1", "1-2", "1-3", "1-4"}) sessions.AddSession(id, {});
    TRoutingInfosView view(workspace);
    view.resize(720, 420);
    view.show();
    sessions.SetShown(true);
    // The answer comes over the network, so the picture has to wait until the four sessions are
    // there.
    WaitUntil([&] { return sessions.Items().size() == 4; });
    Save(view, folder + "sessions.png");
    sessions.SetShown(false);
    SaveBoxes(folder + "cancel", 1, [&] { sessions.Cancel("1-1"); });

    // The same signal with a time ahead and with one that has passed gives two notices, hence a
    // picture of each.
    const TDateTime later = IncMinute(TDateTime::Now(), 90), before = IncMinute(TDateTime::Now(), -90);
    SaveBoxes(folder + "lost", 1, [&] { emit sessions.Lost(later, {}); });
    SaveBoxes(folder + "lost-late", 1, [&] { emit sessions.Lost(before, {}); });
    SaveBoxes(folder + "doubtful", 1, [&] { emit sessions.Lost({}, {"anna@example.com", "bert@example.com"}); });
    // The texts for campaigns take their names as a list, one line per name, each begun by the |
    // and the tab.
    for (const char *named :
         {"qsLostCampaigns", "qsLostGoneCampaigns", "qsDoubtfulCampaigns", "qsDoubtfulGoneCampaigns"})
      SaveBoxes(folder + named, 1, [&] { ask.Tell(LocFormat(named, "|\tSpring|\tSummer"), Picture::Stopped); });
    SaveBoxes(folder + "asking", 1, [&] {
      ask.Ask({.text = LocFormat("qsAskingCampaigns", "|<a href=\"x\">Spring</a> (25/12/2026 10:00)"),
               .picture = Picture::Stopped,
               .html = true});
    });
    SaveBoxes(folder + "silent", 1, [&] {
      AskAct(ask, {.text = LocFormat("qsUnsubscribedUnknown", "mail.example.com"),
                   .caption = Loc("qsDialogCaptionAttention"),
                   .acts = {"qsSendAnyway"},
                   .enterLeaves = true});
    });
    SaveBoxes(folder + "late", 1, [&] {
      AskAct(ask, {.text = LocFormat("qsSendScheduledLate", DateAndTimeInWords(before)),
                   .caption = Loc("qsDialogCaptionAttention"),
                   .acts = {"qsSendRadioSend"},
                   .leave = "qsDontSend",
                   .enterLeaves = true});
    });
    const std::string people = "|\tanna@example.com|\tbert@example.com";
    SaveBoxes(folder + "restored", 1, [&] {
      AskAct(ask, {.text = LocFormat("qsSentUnknownHere", 4000, InterfaceDateTime(before), 12),
                   .caption = Loc("qsDialogCaptionAttention"),
                   .picture = Picture::Stopped,
                   .acts = {"qsSendAnyway"},
                   .leave = "qsDontSend",
                   .enterLeaves = true});
    });
    SaveBoxes(folder + "same", 1, [&] {
      AskAct(ask, {.text = LocFormat("qsSameUnknownHere", 4000, InterfaceDateTime(before)),
                   .caption = Loc("qsDialogCaptionAttention"),
                   .picture = Picture::Stopped,
                   .acts = {"qsSendAnyway"},
                   .leave = "qsDontSend",
                   .enterLeaves = true});
    });
    SaveBoxes(folder + "some", 1, [&] {
      AskAct(ask, {.text = LocFormat("qsSendSameToSome", 2, people),
                   .caption = Loc("qsDialogCaptionAttention"),
                   .acts = {"qsSendToOthers", "qsSendToEverybody"},
                   .leave = "qsDontSend",
                   .enterLeaves = true});
    });
    TSmtpSetupForm account({.port = 587, .timeout = 60, .authenticated = true, .userName = "anna@example.com"});
    account.show();
    Save(account, folder + "account.png");
    // workspace and ask end with this function, while the dialogs live on in windows and mustn't
    // keep serving a workspace that is gone.
    windows.dialogs.Serve(windows.workspace);
  });
}
