import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { YT_DLP_NAME } from '../../src/service/io/url/ytDlpCopy.ts';

/** Videos by their ids. Any other id is a talk that downloads well. */
export const VIDEOS = {
  talk: 'aTalk000000',
  live: 'live0000000',
  long: 'long0000000',
  gone: 'gone0000000',
  blocked: 'blocked0000',
  /** Only an updated program reads it. */
  changed: 'changed0000',
  huge: 'huge0000000',
  /** Its extraction fills the disk. */
  filling: 'filling0000',
  /** Its extraction never ends, and has a child that takes no polite signal. */
  endless: 'endless0000',
};

const scriptFor = (folder: string, sound: string) => `#!/bin/sh
echo "$0 $*" >> '${folder}/calls'
fail() { echo "ERROR: $1" >&2; exit 1; }
case "$*" in
  *--update-to*) echo '# updated' >> "$0"; exit ;;
  *${VIDEOS.gone}) fail 'Video unavailable' ;;
  *${VIDEOS.blocked}) fail 'Sign in to confirm you are not a bot' ;;
  *${VIDEOS.changed}) grep -q '^# updated' "$0" || fail 'Unable to extract' ;;
esac
case "$*" in
  *--dump-single-json*${VIDEOS.live}) echo '{"is_live": true}'; exit ;;
  *--dump-single-json*${VIDEOS.long}) echo '{"duration": 21601}'; exit ;;
  *--dump-single-json*) echo '{"title": "A talk", "duration": 21600}'; exit ;;
  *${VIDEOS.filling}) fail 'unable to write data: [Errno 28] No space left on device' ;;
  *${VIDEOS.huge}) echo '[download] File is larger than max-filesize. Aborting.'; exit ;;
esac
all=$*
while [ "$1" != -o ]; do shift; done
base=\${2%.*}
echo scratch > "$base.webm.part"
echo step > "$base.f140.m4a"
case "$all" in *${VIDEOS.endless}) (trap '' TERM; exec sleep 600) & echo $! > '${folder}/child' ;; esac
printf '[download]   3.0%% of 1MiB\\n[download]  42.3%% of 1MiB\\n'
wait
cp '${sound}' "$base.m4a"
`;

/** Lays a stand-in for yt-dlp into a folder of programs. It gives every video this sound. */
export function playYtDlp(folder: string, sound: string) {
  const program = join(folder, YT_DLP_NAME);
  const read = (name: string) =>
    existsSync(join(folder, name)) ? readFileSync(join(folder, name), 'utf8').trim() : '';
  mkdirSync(folder, { recursive: true });
  writeFileSync(program, scriptFor(folder, sound), { mode: 0o755 });
  return {
    program,
    /** Each with the program's path and its arguments. */
    calls: () => read('calls').split('\n').filter(Boolean),
    /** False also for one that has ended and that nobody has waited for. */
    isChildRunning: () => existsSync(`/proc/${read('child')}/exe`),
  };
}
