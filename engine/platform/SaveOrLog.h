#pragma once

class PreferenceFile;

// Saves the preferences where play must go on whatever the disk says: a failure is only logged, and the values stay
// for the next save. What may count only once it is stored (a purchase, a receipt) calls Preferences::Save, which
// throws.
void SaveOrLog();
void SaveOrLog(PreferenceFile& file);
