# The part of ./run for videos that need ffmpeg:   $in -> decoder -> zod_host -> encoder -> $out
# A Y4M clip needs no decoder or encoder, as a rule. `convert_video`, at the end, has the steps in their order.
# "file:" keeps ffmpeg from taking a name for an address.

export LC_ALL=C  # numbers have a decimal point

ffmpeg=(ffmpeg -nostdin -loglevel error -y)
search=()  # options for whoever lists or reads the input's streams

declare -A video=()  # ffprobe's properties of the input's video stream, and a few of the whole
frame_rate=          # at which the input is read
filters=()           # of the decoder
frame_limit=()       # of the decoder too
pixel_format=yuv420p
matrix=              # of the colours, as far as it is known
quality=(-crf 18 -q:v 2)  # each encoder heeds the one that it knows
encoder_options=()
# A reader of a transport stream starts its clock at the first of the streams that it uses, and sets it anew where the
# picture or sound jumps. So all readers also read the picture and the sound that the encoder keeps; else these would
# fall out of step.
decoder_also_reads=()
encoder_also_reads=()
# What the output is to hold: names of the input's inventory, and those that the same things have in the output's.
declare -A kept=([video]=video [title]=title [chapters]=chapters)

probe() { ffprobe -loglevel quiet -of default=noprint_wrappers=1 "$@"; }

# ---- The input ----

# packets_of FILE: a line "TIME,DURATION,SIZE,POSITION" for each packet of its video, and empty ones. It is the time of
# decoding: AVIs with B-frames do not say when a frame is shown, and the distances are the same.
packets_of() {
  ffprobe -loglevel error -select_streams V:0 -show_entries packet=dts_time,duration_time,size,pos \
    -of csv=print_section=0 "file:$1"
}

# ffmpeg would take what there is for the whole. Leaves the video's packets in $scratch/packets.
is_cut_off() {
  packets_of "$in" >"$scratch/packets" 2>"$scratch/probe.log" || true
  if is_y4m "$in"; then
    awk -F, -v bytes="$(stat -Lc %s "$in")" '{ end = $3 + $4 } END { exit end == bytes }' "$scratch/packets"
  else
    grep -qE 'partial file|ended prematurely|moov atom not found' "$scratch/probe.log"
  fi
}

examine_input() {
  local key value
  [[ -f $in ]] || return 0  # a pipe can be read only once
  while IFS='=' read -r key value; do
    [[ -z $key ]] || video[$key]=$value
  done < <(probe -select_streams V:0 -show_entries stream:format=duration,format_name,start_time "file:$in")
  # DVDs do not list their streams: subtitles show when the first ones come.
  [[ ${video[format_name]-} != mpeg ]] || search=(-probesize 200M -analyzeduration 200M)
  ! host_reads_input || return 0
  ! is_cut_off || give_up "$in is cut off"
  [[ -n ${video[width]-} ]] || give_up "ffmpeg finds no video in $in"
}

# decode_middle OPTION...: from a key frame near the input's middle on, since a recording can begin otherwise.
decode_middle() {
  local middle  # raw streams have no duration, and cannot be sought in
  middle=$(awk '/^[0-9]/ { print $1 / 2 }' <<<"${video[duration]-}")
  "${ffmpeg[@]}" ${middle:+-noaccurate_seek -ss "$middle"} -i "file:$in" -map 0:V:0 "$@" - 2>/dev/null
}

is_interlaced() {
  [[ ${video[field_order]-} == [tb][tb] ]] ||
    grep -qa '^YUV4MPEG2.* I[tb]' < <(decode_middle -frames:v 1 -fps_mode passthrough -pix_fmt yuv420p -f yuv4mpegpipe)
}

# Prints how many moments the fields of a frame show, and how long it lasts. Many films are marked as interlaced too:
# there, much more changes from frame to frame than between the fields of one.
examine_fields() {
  local change=lavfi.signalstats.YDIF
  decode_middle -frames:v 200 -vf "bwdif=mode=send_field,signalstats,metadata=print:key=$change:file=-" -f null |
    awk -F '[:=]' '
      /pts_time/ { if (fields++) total += gaps[fields] = $NF - last; last = $NF }
      /YDIF/ && fields > 1 { sum[fields % 2] += $NF }
      END {
        # The mean gap between fields, less those where the recording itself has one.
        for (i in gaps) if (gaps[i] < 2 * total / (fields - 1)) { usual += gaps[i]; ++count }
        print (sum[0] < sum[1] * 0.8 ? 1 : 2), (count ? 2 * usual / count : 0)
      }'
}

