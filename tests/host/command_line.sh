#!/bin/bash
# command_line.sh H264ENC: the example host takes raw frames and pipes, and fails in good order.
set -euo pipefail
trap 'echo "line $LINENO has failed" >&2' ERR

h264enc=$1
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
cd "$folder"

raw=(--size 64x48 --fourcc I420 --rate 30000/1001 --set me_weighted_p_mode=0)
frame=$((64 * 48 * 3 / 2))
perl -e 'print map { chr($_ * $_ % 251) } 1 .. shift' $((5 * frame)) >five.yuv

# Nothing but the stream goes to standard output, and one summary to standard error.
"$h264enc" "${raw[@]}" --messages log five.yuv file.264 2>said
[ "$(wc -l <said)" = 1 ]
[ "$(grep -c ' 0x100 ' log)" = 5 ]
"$h264enc" "${raw[@]}" - - <five.yuv >pipe.264 2>said
cmp file.264 pipe.264
"$h264enc" "${raw[@]}" --frames 2 --recon two.yuv five.yuv file.264 2>said
[ "$(stat -c %s two.yuv)" = $((2 * frame)) ]
"$h264enc" --list-types >types
grep -q 'Baseline' types

# One line, status 1, and no file is made or changed.
head -c $((2 * frame + 100)) five.yuv >cut.yuv
refuses() {
  local before status=0
  before=$(ls; cksum file.264)
  "$h264enc" "$@" 2>said || status=$?
  if [ "$status" != 1 ] || [ "$(wc -l <said)" != 1 ] || [ "$before" != "$(ls; cksum file.264)" ]; then
    echo "h264enc $*: status $status" | cat - said >&2
    exit 1
  fi
}
refuses --no-such-option 1 five.yuv new.264
refuses "${raw[@]}" --qp 52 five.yuv new.264
refuses "${raw[@]}" --set no_such_field=1 five.yuv new.264
refuses "${raw[@]}" --set num_reference_frames=99 five.yuv new.264
refuses "${raw[@]}" --type 9999 five.yuv new.264
refuses "${raw[@]}" --pass 2 five.yuv new.264
refuses "${raw[@]}" missing.yuv new.264
refuses five.yuv new.264
refuses "${raw[@]}" --recon new.yuv cut.yuv file.264
refuses "${raw[@]}" five.yuv /dev/full
