// What a send has written down by itself gets into the campaign's folder: history, sessions and their counts. Somebody may
// have saved another message or other settings there meanwhile, so nothing else is written.
#pragma once

class TAsk;
class TCampaignDocument;

/// A file that can't be written is asked about; false when the person gave up. The sessions of others join those known here.
bool SaveSending(TCampaignDocument &campaign, TAsk &ask);
