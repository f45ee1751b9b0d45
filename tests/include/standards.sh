#!/bin/bash
# standards.sh C_COMPILER C++_COMPILER: every public header compiles by itself in the languages of hosts.
set -euo pipefail

include=$(dirname "$0")/../../include
status=0
for header in "$include"/h264out/*.h; do
  for language in "$1 -xc -std=c99" "$1 -xc -std=c11" "$2 -xc++ -std=c++11"; do
    $language -pedantic-errors -Wall -Wextra -Werror -I"$include" -fsyntax-only - \
      <<<"#include <h264out/$(basename "$header")>" || { echo "$header: $language"; status=1; }
  done
done
exit $status
