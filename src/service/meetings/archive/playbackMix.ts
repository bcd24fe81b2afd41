import {
  type ArchivedSession,
  type ArchivedTrack,
  earliestStart,
  secondsBetween,
  tracksOf,
} from '../../../shared/meetings/audioMeta.ts';
import { rawInput, SEEKABLE } from './ffmpeg.ts';
import { DEFAULT_SAMPLE_RATE } from './metaFile.ts';

type Tracks = ArchivedSession['tracks'];

const PLAYBACK_BITRATE = '64k';
const PLAYBACK_SAMPLE_RATE = 24_000;
const ENCODED = ['-ac', '1', '-c:a', 'aac', '-b:a', PLAYBACK_BITRATE];
/** Speech on the call turns the microphone down by about 30 dB; the call's background noise does not. */
const DUCK_FILTER = 'sidechaincompress=threshold=0.015:ratio=20:attack=5:release=300:level_sc=8:makeup=1';

/** Milliseconds. The later track waits, so that nothing is cut. */
export function trackDelays({ system, mic }: Tracks): { system: number; mic: number } {
  const lead = Math.round(secondsBetween(system?.startedAt ?? null, mic?.startedAt ?? null) * 1000);
  return { system: Math.max(0, -lead), mic: Math.max(0, lead) };
}

/** Where a session's playback lies on its note's timeline. */
export function sessionPlacement(session: Pick<ArchivedSession, 'tracks'>, origin: number | null) {
  const start = earliestStart(session);
  const ends = tracksOf(session).map(
    ([, track]) => secondsBetween(start, track.startedAt) + track.durationSeconds,
  );
  return { offsetSeconds: secondsBetween(origin, start), durationSeconds: Math.max(0, ...ends) };
}

/** A microphone hears the loudspeakers, so mixed as they are, every voice of the call would sound twice. */
export function buildPlaybackArgs(tracks: Tracks, output: string, rawRate = DEFAULT_SAMPLE_RATE): string[] {
  const input = ({ format, path }: ArchivedTrack) =>
    format === 's16le' ? rawInput(path, rawRate) : ['-i', path];
  const { system, mic } = tracks;
  if (system && mic) {
    const mix = ['-filter_complex', mixGraph(tracks), '-map', '[out]'];
    return [...input(system), ...input(mic), ...mix, ...ENCODED, ...SEEKABLE, output];
  }
  const only = system ?? mic;
  if (!only) throw new Error('No track to build playback from');
  return [...input(only), ...(only.format === 'm4a' ? ['-c', 'copy'] : ENCODED), ...SEEKABLE, output];
}

function mixGraph(tracks: Tracks): string {
  const delays = trackDelays(tracks);
  const placed = (delay: number) =>
    `aresample=${PLAYBACK_SAMPLE_RATE},aformat=channel_layouts=mono,adelay=${delay}:all=1`;
  return [
    `[0:a]${placed(delays.system)},asplit=2[sys][key]`,
    // The compressor ends with its shorter input, and the microphone may go on after the call.
    '[key]apad[keypad]',
    `[1:a]${placed(delays.mic)}[mic]`,
    `[mic][keypad]${DUCK_FILTER}[duck]`,
    '[sys][duck]amix=inputs=2:duration=longest:normalize=0[out]',
  ].join(';');
}
