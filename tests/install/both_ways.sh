#!/bin/bash
# both_ways.sh BUILD: what BUILD installs is enough to build and run the example with pkg-config and with CMake.
set -euo pipefail

here=$(dirname "$(realpath "$0")")
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

# The folder is moved afterwards: nothing may depend on where it was installed.
cmake --install "$1" --prefix "$work/first" >/dev/null
mv "$work/first" "$work/installed"
"$work/installed/bin/h264enc" --help >/dev/null

export PKG_CONFIG_PATH=$work/installed/lib/pkgconfig
read -ra flags < <(pkg-config --cflags --libs h264out)
cc "$here/../../examples/encode_frames.c" "${flags[@]}" -o "$work/with_pkg_config"
LD_LIBRARY_PATH=$work/installed/lib "$work/with_pkg_config" "$work/1.264"

cmake -S "$here" -B "$work/build" -DCMAKE_PREFIX_PATH="$work/installed" >/dev/null
cmake --build "$work/build" >/dev/null
"$work/build/encode_frames" "$work/2.264"

[ -s "$work/1.264" ]
cmp "$work/1.264" "$work/2.264"
