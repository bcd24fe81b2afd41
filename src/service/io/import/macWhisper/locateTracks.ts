/*
 * Finds the audio file for each track that a recording should have. locateItemAudio asks
 * locateTrack for each of them, which looks up the media row's file first and the older folder
 * second. resolveInside follows links and checks the result against the base folder. Each track
 * ends either as a located file or as a problem with its reason.
 */
import { realpathSync, statSync } from 'node:fs';
import { extname, join, sep } from 'node:path';
import { detailsOf } from '../../../../shared/codedError.ts';
import type { LibraryPaths } from './library.ts';
import type {
  AudioProblem,
  LibraryItem,
  LocatedTrack,
  MediaRow,
  Recording,
  TrackName,
} from './libraryItem.ts';

type Lookup = { path: string; size: number } | 'unsafe-path' | 'missing-file';

/**
 * Refuses separators, control characters and a leading dot, so `..` cannot climb out of a folder.
 */
const isPlainBasename = (name: unknown): name is string =>
  typeof name === 'string' && /^(?!\.)[^/\\\p{Cc}]{1,255}$/u.test(name);

/** Nothing outside of the library's media folders is ever opened, wherever a name or a link leads. */
function resolveInside(base: string, ...names: unknown[]): Lookup {
  if (!names.every(isPlainBasename)) return 'unsafe-path';
  try {
    const path = realpathSync(join(base, ...names));
    // The separator matters: without it a sibling such as `ExternalMedia2` would pass as lying
    // inside `ExternalMedia`.
    if (!path.startsWith(realpathSync(base) + sep)) return 'unsafe-path';
    const file = statSync(path);
    return file.isFile() ? { path, size: file.size } : 'missing-file';
  } catch (failure) {
    return detailsOf(failure).code === 'ENOENT' ? 'missing-file' : 'unsafe-path';
  }
}

/** "2026-03-04, 09.30.00 (Zoom)", in local time. */
export function recordedMeetingFolderName(stoppedAt: number, appName: string): string {
  // Shifts the time by the zone's offset, so that toISOString, which prints UTC, shows the local
  // clock. At UTC+1 the offset is -60, and 08:30 UTC becomes 09:30.
  const wallTime = new Date(stoppedAt - new Date(stoppedAt).getTimezoneOffset() * 60_000).toISOString();
  return `${wallTime.slice(0, 10)}, ${wallTime.slice(11, 19).replaceAll(':', '.')} (${appName})`;
}

function locateTrack(
  name: TrackName,
  media: MediaRow | null,
  { endedAt, appName }: Recording,
  paths: LibraryPaths,
): LocatedTrack | AudioProblem {
  const lookups: Lookup[] = media?.filename ? [resolveInside(paths.externalMedia, media.filename)] : [];
  if (endedAt !== null && isPlainBasename(appName)) {
    const file = `${name === 'mic' ? 'Microphone' : appName}.m4a`;
    lookups.push(resolveInside(paths.recordedMeetings, recordedMeetingFolderName(endedAt, appName), file));
  }
  // One good file is enough, whatever the other lookup gave. Only without one does an unsafe path
  // outrank a missing file.
  const found = lookups.find((lookup) => typeof lookup === 'object');
  if (found)
    return { name, ...found, extension: (media?.extension || extname(found.path).slice(1)).toLowerCase() };
  if (lookups.includes('unsafe-path')) return { track: name, reason: 'unsafe-path' };
  return { track: name, reason: media?.filename ? 'missing-file' : 'no-media-row' };
}

export function locateItemAudio(recording: Recording, paths: LibraryPaths): LibraryItem {
  const found = recording.media.map(([name, media]) => locateTrack(name, media, recording, paths));
  return {
    ...recording,
    tracks: found.filter((track) => 'path' in track),
    audioProblems: found.filter((track) => 'reason' in track),
  };
}
