#!/usr/bin/env bash
# ./run as its users call it, on small videos that ffmpeg makes on the spot. With names, only those cases.
set -uo pipefail
run=$(realpath "$(dirname "$0")/../../run")
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT

# make_video NAME OPTION...: one second at 30 frames/s. Further inputs are 1: a tone, 2: a subtitle.
make_video() {
  printf '1\n00:00:00,200 --> 00:00:00,800\nHello\n' >"$folder/subtitle.srt"
  ffmpeg -nostdin -loglevel error -f lavfi -i testsrc2=size=320x192:rate=30:duration=1 -f lavfi -i sine=duration=1 \
    -i "$folder/subtitle.srt" -map 0 "${@:2}" -strict unofficial "$1"
}

sound='-map 1'
extras='-map 1 -map 2 -metadata title=Holiday'
hdr='-pix_fmt yuv420p10le -vf setparams=color_trc=smpte2084'
interlaced='-vf setfield=tff -flags +ildct'
fields='-vf settb=1001/30000,setpts=N,tinterlace=interleave_top -r 15000/1001 -flags +ildct'
slowed='-vf select=lt(n\,16)+not(mod(n\,2)) -fps_mode vfr'
odd='-vf lutyuv=y=210,crop=319:191:exact=1'
film_on_dvd='-vf settb=1001/60000,setpts=floor(N*2.5) -fps_mode passthrough -enc_time_base 1001/60000'
jittery='-vf settb=1/90000,setpts=N*3000+random(0)*1200 -fps_mode passthrough -enc_time_base 1/90000'
late_sound='-map 1 -af asetpts=PTS+0.5/TB'
later_sound='-map 1 -c:a ac3 -filter:a:1 asetpts=PTS+12/TB'
late_picture='-map 1 -vf setpts=PTS+0.5/TB -fps_mode passthrough'
in_ms='-fps_mode passthrough -enc_time_base 1/1000'
stalled="-vf settb=1/1000,setpts=if(between(N\,9\,20)\,670+N\,N*33) $in_ms"
fields_and_gap="-vf tinterlace=interleave_top,settb=1/1000,setpts=N*40+400*gt(N\,9) $in_ms -g 1 -flags +ildct"
pictures='-map 0 -map 0 -c:v:2 mjpeg -frames:v:2 1 -disposition:v:2 attached_pic'
hurried="-vf settb=1/120,setpts=if(lt(N\,4)\,N\,4*N-9) -fps_mode vfr -enc_time_base 1/120 $sound"

plain() { "$run" "$@"; }
on_one_core() { taskset -c "$(taskset -cp $$ | grep -oE '[0-9]+$')" "$run" "$@"; }
with_decimal_comma() {
  localedef -i de_DE -f UTF-8 "$folder/de_DE.UTF-8" && LOCPATH=$folder LC_ALL=de_DE.UTF-8 "$run" "$@"
}
over_earlier() { echo earlier >"$2" && "$run" "$@"; }
cut_in_half() { truncate -s $(($(stat -c %s "$1") / 2)) "$1" && over_earlier "$@"; }
turning_interlaced() {
  ffmpeg -nostdin -loglevel error -f lavfi -i testsrc2=size=320x192:rate=60:duration=2 \
    -vf tinterlace=interleave_top -flags +ildct later.ts && cat later.ts >>"$1" && rm later.ts && "$run" "$@"
}
# Makes fifteen seconds of it, with subtitles at their end. The output must have picture and sound side by side.
fifteen_times() {
  ffmpeg -nostdin -loglevel error -stream_loop 14 -i "$1" -itsoffset 13 -i "$folder/subtitle.srt" -map 0 -map 1 \
    -c copy long.mkv && mv long.mkv "$1" && "$run" "$@" &&
    ffprobe -loglevel error -show_entries packet=codec_type -of csv=p=0 "$2" | uniq -c | awk '$1 > 9 { exit 1 }'
}
# Keeps half a second. The output must play as much sound.
without_its_start() {
  ffmpeg -nostdin -loglevel error -ss 0.5 -i "$1" -c copy rest.mp4 && mv rest.mp4 "$1" && "$run" "$@" &&
    ffmpeg -nostdin -loglevel error -i "$2" -map 0:a -ac 1 -ar 1000 -f u8 - | wc -c | awk '{ exit $1 < 490 || $1 > 530 }'
}
with_its_last() {
  "$run" "$@" && printf 'sound 2 begins at %.0f s' \
    "$(ffprobe -loglevel error -select_streams a:1 -show_entries stream=start_time -of csv=p=0 "$2" | tr -d ,)"
}
with_unknown_sound() { sed -i s/A_FLAC/A_NONE/ "$1" && "$run" "$@"; }
with_its_darkest() {
  "$run" "$@" && ffmpeg -nostdin -loglevel error -i "$2" -frames:v 1 \
    -vf signalstats,metadata=print:key=lavfi.signalstats.YMIN:file=- -f null -
}
# Is refused, and then does what the message says.
by_the_advice() {
  [[ $("$run" "$@" 2>&1) =~ (--rate [0-9]+)' alone'.*(--scale [0-9]+)' alone' ]] &&
    "$run" ${BASH_REMATCH[1]} "$1" first.mkv && "$run" ${BASH_REMATCH[2]} first.mkv "$2" && rm first.mkv
}
to_full_disk() { ln -s /dev/full "$2" && "$run" "$@"; }
# The picture is a pipe, which holds the conversion up half-way until somebody opens it. Nobody opens the second.
interrupted() {
  echo earlier >"$2"
  mkfifo "$folder/reached" "$folder/stuck"
  "$run" "$@" --picture 20 "$folder/reached" --picture 21 "$folder/stuck" &
  cat "$folder/reached" >/dev/null
  kill $!
  wait $! 2>/dev/null
}

