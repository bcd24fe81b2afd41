import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { ArchivedTrack, RecordedText, TrackGap } from '../../../shared/meetings/audioMeta.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { LogMeetingEvent } from '../capture/records.ts';
import { encodePcmToM4a } from './ffmpeg.ts';
import { type ClaimedSession, duplicateFile, publishFile, removeQuietly } from './sessionFiles.ts';

/** A track as it was captured: bare 16-bit samples of one channel. */
export interface RawTrack {
  pcmPath: string;
  startedAt?: number | null;
  gaps?: TrackGap[];
  systemAudio?: 'none';
  text?: RecordedText | undefined;
  callEndedAt?: number | undefined;
}

export type RawTracks = Partial<Record<MeetingTrackKind, RawTrack | null>>;

export type KeptTrack = Omit<ArchivedTrack, 'path'>;

export interface Keeping {
  noteId: number;
  session: ClaimedSession;
  sampleRate: number;
  /** Ends the encoding; the samples are then kept as they are. */
  signal?: AbortSignal | undefined;
  getFFmpegPath(): string | null;
  log: LogMeetingEvent;
  logger: Logger;
}

/** Puts a raw track into its session's folder, and leaves the raw file where it is. Null when it holds nothing. */
export async function keepTrack(
  track: MeetingTrackKind,
  raw: RawTrack | null | undefined,
  keeping: Keeping,
): Promise<KeptTrack | null> {
  const { noteId, session, sampleRate, log, logger } = keeping;
  const decide = (decision: string, fields = {}) => {
    log('archive-track', { noteId, sessionId: session.id, track, decision, ...fields });
    return null;
  };
  if (!raw?.pcmPath) return decide('absent');
  let bytes: number;
  try {
    bytes = (await stat(raw.pcmPath)).size;
  } catch (failure) {
    const error = (failure as NodeJS.ErrnoException).code ?? messageOf(failure);
    logger.warn('Meeting audio capture missing at archive time', { noteId, track, error }, 'meeting-audio');
    return decide('unreadable', { error });
  }
  if (bytes === 0) {
    await removeQuietly(raw.pcmPath);
    return decide('empty');
  }
  const stored = await store(track, raw.pcmPath, keeping);
  const { startedAt = null, gaps = [] } = raw;
  const durationSeconds = bytes / 2 / sampleRate;
  decide(stored.format, { durationSeconds: Math.round(durationSeconds * 10) / 10, gaps: gaps.length });
  return { ...stored, startedAt, durationSeconds, gaps };
}

async function store(
  track: MeetingTrackKind,
  pcmPath: string,
  { noteId, session, sampleRate, signal, getFFmpegPath, logger }: Keeping,
): Promise<Pick<KeptTrack, 'file' | 'format'>> {
  const partial = join(session.dir, `.${track}.partial.m4a`);
  try {
    await encodePcmToM4a(getFFmpegPath(), pcmPath, partial, sampleRate, signal);
    await publishFile(partial, join(session.dir, `${track}.m4a`));
    return { file: `${track}.m4a`, format: 'm4a' };
  } catch (failure) {
    await removeQuietly(partial);
    await duplicateFile(pcmPath, join(session.dir, `${track}.pcm`));
    const about = { noteId, track, error: messageOf(failure) };
    logger.warn('Meeting audio kept as raw PCM; encoding failed', about, 'meeting-audio');
    return { file: `${track}.pcm`, format: 's16le' };
  }
}
