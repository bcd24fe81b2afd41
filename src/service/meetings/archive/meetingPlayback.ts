/*
 * Mixes the tracks of an archived session into one playback file beside them with ffmpeg, and
 * tells a window where to fetch it. A request goes through ensureNote, which takes the sessions
 * one after another, to ensureSession, which lets callers share a running build; describe then
 * lists what exists on disk. The files themselves record what is built, judged by modification
 * times, while memory holds only the running builds.
 */
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { MeetingPlaybackResult } from '../../../shared/bridge/meetingRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { type ArchivedSession, timelineOrigin, tracksOf } from '../../../shared/meetings/audioMeta.ts';
import { mediaUrl } from '../../../shared/meetings/mediaAddress.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { positiveIdOrNull } from '../../storage/values.ts';
import type { LogMeetingEvent } from '../capture/records.ts';
import { runFfmpeg } from './ffmpeg.ts';
import type { MeetingAudioArchive } from './meetingAudioArchive.ts';
import { buildPlaybackArgs, sessionPlacement } from './playbackMix.ts';
import { publishFile, removeQuietly } from './sessionFiles.ts';

const PLAYBACK_FILE = 'playback.m4a';
const PARTIAL_FILE = '.playback.partial.m4a';
const DEFAULT_WAIT_MS = 60_000;

export interface MeetingPlaybackNeeds {
  archive: Pick<MeetingAudioArchive, 'read'>;
  getFFmpegPath(): string | null;
  log: LogMeetingEvent;
  logger: Logger;
}

export const playbackPath = ({ dir }: ArchivedSession): string => join(dir, PLAYBACK_FILE);

const modifiedAt = (path: string): number | null => attempt(() => statSync(path).mtimeMs, null);

function isFresh(session: ArchivedSession): boolean {
  const builtAt = modifiedAt(playbackPath(session));
  // A track that is gone counts as time 0, so a finished file stays valid after its tracks are
  // deleted.
  return builtAt !== null && tracksOf(session).every(([, { path }]) => (modifiedAt(path) ?? 0) <= builtAt);
}

/** Makes one playable file of each recording, once. */
export class MeetingPlayback {
  readonly #needs: MeetingPlaybackNeeds;
  readonly #building = new Map<string, Promise<string>>();

  constructor(needs: MeetingPlaybackNeeds) {
    this.#needs = needs;
  }

  /** The builds go on when the wait is over, and the window asks again. */
  async getPlayback(noteId: number, waitMs = DEFAULT_WAIT_MS): Promise<MeetingPlaybackResult> {
    const { archive, logger } = this.#needs;
    if (positiveIdOrNull(noteId) === null) return { status: 'unavailable', reason: 'invalid-note' };
    try {
      if (!archive.read(noteId)?.sessions.length) return { status: 'unavailable', reason: 'no-audio' };
      // ensureNote resolves to undefined, so a truthy answer can only be the true given for a wait
      // that ran out.
      if (await answerWithin(this.ensureNote(noteId), waitMs, true)) return { status: 'preparing' };
      const playable = this.describe(noteId);
      // Failed builds are only logged by ensureNote, so success shows in the files: one playable
      // session is enough for ready, and none falls through to build-failed.
      if (playable.sessions.length > 0) return { status: 'ready', ...playable };
    } catch (error) {
      logger.warn('Meeting playback unavailable', { noteId, error: messageOf(error) }, 'meeting-audio');
    }
    return { status: 'unavailable', reason: 'build-failed' };
  }

  /** Lets these notes play at once when they are opened. */
  prepare(...noteIds: Array<number | null>): void {
    // Not awaited: the builds run in the background, and null or invalid ids are passed over.
    for (const noteId of noteIds) if (noteId && positiveIdOrNull(noteId)) void this.ensureNote(noteId);
  }

  /** A session that fails keeps no other from playing. */
  async ensureNote(noteId: number): Promise<void> {
    for (const session of this.#needs.archive.read(noteId)?.sessions ?? []) {
      await this.ensureSession(noteId, session).catch((error) => {
        const about = { noteId, sessionId: session.id, error: messageOf(error) };
        this.#needs.logger.warn('Meeting playback build failed', about, 'meeting-audio');
      });
    }
  }

  /**
   * Callers that ask for the same folder during a build get the same promise, and so the same
   * failure. Nothing is awaited between the look-up and the set, or two builds could write one
   * partial file at once. After a failure the next call tries again.
   */
  ensureSession(noteId: number, session: ArchivedSession): Promise<string> {
    const build =
      this.#building.get(session.dir) ??
      this.#build(noteId, session).finally(() => this.#building.delete(session.dir));
    // The finally callback runs only after this line, even when the file was fresh, so no settled
    // build stays in the map.
    this.#building.set(session.dir, build);
    return build;
  }

  describe(noteId: number) {
    const meta = this.#needs.archive.read(noteId);
    const originEpochMs = timelineOrigin(meta);
    const sessions = (meta?.sessions ?? []).flatMap((session) => {
      const builtAt = modifiedAt(playbackPath(session));
      // A session without a file is left out, so a failed build does not hide the others.
      if (builtAt === null) return [];
      const url = mediaUrl(noteId, session.id, builtAt);
      return [{ id: session.id, url, ...sessionPlacement(session, originEpochMs) }];
    });
    return { originEpochMs, sessions };
  }

  async #build(noteId: number, session: ArchivedSession): Promise<string> {
    const { archive, getFFmpegPath, log } = this.#needs;
    const path = playbackPath(session);
    // Checked before the tracks are looked for, since a fresh file needs none of them.
    if (isFresh(session)) return path;
    const usable = tracksOf(session).filter(([, track]) => existsSync(track.path));
    if (usable.length === 0) throw new Error(`Session ${session.id} has no audio files`);
    const partial = join(session.dir, PARTIAL_FILE);
    const about = { noteId, sessionId: session.id };
    const startedAt = Date.now();
    try {
      const args = buildPlaybackArgs(Object.fromEntries(usable), partial, archive.read(noteId)?.sampleRate);
      await runFfmpeg(getFFmpegPath(), args);
      // The file takes its final name only after ffmpeg has succeeded; otherwise half a file could
      // count as fresh and be played.
      await publishFile(partial, path);
    } catch (error) {
      await removeQuietly(partial);
      log('playback-failed', { ...about, error: messageOf(error) });
      throw error;
    }
    log('playback-built', { ...about, tracks: usable.map(([kind]) => kind), ms: Date.now() - startedAt });
    return path;
  }
}