# name | input | its options | how it is run | output and options | status | part of the messages (of the last one
# after a failure) | what ffprobe must say of the output, or "earlier"
cases="
with_sound    | a.mp4 | $sound      | plain        | b.mp4    | 0 | 29 interpolated | r_frame_rate=60/1 nb_frames=59 codec_name=aac
options       | a.mp4 |             | plain        | b.mkv 75 --fallbacks none | 0 | 73 out | r_frame_rate=75/1
no_option     | a.mp4 |             | plain        | b.mp4 --fast | 2 | no option --fast |
picture       | a.mp4 |             | plain        | b.mp4 --picture 1 a.mp4 | 1 | a file of its own |
host_refuses  | a.mp4 |             | over_earlier | b.mp4 900 | 1 | conversion failed; b.mp4 is left as it was | earlier
interrupted   | a.mp4 |             | interrupted  | b.mp4    | 143 | interrupted; b.mp4 is left as it was | earlier
transport     | a.ts  | $sound      | on_one_core  | b.mp4    | 0 | interpolated | r_frame_rate=60/1 codec_type=audio
ten_bits      | a.mp4 | $hdr        | plain        | b.m4v    | 0 | 29 interpolated | codec_tag_string=hvc1 pix_fmt=yuv420p10le color_transfer=smpte2084
ten_bits_cut  | a.mp4 | $hdr        | plain        | b.avi    | 0 | cut to 8 | pix_fmt=yuv420p
variable_rate | a.mp4 | $hurried    | plain        | b.mp4    | 0 | read at 30 frames/s | r_frame_rate=60/1 nb_frames=57
slower_parts  | a.mp4 | $slowed     | plain        | b.mp4    | 0 | stay as uneven as they are | r_frame_rate=60/1
film_on_dvd   | a.mp4 | $film_on_dvd | plain       | b.mp4    | 0 | 30 frames in | r_frame_rate=48000/1001
jittery       | a.mp4 | $jittery    | plain        | b.mp4    | 0 | 30 frames in | r_frame_rate=60/1 nb_frames=59
b_frames      | a.avi | -c:v mpeg4 -bf 1 | plain   | b.mp4    | 0 | 30 frames in | r_frame_rate=60/1
stalled       | a.mkv | $stalled    | plain        | b.mp4    | 0 | read at 30 frames/s | r_frame_rate=60/1
film_in_fields| a.mp4 | $interlaced | with_decimal_comma | b.mp4 | 0 | deinterlaced | field_order=progressive nb_frames=59
fields        | a.mp4 | $fields     | plain        | b.mp4    | 0 | read at 30000/1001 frames/s | field_order=progressive nb_frames=59
fields_and_gap| a.mkv | $fields_and_gap | plain    | b.mp4    | 0 | read at 50 frames/s, one for each field | r_frame_rate=100/1
later_fields  | a.ts  |             | turning_interlaced | b.mp4 | 0 | one for each field | r_frame_rate=120/1
interlaced_y4m| a.y4m | $interlaced | plain        | b.y4m    | 0 | deinterlaced | field_order=progressive
other_colours | a.y4m | -pix_fmt yuv444p | plain   | b.y4m    | 0 | 29 interpolated | pix_fmt=yuv420p
enlarged      | a.mp4 | $hdr        | plain        | b.mp4 --scale 1.5 | 0 | cut to 8, as --scale | width=480 nb_frames=30 color_space=smpte170m
enlarged_twice| a.mp4 | -s 1920x1080 -t 0.1 | by_the_advice | b.mp4 60 --scale 2 | 0 | 5 out | width=3840 r_frame_rate=60/1
camera_colours| a.avi | -c:v mjpeg  | plain        | b.mp4    | 0 | 29 interpolated | color_space=bt470bg
rgb           | a.mov | -c:v qtrle  | plain        | b.mp4    | 0 | 29 interpolated | color_space=smpte170m
odd_size      | a.y4m | $odd        | with_its_darkest | b.mp4 | 0 | YMIN=2 | width=320 height=192
odd_and_deep  | a.mkv | $odd -c:v ffv1 -pix_fmt yuv420p10le | plain | b.mp4 | 0 | interpolated | width=320 height=192
still_at_end  | a.gif | -vf fps=10 -final_delay 300 | plain | b.mp4 | 0 | 39 frames in | nb_frames=77
gif           | a.mp4 |             | plain        | b.gif 200 | 0 | b.gif lasts | codec_name=gif
fixed_rates   | a.mp4 |             | plain        | b.mpg 120 | 0 | b.mpg has 60 frames/s instead of 120 | r_frame_rate=60/1
raw_sound     | a.mov | $sound -c:a pcm_s16le | plain | b.ts  | 0 | interpolated | codec_name=mp2
late_sound    | a.mp4 | $late_sound | plain        | b.mp4    | 0 | interpolated | codec_name=aac nb_frames=45
later_sound   | a.mkv | $sound $later_sound | with_its_last | b.mp4 | 0 | sound 2 begins at 12 s | codec_name=ac3
late_in_ts    | a.ts  | $late_sound | plain        | b.mkv    | 0 | interpolated | codec_name=mp2 start_time=0.489000
late_picture  | a.ts  | $late_picture | plain      | b.mp4    | 0 | 45 frames in | codec_name=h264
long          | a.mkv | $sound      | fifteen_times | b.mkv  | 0 | interpolated | r_frame_rate=60/1 codec_type=subtitle
cut_sound     | a.mp4 | $sound      | without_its_start | b.mkv | 0 | interpolated | r_frame_rate=60/1
surround      | a.mkv | $sound -c:a ac3 -ac 6 | plain | b.webm | 0 | interpolated | codec_name=opus channel_layout=5.1
two_sounds    | a.mkv | $sound $sound -c:a:0 aac -c:a:1 flac | plain | b.ts | 0 | interpolated | codec_name=aac codec_name=mp2
unknown_sound | a.mkv | $sound $sound -c:a:1 flac | with_unknown_sound | b.mkv | 0 | cannot hold them: sound 2 | codec_name=vorbis
pictures_lost | a.mp4 | $pictures   | plain        | b.mkv    | 0 | video 2, cover art | codec_name=h264
extras        | a.mkv | $extras     | plain        | b.mkv    | 0 | interpolated | codec_type=subtitle TAG:title=Holiday
extras_to_mp4 | a.mkv | $extras     | plain        | b.mp4    | 0 | interpolated | codec_name=aac codec_name=mov_text TAG:title=Holiday
extras_lost   | a.mkv | $extras     | plain        | b.y4m    | 0 | cannot hold them: sound, subtitles, title | r_frame_rate=60/1
cut_off       | a.mp4 | -movflags faststart | cut_in_half | b.mp4 | 1 | a.mp4 is cut off; b.mp4 is left as it was | earlier
cut_off_y4m   | a.y4m |             | cut_in_half  | b.mp4    | 1 | b.mp4 is left as it was | earlier
cut_off_index | a.mp4 |             | cut_in_half  | b.mp4    | 1 | a.mp4 is cut off | earlier
cut_off_fields| a.y4m | $interlaced | cut_in_half  | b.y4m    | 1 | a.y4m is cut off | earlier
unknown_kind  | a.mp4 |             | plain        | b.movie  | 1 | b.movie is not written |
full_disk     | a.mp4 |             | to_full_disk | b.mkv    | 1 | ffmpeg cannot write b.mkv |
"

