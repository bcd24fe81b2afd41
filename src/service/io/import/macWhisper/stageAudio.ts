import { constants, copyFile, link, mkdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { detailsOf } from '../../../../shared/codedError.ts';
import { runProgram } from '../../../core/processes/runProgram.ts';
import { runFfmpeg, SEEKABLE } from '../../../meetings/archive/ffmpeg.ts';
import type { StagedSession } from '../../../meetings/archive/meetingAudioArchive.ts';
import { getFFmpegPath, outsideInput } from '../../../speech/audio/ffmpegUtils.ts';
import type { LocatedTrack, PlannedItem } from './libraryItem.ts';

/** Another volume, a file system without links, or too many of them. */
const CANNOT_LINK = new Set<unknown>(['EXDEV', 'EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'EMLINK']);

/** A link costs no room, and deleting the note leaves the library's file. Nothing ever writes to an archived track. */
const linkOrCopy = (source: string, target: string): Promise<void> =>
  link(source, target).catch((failure) => {
    if (!CANNOT_LINK.has(detailsOf(failure).code)) throw failure;
    return copyFile(source, target, constants.COPYFILE_FICLONE);
  });

/** Reads only the header. */
async function probeDuration(path: string, signal: AbortSignal): Promise<number> {
  const ffmpeg = getFFmpegPath();
  if (!ffmpeg) throw new Error('FFmpeg not found');
  const { stderr } = await runProgram(ffmpeg, ['-hide_banner', ...outsideInput(path)], { signal });
  const clock = /^ {2}Duration: (\d+):(\d+):([\d.]+)/m.exec(stderr);
  if (!clock) throw new Error('No duration in the file header');
  return clock.slice(1).reduce((seconds, part) => seconds * 60 + Number(part), 0);
}

async function stageTrack({ path, extension }: LocatedTrack, dir: string, kind: string, signal: AbortSignal) {
  const [file, partial] = [`${kind}.m4a`, join(dir, `.${kind}.partial.m4a`)];
  if (extension === 'm4a') await linkOrCopy(path, join(dir, file));
  else {
    await runFfmpeg(
      getFFmpegPath(),
      [...outsideInput(path), '-vn', '-ac', '1', '-c:a', 'aac', '-b:a', '64k', ...SEEKABLE, partial],
      signal,
    );
    await rename(partial, join(dir, file));
  }
  const durationSeconds = await probeDuration(join(dir, file), signal);
  if (!(durationSeconds > 0)) throw new Error(`Empty ${kind} track`);
  return { file, format: 'm4a' as const, durationSeconds };
}

/** Lays an item's tracks into a new folder as the archive takes them. A single recording is a microphone's. */
export async function stageAudio(
  { kind, tracks, startedAt }: PlannedItem,
  dir: string,
  signal: AbortSignal,
): Promise<StagedSession> {
  const staged: StagedSession = {
    startedAt,
    tracks: {},
    // The pass only gives these words their speakers. Where the library has none, it writes its own.
    text: { by: 'import', isWhole: true },
    ...(kind !== 'meeting' && { systemAudio: 'none' as const }),
  };
  await mkdir(dir, { recursive: true, mode: 0o700 });
  for (const track of tracks) {
    signal.throwIfAborted();
    const as = track.name === 'single' ? 'mic' : track.name;
    staged.tracks[as] = { ...(await stageTrack(track, dir, as, signal)), startedAt };
  }
  return staged;
}
