# The part of ./run for videos that need ffmpeg:   $in -> decoder -> zod_host -> encoder -> $out
# A Y4M clip needs no decoder or encoder, as a rule. `convert_video`, at the end, has the steps in their order.
# "file:" keeps ffmpeg from taking a name for an address.

ffmpeg=(ffmpeg -nostdin -loglevel error -y)
# The offset is too small to matter. Without one, each reader of a transport stream starts its clock at the
# first of the streams that it uses, and picture and sound fall out of step.
ffmpeg_input=(-itsoffset 1us -i "file:$in")

declare -A video=()  # ffprobe's properties of the input's video stream
filters=()           # of the decoder
pixel_format=yuv420p
encoder_options=()

probe() { ffprobe -loglevel quiet -of default=noprint_wrappers=1 "$@"; }

# ---- The input ----

# ffmpeg would take what there is for the whole. Leaves the video's packets in $scratch/packets: time,size,position.
is_cut_off() {
  ffprobe -loglevel error -select_streams V:0 -show_entries packet=pts_time,size,pos -of csv=print_section=0 "file:$in" \
    >"$scratch/packets" 2>"$scratch/probe.log" || true
  if is_y4m "$in"; then
    awk -F, -v bytes="$(stat -Lc %s "$in")" '{ end = $2 + $3 } END { exit end == bytes }' "$scratch/packets"
  else
    grep -qE 'partial file|ended prematurely|moov atom not found' "$scratch/probe.log"
  fi
}

examine_input() {
  local key value
  [[ -f $in ]] || return 0  # a pipe can be read only once
  while IFS='=' read -r key value; do
    [[ -z $key ]] || video[$key]=$value
  done < <(probe -select_streams V:0 -read_intervals '%+#2' -show_entries stream:frame=interlaced_frame "file:$in")
  ! host_reads_input || return 0
  ! is_cut_off || give_up "$in is cut off"
  [[ -n ${video[width]-} ]] || give_up "ffmpeg finds no video in $in"
}

# ffmpeg would decode at the stream's highest rate and fill it up with repeats, between which nothing moves.
# Prints the rate that most frames have, if it is clearly another one.
usual_rate() {
  grep -oE '^-?[0-9.]+' "$scratch/packets" | LC_ALL=C sort -g | LC_ALL=C awk -v stated="${video[r_frame_rate]}" '
    function near(a, b, share) { return a > b * (1 - share) && a < b * (1 + share) }
    NR > 1 && $1 + 0 > last { ++count[$1 - last] }
    { last = $1 + 0 }
    END {
      # Time stamps are rounded, so gaps that are nearly equal count together.
      for (gap in count) {
        frames = seconds = 0
        for (other in count) if (near(other + 0, gap + 0, 0.15)) { frames += count[other]; seconds += count[other] * other }
        if (frames > most) { most = frames; rate = frames / seconds }
      }
      split(stated, terms, "/")
      if (most < 2 || near(rate * terms[2], terms[1], 0.15)) exit
      whole = int(rate + 0.5)
      if (near(rate, whole / 1.001, 0.0002)) print whole "000/1001"
      else printf "%.3g\n", near(rate, whole, 0.01) ? whole : rate
    }'
}

choose_filters() {
  local rate
  ! host_reads_input || return 0
  if [[ ${video[field_order]-} == [tb][tb] || ${video[interlaced_frame]-} == 1 ]]; then
    say "$in is interlaced; it is deinterlaced first"
    filters+=(bwdif=mode=send_frame)
  fi
  if rate=$(usual_rate) && [[ -n $rate ]]; then
    say "the frame rate of $in varies; it is read at $rate frames/s, which most of its frames have"
    filters+=("fps=$rate")
  fi
}

# ---- The output ----

trial() { echo "$scratch/trial.${out##*.}"; }

# output_takes OPTION...: whether ffmpeg writes this kind of file with these options, tried on a blank picture.
output_takes() {
  "${ffmpeg[@]}" -f lavfi -i "color=size=176x144:duration=0.04,format=$pixel_format" "$@" -map 0:v -t 0.1 \
    "file:$(trial)" 2>/dev/null
}

