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

count_frames() {
  ffprobe -v error -count_frames -show_entries stream=nb_read_frames -of csv=p=0 "$1"
}

# Nothing but the stream goes to standard output, and one summary to standard error. It says whose bit rate it is.
"$h264enc" "${raw[@]}" --messages log five.yuv file.264 2>said
[ "$(wc -l <said)$(grep -c 'without --bitrate' said)" = 11 ]
[ "$(grep -c ' 0x100 ' log)" = 5 ]
"$h264enc" "${raw[@]}" - - <five.yuv >pipe.264 2>said
cmp file.264 pipe.264
cat five.yuv | "$h264enc" "${raw[@]}" /dev/stdin /dev/stdout 2>said | cat >pipe.264
cmp file.264 pipe.264
"$h264enc" "${raw[@]}" five.yuv /dev/stdout 2>said >>pipe.264
"$h264enc" "${raw[@]}" five.yuv /dev/fd/1 2>said >>pipe.264
cat file.264 file.264 file.264 | cmp - pipe.264
"$h264enc" "${raw[@]}" --messages /dev/stderr five.yuv file.264 2>>said
[ "$(grep -c 'without --bitrate' said)" = 2 ]
chmod 640 file.264
"$h264enc" "${raw[@]}" --frames 2 --recon two.yuv five.yuv file.264 2>said
[ "$(stat -c %s two.yuv) $(stat -c %a file.264)" = "$((2 * frame)) 640" ]
"$h264enc" "${raw[@]}" five.yuv film.MP4 2>said
grep -q mkvmerge said

# Streams as input: through pipes, and as the second source of user data.
"$h264enc" "${raw[@]}" --set write_seq_end_code=0 five.yuv file.264 2>said
"$h264enc" --pass-through --set write_seq_end_code=0 - - <file.264 >passed.264 2>said
cmp file.264 passed.264
"$h264enc" --recode --bitrate 20M --rate 30000/1001 --recon recoded.yuv file.264 recoded.264 2>said
[ "$(wc -l <said)" = 1 ]
[ "$(stat -c %s recoded.yuv)" = $((5 * frame)) ]
pyramid=(--set adaptive_b_frames=0 --set reordering_delay=8 --set b_slice_reference=1 --set b_slice_pyramid=1)
cat five.yuv five.yuv | "$h264enc" "${raw[@]}" "${pyramid[@]}" --set num_reference_frames=4 --recon - - pyramid.264 \
  2>said | cat >pyramid.yuv
ffmpeg -nostdin -v error -i pyramid.264 -f rawvideo - | cmp - pyramid.yuv
"$h264enc" --recode --bitrate 20M --rate 30000/1001 --recon recoded.yuv pyramid.264 recoded.264 2>said
ffmpeg -nostdin -v error -i recoded.264 -f rawvideo decoded.yuv
cmp recoded.yuv decoded.yuv
"$h264enc" "${raw[@]}" --user-data-from file.264 five.yuv recoded.264 2>said
"$h264enc" --recode --bitrate 100 file.264 recoded.264 2>said
grep -q warning said

"$h264enc" --list-types >types
grep -q 'Baseline' types