# Prints the rate that most of the input shows; nothing for one frame. ffmpeg would take the highest, or the header's.
usual_rate() {
  # The rates over four gaps: there, jitter cancels out, and so do the two and three fields of films on DVDs.
  awk -F, -v frame_time="$frame_time" '
    NF >= 4 {
      # DVDs give few packets a time. With B-frames those that lead have none, and overlap with the next.
      now = $1 == "N/A" ? now + $2 : $1
      # A recording may set its clock anew, and nothing moves in a picture that stands for long.
      if ($1 != "N/A" && !timed++ || now < last || now > last + 10) count = 0
      if (count && now < last + frame_time * 0.6) next  # the second field of a frame can be a packet of its own
      if (count > 3 && now > time[count - 4]) print 4 / (now - time[count - 4])
      time[count++] = last = now
    }
    END { if (count < 5 && now > time[0]) print (count - 1) / (now - time[0]) }' "$scratch/packets" | sort -g |
    awk -v stated="${video[r_frame_rate]}" -v moments="${moments:-1}" '
      function near(a, b, share) { return a > b * (1 - share) && a < b * (1 + share) }
      { rates[count++] = $1; seconds += 1 / $1 }
      END {
        if (!count) exit
        # A recording that stalled goes on with a burst: the frames that came meanwhile, one a millisecond or so.
        while (rates[count - 1] > 250 && rates[count - 1] > 4 * count / seconds) --count
        slow = 0
        while (rates[slow] < count / seconds * 0.85) ++slow  # at these, frames would be lost
        rate = rates[slow + int((count - slow) * 0.7)]
        split(stated, terms, "/")
        if (!near(rate * terms[2], terms[1], 0.03)) {
          for (i = slow; i < count; ++i) if (near(rates[i], rate, 0.15)) { ++alike; span += 1 / rates[i] }
          rate = alike / span
          whole = int(rate + 0.5)
          is_whole = near(rate, whole, 0.003 + 0.2 / count)  # a short video shows its rate less exactly
          ntsc = is_whole && terms[2] == 1001
          terms[1] = ntsc ? whole * 1000 : sprintf("%.3g", is_whole ? whole : rate)
          terms[2] = ntsc ? 1001 : 1
        }
        print terms[1] * moments (terms[2] == 1 ? "" : "/" terms[2])
      }'
}