choose_depth() {
  [[ ${video[pix_fmt]-} =~ (9|10|12|14|16|20|32|48|64)[lb]e$ ]] || return 0
  local deep=yuv420p10le
  if $scaling; then
    say "$in has more than 8 bits; it is cut to 8, as --scale needs"
  elif is_y4m "$out" || pixel_format=$deep output_takes -pix_fmt +$deep; then
    pixel_format=$deep
    [[ ${video[pix_fmt]} =~ (9|10)[lb]e$ ]] || say "$in has more than 10 bits; it is cut to 10"
  else
    say "$in has more than 8 bits; it is cut to 8, as $out cannot hold more"
  fi
}

codecs_of() { probe -select_streams "$1" -show_entries stream=codec_name "file:$2"; }

# keep_streams KIND: as they are if the output can hold that, else converted, else not at all.
keep_streams() {
  local codecs codec options tries=(copy '')  # '' is the output's usual codec
  codecs=$(codecs_of "$1" "$in")
  [[ -n $codecs ]] || return 0
  [[ $1 != s ]] || tries+=(mov_text)  # mp4 has no usual one for subtitles
  [[ $codecs != *vorbis* || ${out,,} =~ \.(mkv|webm|og[gv])$ ]] || tries=('')  # elsewhere few players take it
  for codec in "${tries[@]}"; do
    options=(-map "1:$1" ${codec:+"-c:$1" "$codec"})
    # Some kinds of file take any stream, as mere data.
    if output_takes -i "file:$in" "${options[@]}" && [[ -n $(codecs_of "$1" "$(trial)") ]]; then
      encoder_options+=("${options[@]}")
      return
    fi
  done
}

choose_encoder_options() {
  local kind tag value
  if ! is_y4m "$in"; then
    encoder_options=("${ffmpeg_input[@]}" -map 0:v -map_metadata 1)
    for kind in a s t; do keep_streams $kind; done
    # Y4M does not carry the meaning of the colours: hand it over from the input.
    for tag in color_space:colorspace color_primaries:color_primaries color_transfer:color_trc; do
      value=${video[${tag%:*}]-}
      case $value in bt709 | smpte170m | bt2020* | smpte2084 | arib-std-b67) encoder_options+=("-${tag#*:}" "$value") ;; esac
    done
  fi
  encoder_options+=(-vf 'pad=ceil(iw/2)*2:ceil(ih/2)*2')  # most codecs take even sizes only
  case ${out,,} in
    *.avi | *.flv | *.m2ts | *.mpeg | *.mpg | *.mts | *.ts | *.wmv) encoder_options+=(-q:v 2) ;;  # the older codecs
    *) encoder_options+=(-crf 18) ;;
  esac
}

# What a file holds besides its video, a word on each line.
inventory() {
  probe -show_entries stream=codec_type:format_tags=title:chapter=start "file:$1" | sed -n '
    s/^codec_type=audio$/sound/p; s/^codec_type=subtitle$/subtitles/p; s/^codec_type=attachment$/attachments/p
    s/^TAG:title=.*/title/Ip; s/^start=.*/chapters/p' | sort -u
}

say_what_is_left_out() {
  local missing
  ! is_y4m "$in" || return 0
  missing=$(comm -23 <(inventory "$in") <([[ ! -f $out ]] || inventory "$out"))
  [[ -z $missing ]] || say "left out, as $out cannot hold them: ${missing//$'\n'/, }"
}

# ---- Whole or not at all ----

scratch=          # a folder for pipes, logs and trials
part_folder=      # beside the output; empty when that is a pipe or a device, and written directly
part=$out         # what is written
ffmpeg_jobs=()
signals=(HUP INT TERM)

clean_up() {
  trap '' "${signals[@]}"  # a second Ctrl-C must not stop this
  {
    kill $(jobs -p) || true
    kill -KILL "${ffmpeg_jobs[@]}" || true  # only asked, they would first finish their files
    wait
  } 2>/dev/null
  rm -rf "$scratch" "$part_folder"
}