# A y4m file of three frames, dark above bright: size, rate, and what else its header says.
y4m() {
  local width=${1%x*} height=${1#*x} dark=43 bright=208
  [[ "$*" == *FULL* ]] && dark=32 bright=223
  echo "YUV4MPEG2 W$width H$height F$2 ${*:3}"
  perl -e '($pixels, $dark, $bright) = @ARGV;
           print "FRAME\n", chr($dark) x ($pixels / 2), chr($bright) x ($pixels / 2), chr(128) x ($pixels / 2) for 1..3' \
    $((width * height)) "$dark" "$bright"
}

# The stream keeps what the header says, and dark and bright samples are what they were.
while IFS='|' read -r size header options expected; do
  y4m "$size" 25:1 "$header" >file.y4m
  "$h264enc" $options file.y4m file.264 2>said
  stream=$(ffprobe -v error -show_entries stream=sample_aspect_ratio,color_range,field_order -of csv=p=0 file.264)
  ffmpeg -nostdin -v error -y -i file.264 -frames:v 1 -vf scale=out_range=full -pix_fmt gray -f rawvideo file.gray
  range=$(perl -e 'undef $/; $_ = <>; print abs(ord() - 32) <= 2 ? "dark" : ord(), abs(ord(substr $_, -1) - 223) <= 2 ? "bright" : ord(substr $_, -1)' file.gray)
  if [ "$stream $range" != "$expected darkbright" ] || [ "$(wc -l <said)" != 1 ]; then
    echo "$header $options: $stream $range" | cat - said >&2
    exit 1
  fi
done <<'END'
64x64|Ip A64:45||64:45,tv,progressive
64x64|XCOLORRANGE=FULL||1:1,pc,progressive
64x64|It||1:1,tv,tt
64x64|Ib||1:1,tv,bb
64x64|Ib|--structure 0|1:1,tv,progressive
720x576|It A12:11 XCOLORRANGE=FULL|--type 9|12:11,tv,tt
1920x1080|XCOLORRANGE=LIMITED|--type 19|1:1,pc,progressive
1920x1080|XCOLORRANGE=FULL|--type 19|1:1,pc,progressive
1920x1080|XCOLORRANGE=LIMITED|--type 106|1:1,tv,progressive
END
# Upright videos have the colours of HDTV, too, unless others are given.
while read -r size colours options; do
  y4m "$size" 25:1 >file.y4m
  "$h264enc" $options file.y4m file.264 2>said
  [ "$(ffprobe -v error -show_entries stream=color_space,color_transfer,color_primaries -of csv=p=0 file.264)" = "$colours" ]
done <<'END'
360x640 bt709,bt709,bt709
360x640 bt470bg,bt470bg,bt470bg --set matrix_coefficients=5
360x576 bt470bg,bt470bg,bt470bg
END
perl -e 'print chr(0) x (64 * 32 * 3), chr(255) x (64 * 32 * 3)' >file.rgb
for range in 0:16,235 4:0,255; do
  options=$([ "${range%:*}" = 0 ] || echo --set convert_pixel_range="${range%:*}")
  "$h264enc" --size 64x64 --fourcc RGB3 --rate 25 $options --recon file.yuv file.rgb file.264 2>said
  [ "$(perl -e 'undef $/; $_ = <>; print ord(), ",", ord(substr $_, 4095)' file.yuv)" = "${range#*:}" ]
done

# What cannot be kept or done is said in a line.
while IFS='|' read -r size header options expected; do
  y4m "$size" 25:1 "$header" >file.y4m
  "$h264enc" $options file.y4m file.264 2>said
  if [ "$(wc -l <said)" != 2 ] || ! grep -qe "$expected" said; then
    echo "$header $options: does not say $expected" | cat - said >&2
    exit 1
  fi
done <<'END'
64x64|It|--type 0|interlaced
720x576|It A64:45|--type 9|64:45, the stream of 16:11
1920x1080||--type 19 --structure 1|interlace_mode=0
1920x1080||--type 19 --bitrate 20M|--bitrate
1920x1080||--type 19 --qp 20|--qp
64x64||--set video_full_range=1|convert_pixel_range
64x64|Im||--structure 2
720x486|It||488 lines
320x240||--type 16|14.99
320x240||--type 35 --bitrate 3M|level
1920x1080||--type 19 --performance 3|--performance
64x64||--bitrate 1M --set bit_rate_mode=3|--bitrate
64x64||--qp 20 --set bit_rate_mode=0|--qp
END
while read -r colours bytes depth; do
  (echo "YUV4MPEG2 W64 H64 F25:1 C$colours"; echo FRAME; head -c $((64 * 64 * bytes)) /dev/zero) >file.y4m
  "$h264enc" file.y4m file.264 2>said
  grep -q "4:2:2 with $depth bits, the stream 4:2:0 with 8 bits" said
  "$h264enc" $(grep -o -e '--set.*' said) file.y4m file.264 2>said
  [ "$(wc -l <said)" = 1 ]
done <<'END'
422 2 8
422p10 4 10
END
# This camera format has more frames a second than H.264 allows.
y4m 1280x720 200:1 >file.y4m
"$h264enc" --type 84 file.y4m file.264 2>said
[ "$(wc -l <said)" = 1 ]

# The check of the settings prints an error for this value, but lets it pass.
"$h264enc" "${raw[@]}" --set write_timestamps=3 five.yuv file.264 2>said
for _ in {1..8}; do cat five.yuv; done >forty.yuv
for missed in "--size 128x96 --bitrate 300k" "--size 64x48 --bitrate 1k"; do
  "$h264enc" "${raw[@]}" $missed forty.yuv file.264 2>said
  grep -q warning said
done
"$h264enc" --recode --bitrate 5M file.264 recoded.264 2>said
grep -q filler said

# User data goes with the frame that is displayed at the same time, though B pictures come late and each field has its
# own. Here it is the number of the frame.
"$h264enc" "${raw[@]}" --structure 1 --set adaptive_b_frames=0 --set reordering_delay=4 --set b_slice_pyramid=1 \
  --set b_slice_reference=1 --set write_au_delimiters=1 --messages log forty.yuv file.264 2>said
perl -e 'undef $/; @number = (<STDIN> =~ / 0x100 \d+ \d+ (\d+)/g); $_ = <>;
         s/(\0\0\x01\x09.)/$1 . "\0\0\x01\x06\x05\x11" . "h" x 16 . chr(1 + shift @number) . "\x80"/gse; print' \
  file.264 <log >marked.264
"$h264enc" "${raw[@]}" --set reordering_delay=1 --user-data-from marked.264 forty.yuv file.264 2>said
[ "$(perl -e 'undef $/; $_ = <>; print map { ord() . " " } /h{16}(.)/gs' file.264)" = "$(printf '%d ' {1..40}{,})" ]

# The second pass notices another video.
"$h264enc" "${raw[@]}" --pass 1 forty.yuv planned.264 2>said
"$h264enc" "${raw[@]}" --pass 2 forty.yuv planned.264 2>said
[ "$(wc -l <said)" = 1 ]
"$h264enc" "${raw[@]}" --pass 2 five.yuv planned.264 2>said
grep -q 'same video' said

# Without rate control nothing looks seconds ahead: the stream begins long before 40 frames are in. A signal ends the
# input even while the program waits for more. What has been read is coded and kept.
mkfifo frames
"$h264enc" "${raw[@]}" --qp 10 frames - >growing.264 2>said &
exec 3<>frames
timeout 100 cat forty.yuv >&3
for _ in {1..1000}; do [ -s growing.264 ] || sleep 0.1; done
[ -s growing.264 ]
kill $!
status=0
wait $! || status=$?
exec 3>&-
[ "$status $(head -n 1 said)" = "1 h264enc: interrupted; finishing the stream" ]
[ "$(tail -n 1 said | cut -d ' ' -f 1)" = "$(count_frames growing.264)" ]

# The second signal ends the program, even if nobody takes its output: here, a picture that fills the pipe. A signal
# that comes twice at once is one.
head -c $((352 * 288 * 3)) /dev/urandom >noise.yuv
mkfifo blocked
exec 4<>blocked
"$h264enc" --size 352x288 --fourcc I420 --rate 25 --qp 0 noise.yuv - >&4 2>said &
head -c 1 <&4 >first
kill $! $!
sleep 1
kill $!
status=0
wait $! || status=$?
exec 4>&-
[ "$status" = $((128 + 15)) ]
grep -q 'finishing the stream' said  # the answer to the first one, though the whole input had been read

# The first signal loses nothing of a picture that waits for a full pipe.
"$h264enc" --size 704x288 --fourcc I420 --rate 25 --qp 0 noise.yuv noise.264 2>said
"$h264enc" --pass-through noise.264 - >blocked 2>said &
exec 4<blocked
head -c 1 <&4 >passed.264
sleep 1
kill $!
cat <&4 >>passed.264
wait $! || true
exec 4<&-
cmp noise.264 passed.264

# On a full disk, the start of the stream stays. Here, no file may become larger than 8 KB. If another output fails, the
# whole stream stays.
status=0
(trap '' XFSZ; ulimit -f 8; "$h264enc" "${raw[@]}" --qp 10 forty.yuv full.264 2>said) || status=$?
rest=$(ls full*)
[ "$status $(grep -o '[^ ]*part$' said)" = "1 $rest" ]
[ "$(count_frames "$rest" 2>said)" -gt 0 ]
(echo rest >"again.264.$BASHPID.part" && exec "$h264enc" "${raw[@]}" five.yuv again.264 2>said)  # as in a container
[ "$(cat again.264.*.part) $(count_frames again.264)" = "rest 5" ]
status=0
"$h264enc" "${raw[@]}" --messages /dev/full --recon /dev/full five.yuv whole.264 2>said || status=$?
[ "$status $(count_frames whole.264)" = "1 5" ]

# What can be used of an input that is cut or damaged is coded and kept, too.
"$h264enc" "${raw[@]}" --qp 20 five.yuv file.264 2>said
head -c $((2 * frame + 100)) five.yuv >cut.yuv
head -c $(($(stat -c %s file.264) - 200)) file.264 >cut.264
perl -e 'undef $/; $_ = <>; s/(\0\0\x01\x41)../$1\0\0/s; print' file.264 >damaged.264  # the header of a slice
while IFS='|' read -r input frames options expected; do
  rm -f new.*
  status=0
  "$h264enc" $options --recon new.yuv "$input" new.264 2>said || status=$?
  if [ "$status $(count_frames new.264) $(stat -c %s new.yuv)" != "1 $frames $((frames * frame))" ] ||
    ! grep -qe "$expected" said; then
    echo "h264enc $options $input: status $status" | cat - said >&2
    exit 1
  fi
done <<END
cut.yuv|2|${raw[*]}|middle of a frame; finishing the stream
cut.264|4|--recode --bitrate 10M|parts of the input are left out
five.yuv|5|${raw[*]} --user-data-from damaged.264|parts of the user data are left out
END
rm new.*

# What is said goes into no file, even if the program is started with its standard streams closed.
"$h264enc" "${raw[@]}" cut.yuv open.264 2>said || true
"$h264enc" "${raw[@]}" cut.yuv closed.264 <&- >&- 2>&- || true
cmp open.264 closed.264

# One line, status 1, and no file is made or changed.
refuses() {
  local before status=0
  before=$(ls; cksum file.264)
  "$h264enc" "$@" 2>said || status=$?
  if [ "$status" != 1 ] || [ "$(wc -l <said)" != 1 ] || [ "$before" != "$(ls; cksum file.264)" ]; then
    echo "h264enc $*: status $status" | cat - said >&2
    exit 1
  fi
}

# Also for the right reason. Nobody reads the frames.
while IFS='|' read -r size rate options expected; do
  echo "YUV4MPEG2 W${size%x*} H${size#*x} F$rate" >header.y4m
  refuses $options header.y4m new.264
  grep -qe "$expected" said || { cat said >&2; exit 1; }
done <<'END'
351x287|25:1||even
352x288|240:1||172
64x64|25:1|--set frame_rate=240|172
720x480|30000:1001|--type 9|--structure 1
1920x1080|25:1|--type 9 --structure 1 --bitrate 100M|Level 4.1
1920x1080|25:1|--structure 1 --bitrate 80M|interlaced
1920x1080|25:1|--structure 1 --set level_id=50|interlaced
1920x1080|50:1|--structure 2|interlaced
1920x1080|25:1|--type 19 --pass 1|nothing to plan
64x64|25:1|--qp 20 --bitrate 1M|exclude
1920x1080|25:1|--type 84 --qp 20|needs a bit rate
1280x720|25:1|--type 75|would take [1-9]
64x64|25:1|--recon header.y4m|input
64x64|25:1|--recon ./new.264|one output
64x64|25:1|--size 64x64 --fourcc GRAY --rate 25|y4m
END

refuses --no-such-option 1 five.yuv new.264
refuses "${raw[@]}" --qp 52 five.yuv new.264
refuses "${raw[@]}" --set no_such_field=1 five.yuv new.264
refuses "${raw[@]}" --set num_reference_frames=99 five.yuv new.264
refuses "${raw[@]}" --type 9999 five.yuv new.264
refuses "${raw[@]}" --pass 2 five.yuv new.264
echo damaged >new.264.stats
refuses "${raw[@]}" --pass 2 five.yuv new.264
refuses "${raw[@]}" missing.yuv new.264
gzip -c file.264 >five.264.gz
refuses --recode --bitrate 1M header.y4m new.264
grep -q 'is a .y4m file' said
refuses /dev/null new.264
grep -q empty said
refuses "${raw[@]}" --user-data-from five.264.gz five.yuv new.264
grep -q 'no pictures' said
refuses "${raw[@]}" --user-data-from . five.yuv new.264
grep -q 'cannot read' said
refuses five.yuv new.264
refuses "${raw[@]}" - file.264 <file.264
grep -q 'is an input' said
refuses --recode file.264 new.264
refuses --recode --bitrate 1M --performance 3 file.264 new.264
refuses --pass-through --bitrate 1M file.264 new.264
refuses --recode --bitrate 1M five.yuv new.264
printf '\0\0\1\x41container' >film.mp4
refuses --recode --bitrate 1M film.mp4 new.264
grep -q 'raw H.264 stream' said
refuses --pass-through missing.264 new.264
refuses "${raw[@]}" five.yuv /dev/full
refuses "${raw[@]}" --qp 51 --frames 1 five.yuv /dev/full  # so little is only written when the file is closed