# Many GIFs and screen recordings end on a picture that stands for long. Behind a filter, ffmpeg 5 shows that for one
# frame only, unless another comes when its time is over. `tpad` adds that one, and the limit cuts it away again: it
# leaves as much as the file says that it lasts, since a broken packet can name hours.
hold_last_picture() {
  local frames
  frames=$(awk -F, -v rate="$frame_rate" -v start="${video[start_time]}" -v seconds="${video[duration]}" '
    $1 != "N/A" && $2 + 0 > 0 {
      if (timed++ && $1 < last) joined = 1  # the length that such a file names is only that of its last part
      last = $1 + 0
      stands = $2
    }
    END {
      split(rate "/1", terms, "/")
      rate = terms[1] / terms[2]
      if (seconds + 0 <= last - start) seconds = last - start + stands  # not known, or wrong
      # ffmpeg would count a last frame as left out if it cut more than a tenth of it.
      if (!joined && stands * rate > 2.5) print int(seconds * rate + 0.9)
    }' "$scratch/packets")
  [[ -n $frames ]] || return 0
  filters+=(tpad=stop=1:stop_mode=clone)
  frame_limit=(-frames:v "$frames")
}

choose_filters() {
  local moments= frame_time=  # what examine_fields says of an interlaced input
  ! host_reads_input || return 0
  ! is_interlaced || read -r moments frame_time < <(examine_fields)
  frame_rate=$(usual_rate)
  if [[ $moments == 2 && -n $frame_rate ]]; then
    filters+=(bwdif=mode=send_field)
    say "$in is interlaced; it is deinterlaced first, and read at $frame_rate frames/s, one for each field"
  elif [[ -n $moments ]]; then
    filters+=(bwdif=mode=send_frame)
    say "$in is interlaced; it is deinterlaced first"
  fi
  hold_last_picture
}

# ---- The output ----

trial_seconds=10
trial() { echo "$scratch/trial.${out##*.}"; }

# output_takes OPTION...: whether ffmpeg writes this kind of file with these options, tried on a blank picture.
output_takes() {
  "${ffmpeg[@]}" -f lavfi -i "color=size=176x144:duration=0.04,format=$pixel_format" "$@" -t $trial_seconds \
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

is_rgb() { [[ $1 =~ rgb|bgr|gbr|pal8 ]]; }

# usual_matrix WIDTH HEIGHT: what players take for the matrix of colours that do not name it.
usual_matrix() { (($1 > 1024 || $2 > 576)) && echo bt709 || echo smpte170m; }

choose_colours() {
  local usual
  [[ -n ${video[pix_fmt]-} ]] || return 0
  usual=$(usual_matrix "${video[width]}" "${video[height]}")
  matrix=${video[color_space]#unknown}
  if is_rgb "${video[pix_fmt]}"; then
    matrix=$usual
    filters+=("scale=out_color_matrix=$matrix")
  elif $scaling; then
    matrix=${matrix:-$usual}
  fi
}

# inventory FILE: a line "INDEX CODEC NAME" for each stream, such as "2 aac sound 2", and "- - title", "- - chapters".
inventory() {
  local stream=stream=index,codec_name,codec_type,codec_tag_string:stream_disposition=attached_pic
  probe "${search[@]}" -of compact=nokey=1 -show_entries "$stream:chapter=start:format_tags=title" "file:$1" |
    awk -F'|' '
      BEGIN { word["audio"] = "sound"; word["subtitle"] = "subtitles" }
      $1 == "stream" && $6 ~ /^[01]$/ && !($4 == "data" && $5 == "text") {  # mp4 keeps its chapters in such data
        name = $6 == 1 ? "cover art" : $4 in word ? word[$4] : $4
        print $2, $3, name (count[name]++ ? " " count[name] : "")
      }
      $1 == "chapter" && !chapters++ { print "- - chapters" }
      $1 == "format" && $2 != "" { print "- - title" }'
}

names_in() { inventory "$1" | cut -d' ' -f3-; }

# first_time STREAMS: that of the first packet in any of them.
first_time() {
  probe "${search[@]}" -of csv=p=0 -select_streams "$1" -read_intervals '%+#1' -show_entries packet=pts_time "file:$in"
}

# reach_sound INDEX: makes the trials last until it has begun, or some kinds of file would leave it out.
reach_sound() {
  trial_seconds=$(first_time "$1" | awk -v seconds="$trial_seconds" -v start="${video[start_time]}" '
      $1 - start + 10 > seconds { seconds = $1 - start + 10 }
      END { print seconds }')
}

# keep_stream INDEX CODEC NAME: as it is if the output can hold that, else converted, else not at all.
keep_stream() {
  local kind=${3% [0-9]*} reader=1 type name try options tries=('-c:N copy' '')  # '' is the output's usual codec
  case $kind in
    sound)
      type=a tries+=('-filter:N aformat=channel_layouts=mono|stereo|3.0|quad|5.0|5.1|6.1|7.1')  # not 5.1(side)
      reach_sound "$1"
      ;;
    subtitles)
      type=s tries+=('-c:N mov_text')  # mp4 has no usual one
      [[ $2 == dvb_teletext ]] || reader=own  # teletext is sent all the time
      ;;
    attachment) type=t ;;
    *) return 0 ;;
  esac
  [[ $2 != vorbis || ${out,,} =~ \.(mkv|webm|og[gv])$ ]] || tries=('')  # elsewhere few players take it
  name=$kind
  ((count[$kind] == 0)) || name+=" $((count[$kind] + 1))"
  for try in "${tries[@]}"; do
    options="${chosen[$kind]} -map $reader:$1 ${try/N/$type:${count[$kind]}}"
    # Some kinds of file take any stream, as mere data.
    if output_takes "${search[@]}" -i "file:$in" -map 0:v ${options//own:/1:} &&
      grep -qxF "$name" <<<"$(names_in "$(trial)")"; then
      chosen[$kind]=$options
      kept[$3]=$name
      ((++count[$kind]))
      return
    fi
  done
}

# Most codecs take even sizes only. `pad` would leave the new edge black, and the old one with it, since both share
# their colour. So where the size can be odd, if only once it is enlarged, the luma alone has its edge repeated.
make_size_even() {
  if ((${video[width]:-0} % 4 == 0 && ${video[height]:-0} % 4 == 0)); then  # a pipe's size is not known
    echo 'pad=ceil(iw/2)*2:ceil(ih/2)*2'
  else
    echo "format=$pixel_format,extractplanes=y+u+v[y][u][v]
      ;[y]pad=iw+1:ih+1,fillborders=right=1:bottom=1:mode=smear,crop=trunc(iw/2)*2:trunc(ih/2)*2[y]
      ;[y][u][v]mergeplanes=0x001020:$pixel_format"
  fi
}

choose_encoder_options() {
  local index codec name timed first also reader=1 beside=() picture hevc
  # For each kind of stream its options so far, and how many the output has.
  local -A chosen=([sound]= [subtitles]= [attachment]=) count=([sound]=0 [subtitles]=0 [attachment]=0)
  if ! is_y4m "$in"; then
    while read -r index codec name; do keep_stream "$index" "$codec" "$name"; done < <(inventory "$in")
    timed=${chosen[sound]}${chosen[subtitles]}
    first=($(sed -E 's/-map own:\S+( -c:\S+ \S+)?//g' <<<"$timed"))  # what the first reader reads
    ((${#first[@]} == 0)) || decoder_also_reads=("${first[@]/#1:/0:}" -c:s copy -frames 1 -f null /dev/null)
    ((video[width] == 0)) || encoder_also_reads=(-map 1:V:0)  # ffmpeg copies none whose size it does not know yet
    encoder_options=("${search[@]}" -i "file:$in")
    # For the next line of subtitles ffmpeg reads on, however far, and writes all that it meets on the way. So each have
    # a reader of their own, or the sound would stand in the file long before its pictures. Of the sound, that reads
    # only what needs no decoder.
    also=("${encoder_also_reads[@]}" $(grep -oE -- '-map 1:\S+ -c:\S+ copy' <<<"$timed" || true))
    while [[ $timed == *own:* ]]; do
      timed=${timed/own:/$((++reader)):}
      encoder_options+=("${search[@]}" -i "file:$in")
      beside+=("${also[@]/#1:/$reader:}" -c copy -f framecrc /dev/null)
    done
    encoder_options+=("${beside[@]}" -map 0:v $timed ${chosen[attachment]} -map_metadata 1)
    # Sound that was cut away from an mp4 is still in there, and other kinds of file would not hide it. Matroska does if
    # ffmpeg knows its length, as version 9 does: players would skip as much of the rest if it were left out.
    if [[ ! ${out,,} =~ \.(m4v|mov|mp4)$ ]] && first_time a | awk '$1 + 0 < -0.1 { cut = 1 } END { exit !cut }' &&
      [[ ! ${out,,} =~ \.(mkv|webm)$ ||
        ! $(probe -select_streams a -show_entries stream=initial_padding "file:$in") =~ =[0-9]{4} ]]; then
      encoder_options+=(-copypriorss 0)
    fi
  fi
  picture=$(make_size_even)
  if [[ -n ${video[pix_fmt]-} ]]; then  # Y4M does not carry the meaning of the colours: hand it over from the input
    picture+=,setparams=colorspace=${matrix:-unknown}
    picture+=:color_primaries=${video[color_primaries]}:color_trc=${video[color_transfer]}
  fi
  encoder_options+=(-vf "${picture//reserved/unknown}")
  case ${out,,} in
    *.og[gv]) encoder_options+=(-q:v 10) ;;  # here and in the next, more is better
    *.webp) encoder_options+=(-q:v 75) ;;
    *) encoder_options+=("${quality[@]}") ;;
  esac
  # Hardly any phone, television or browser plays the H.264 of 10 bits that ffmpeg would write, so it does only if it
  # has no libx265. With open groups of pictures, some are missing after a jump.
  if [[ $pixel_format == yuv420p10le && ${out,,} =~ \.(m4v|mkv|mov|mp4)$ ]]; then
    hevc=(-c:v libx265 -preset fast -x265-params open-gop=0:log-level=none)
    [[ ${out,,} == *.mkv ]] || hevc+=(-tag:v hvc1)  # Apple's players refuse the usual one
    [[ ${out,,} != *.m4v ]] || hevc+=(-f mp4)       # else ffmpeg takes no HEVC there
    ! output_takes "${hevc[@]}" -pix_fmt +$pixel_format || encoder_options+=("${hevc[@]}")
  fi
}

# ---- What came out otherwise than it went in, or was planned ----

# The host program reads even streams, so ffmpeg repeats frames of an uneven one, or leaves them out.
say_what_frames_differ() {
  local key value
  local -A count=()
  [[ -f $scratch/read ]] || return 0
  while IFS='=' read -r key value; do count[$key]=$value; done <"$scratch/read"
  ((count[drop_frames] == 0)) || say "frames left out, as $in is read at $frame_rate frames/s: ${count[drop_frames]}"
  ((count[dup_frames] * 50 < count[frame])) ||
    say "repeats in gaps and slower stretches of $in, which stay as uneven as they are: ${count[dup_frames]}"
}

# Some kinds of file hold only certain rates.
say_what_times_differ() {
  local difference
  ! is_y4m "$out" || return 0
  while read -r difference; do say "$out $difference"; done < <(
    packets_of "$out" 2>/dev/null | awk -F, -v frame_time="$(sed -n 's/^#tb 0: //p' "$scratch/plan")" \
      -v frames_read="$(sed -n 's/^frame=//p' "$scratch/read" 2>/dev/null | tail -n 1)" -v rate_read="$frame_rate" '
      function differ(a, b, most) { return a > b + most || b > a + most }
      function number(fraction, terms) { split(fraction "/1", terms, "/"); return terms[1] / terms[2] }
      /^-?[0-9]/ { if (!frames++) first = $1; last = $1 }
      END {
        if (last <= first) exit
        rate = 1 / number(frame_time)
        # Some kinds have a gap behind the first frame, or do not say when the first ones are decoded.
        if (differ(frames - 1, (last - first) * rate, 2 + frames * 0.03))
          printf "has %.4g frames/s instead of %.4g\n", (frames - 1) / (last - first), rate
        seconds = rate_read ? frames_read / number(rate_read) : last - first
        if (differ(last - first, seconds, 0.5 + 4 / rate))
          printf "lasts %.1f s instead of %.1f\n", last - first, seconds
      }'
  )
}

say_what_colours_differ() {
  local width height format written
  IFS=, read -r width height format written < <(
    probe -of csv=p=0 -select_streams V:0 -show_entries stream=width,height,pix_fmt,color_space "file:$out") || true
  if [[ -n $matrix && $written == unknown && ${matrix/bt470bg/smpte170m} != "$(usual_matrix "$width" "$height")" ]] &&
    ! is_rgb "$format"; then
    say "$out cannot tell players that its colours are of the kind $matrix; they may look slightly off"
  fi
}

say_what_is_left_out() {
  local name names= lost= other=
  ! is_y4m "$in" || return 0
  if [[ -f $out ]]; then
    names=$(names_in "$out") || true
  elif ! is_y4m "$out"; then
    names=$(printf '%s\n' "${kept[@]}")  # a pipe cannot be read again
  fi
  while read -r name; do
    ! grep -qxF "${kept[$name]-not kept}" <<<"$names" || continue
    case $name in
      video) ;;  # ffprobe does not know all that ffmpeg writes
      video* | 'cover art'* | data*) other+=", $name" ;;
      *) lost+=", $name" ;;
    esac
  done < <(names_in "$in")
  [[ -z $lost ]] || say "left out, as $out cannot hold them: ${lost:2}"
  [[ -z $other ]] || say "left out, as only one video is converted, with its sound and subtitles: ${other:2}"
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
    # ffmpeg writes a Y4M of more than 8 bits wrongly if its width is odd.
    [[ $pixel_format == yuv420p ]] || ((video[width] % 2 == 0)) || filters+=("$(make_size_even)")
    "${ffmpeg[@]}" "${search[@]}" -i "file:$in" -map 0:V:0 -vf "$(IFS=, && echo "${filters[*]}")" \
      ${frame_rate:+-r "$frame_rate"} "${frame_limit[@]}" -pix_fmt $pixel_format -strict unofficial -f yuv4mpegpipe \
      -progress "$scratch/read" - "${decoder_also_reads[@]}" >"$decoded" 2>"$scratch/decoder.log" &
    decoder=$! ffmpeg_jobs+=($!)
  fi
  if ! is_y4m "$out"; then
    converted=$scratch/converted
    mkfifo "$converted"
    # Without a probe, 119.88 frames/s stay so and do not become 120. The second output describes the first frame. It
    # ends by time: with -frames, ffmpeg 5 would go on reading for it, and write all pictures before the sound.
    "${ffmpeg[@]}" -f yuv4mpegpipe -fpsprobesize 0 -i - "${encoder_options[@]}" "file:$part" \
      -map 0:v "${encoder_also_reads[@]}" -c copy -t 0.001 -f framecrc "$scratch/plan" \
      <"$converted" 2>"$scratch/encoder.log" &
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
  if [[ -n $encoder ]] && ! grep -qE '^pipe:|input file -\.$' "$scratch/encoder.log"; then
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
  # ffmpeg refuses -crf if none of its encoders knows it.
  is_y4m "$out" || output_takes "${quality[@]}" || { quality=(-q:v 2) && output_takes; } ||
    give_up "ffmpeg writes no video to a file that ends in .${out##*.}"
  examine_input
  choose_filters
  choose_depth
  choose_colours
  is_y4m "$out" || choose_encoder_options
  run_programs
  finish_output
  say_what_frames_differ
  if [[ -f $out ]]; then
    say_what_times_differ
    say_what_colours_differ
  fi
  say_what_is_left_out
}