fate() {
  if [[ -f $out ]]; then
    echo "$out is left as it was"
  elif [[ -e $out ]]; then
    echo "$out is incomplete"
  else
    echo "$out is not written"
  fi
}

give_up() { fail "$*; $(fate)"; }

on_signal() {
  clean_up
  [[ ! -t 2 ]] || echo >&2
  say "interrupted; $(fate)"
  trap - EXIT "$1"
  kill "-$1" $$
}

begin_output() {
  local signal
  trap clean_up EXIT
  for signal in "${signals[@]}"; do trap "on_signal $signal" $signal; done
  scratch=$(mktemp -d)
  [[ -f $out || ! -e $out ]] || return 0
  part_folder=$(mktemp -d "$(dirname "$(realpath -m "$out")")/run.XXXXXX.part" 2>/dev/null) ||
    give_up "cannot write into the folder of $out"
  part=$part_folder/${out##*/}
}

finish_output() {
  [[ -n $part_folder ]] || return 0
  [[ ! -f $out ]] || chmod --reference="$out" "$part"
  [[ ! -e $part ]] || mv -f "$part" "$(realpath -m "$out")"
  find "$part_folder" -mindepth 1 -exec mv -f -t "$part_folder/.." {} +  # some kinds, such as playlists, are several files
}

# ---- The conversion ----

# All three run in the background, since a shell that waits for a command in front puts off its signals.
run_programs() {
  local decoder= host encoder= decoded=/dev/null converted=$part host_in=$in
  local decoder_status=0 host_status=0 encoder_status=0
  if ! host_reads_input; then
    host_in=- decoded=$scratch/decoded
    mkfifo "$decoded"
    filters+=(setfield=prog)
    "${ffmpeg[@]}" "${ffmpeg_input[@]}" -map 0:V:0 -vf "$(IFS=, && echo "${filters[*]}")" -pix_fmt $pixel_format \
      -strict unofficial -f yuv4mpegpipe - >"$decoded" 2>"$scratch/decoder.log" &
    decoder=$! ffmpeg_jobs+=($!)
  fi
  if ! is_y4m "$out"; then
    converted=$scratch/converted
    mkfifo "$converted"
    "${ffmpeg[@]}" -f yuv4mpegpipe -i - "${encoder_options[@]}" "file:$part" <"$converted" 2>"$scratch/encoder.log" &
    encoder=$! ffmpeg_jobs+=($!)
  fi
  "$programs/zod_host" "${host_options[@]}" "$host_in" - <"$decoded" >"$converted" &
  host=$!

  wait $host || host_status=$?
  [[ -z $encoder ]] || wait $encoder || encoder_status=$?
  [[ -z $decoder ]] || wait $decoder || decoder_status=$?
  ffmpeg_jobs=()

  # One failure brings on the others, through the pipes: name the first.
  # The encoder does not count it as one when the last bytes find no room.
  if [[ -n $encoder ]] && ! grep -q '^pipe:' "$scratch/encoder.log"; then
    cat "$scratch/encoder.log" >&2
    if ((encoder_status != 0)) || grep -qE 'Error (writing trailer|closing file)' "$scratch/encoder.log"; then
      give_up "ffmpeg cannot write $out"
    fi
  fi
  if [[ -n $decoder ]] && ! grep -q 'Broken pipe' "$scratch/decoder.log"; then
    tail -n 5 "$scratch/decoder.log" >&2
    ((decoder_status == 0)) || give_up "ffmpeg cannot read $in"
    [[ ! -s $scratch/decoder.log ]] || say "$in is damaged; ffmpeg has read what it could"
  fi
  ((host_status == 0 && encoder_status == 0 && decoder_status == 0)) || give_up "the conversion failed"
}

convert_video() {
  begin_output
  is_y4m "$out" || output_takes || give_up "ffmpeg writes no video to a file that ends in .${out##*.}"
  examine_input
  choose_filters
  choose_depth
  is_y4m "$out" || choose_encoder_options
  run_programs
  finish_output
  say_what_is_left_out
}
