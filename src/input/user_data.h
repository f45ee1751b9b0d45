#pragma once

#include <h264out/frame.h>

#include "records/source_frame.h"
#include "runtime/host_callbacks.h"

namespace h264out {

// Replaces `list` by copies of the host's items. Invalid items are left out and reported. If memory runs out,
// the remaining ones are left out, too.
void copy_user_data(const HostUserDataItem* items, UserDataList& list, const HostCallbacks& host);

// Collects the time code, binary group and VANC packet from a frame's user data. Returns false if it has none
// of them.
bool parse_ancillary(const UserDataList& list, AncillaryData& found, const HostCallbacks& host);

}  // namespace h264out
