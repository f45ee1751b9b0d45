#!/bin/bash
# exports.sh LIBRARY: the library shows the functions of its interface, and no other symbol.
set -euo pipefail

expected=$(printf 'h264OutVideo%s\n' ChkSettings DefaultSettings Done Flush Free GetAPIExt GetMaxBitrate \
  GetParSets GetVBVState Init New Performance PutFrame PutFrameV UpdateSettings)
diff <(echo "$expected") <(nm --dynamic --defined-only "$1" | cut -d' ' -f3 | LC_ALL=C sort)