# Prints what is wrong.
check() {
  local input=$1 input_options=$2 how=$3 arguments=($4) status=$5 message=$6 facts=$7 output said fact
  output=${arguments[0]}
  make_video "$input" $input_options
  said=$($how "$input" "${arguments[@]}" 2>&1)
  (($? == status)) || echo "the exit status is not $status"
  [[ $( ((status == 0)) && echo "$said" || tail -n 1 <<<"$said") == *"$message"* ]] || echo "it said: $said"
  ls -A | grep -vxF -e "$input" -e "$output" | sed 's/^/left behind: /'
  case $facts in
    '') [[ ! -f $output ]] || echo "$output was written" ;;
    earlier) [[ $(<"$output") == earlier ]] || echo "the earlier $output was touched" ;;
    *) for fact in $facts; do
      grep -qxF "$fact" <(ffprobe -loglevel error -show_streams -show_format "$output") || echo "$output has no $fact"
    done ;;
  esac
}

failures=0
while IFS='|' read -r name input input_options how arguments status message facts; do
  [[ -n $name && ($# == 0 || " $* " == *" $name "*) ]] || continue
  mkdir "$folder/$name" && cd "$folder/$name" || exit
  problems=$(check "$input" "$input_options" "$how" "$arguments" "$status" "$message" "$facts" </dev/null 2>&1)
  echo "$name: ${problems:-ok}"
  [[ -z $problems ]] || failures=$((failures + 1))
done < <(sed -E 's/ *\| */|/g' <<<"$cases")
((failures == 0))
