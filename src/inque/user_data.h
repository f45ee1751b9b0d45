#pragma once

#include <h264out/frame.h>

#include "records/source_frame.h"
#include "runtime/host_callbacks.h"

namespace h264out {

// Replaces `list` by copies of the host's items. Invalid ones are left out and reported, and so is the rest
// when there is no memory left.
void copy_user_data(const HostUserDataItem* items, UserDataList& list, const HostCallbacks& host);

// Collects time code, binary group and VANC packet from a frame's user data. False: it has none of them.
bool parse_ancillary(const UserDataList& list, SrcAncillaryData& found, const HostCallbacks& host);

}  // namespace h264out
