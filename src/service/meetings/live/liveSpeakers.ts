import type { SystemAudioMode } from '../../../shared/bridge/systemAccess.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { LiveSpeakerIdentifier } from '../../speakers/live/liveSpeakerIdentifier.ts';
import { supportsLiveSpeakerIdentification } from '../../speakers/live/liveSpeakerIdPolicy.ts';
import type { MeetingSpeakers } from '../../speakers/meeting/meetingSpeakers.ts';
import type { RecordingWatcher } from '../recordingWatcher.ts';
import type { MeetingLines } from './meetingLines.ts';

export interface SpeakerFinders {
  live: Pick<LiveSpeakerIdentifier, 'isAvailable' | 'start' | 'feedAudio' | 'recluster' | 'stop'>;
  meeting: Omit<MeetingSpeakers, 'noteId' | 'configure' | 'participantsChanged'>;
}

interface LiveSpeakersNeeds {
  speakers: SpeakerFinders;
  noteId: number | null;
  platform: Platform;
  watcher: Pick<RecordingWatcher, 'isMeetingSure'>;
  lines: Pick<MeetingLines, 'expectOnly' | 'identify' | 'merge'>;
  now(): number;
  logger: Logger;
}

/** Times are seconds from the first sample that the identifier got. */
interface Identification {
  speakerId: string;
  displayName?: string | null;
  startTime: number;
  endTime: number;
}

const RECLUSTER_INTERVAL_MS = 30_000;

/** Tells the voices on the others' side apart while one meeting runs, where the platform allows it. */
export class LiveSpeakers {
  /** The other one in a meeting of two. */
  attendee: { displayName: string; email: string | null } | null = null;
  #isAttendeeSought = true;
  readonly #needs: LiveSpeakersNeeds;
  #timer: NodeJS.Timeout | undefined;
  #isAttendeeBound = false;
  /** A helper can take seconds to deliver its first chunk, and the identifier counts from that. */
  #firstChunkAt: number | undefined;

  constructor(needs: LiveSpeakersNeeds) {
    this.#needs = needs;
    this.#findAttendee();
  }

  /** Labels never take a recording down, so this doesn't fail. */
  async startLiveSpeakerIdentification(mode: SystemAudioMode): Promise<void> {
    const { speakers, noteId, platform, logger } = this.#needs;
    const { live, meeting } = speakers;
    try {
      if (!supportsLiveSpeakerIdentification(mode, platform) || !meeting.isEnabled || !live.isAvailable())
        return;
      const hasStarted = await live.start({
        onSpeakerIdentified: (found) => this.#identified(found),
        getSpeakerProfiles: () => meeting.getLiveSpeakerProfiles(noteId),
        maxSpeakers: meeting.maxOtherSpeakers,
        enabled: true,
      });
      if (hasStarted) this.#timer = setInterval(() => void this.#recluster(), RECLUSTER_INTERVAL_MS);
    } catch (error) {
      logger.warn('Live speaker identification start failed', { error: messageOf(error) }, 'speaker');
    }
  }

  feed(bytes: Uint8Array): void {
    this.#findAttendee();
    if (!this.#timer) return;
    this.#firstChunkAt ??= this.#needs.now();
    void this.#needs.speakers.live.feedAudio(bytes);
  }

  /** Answers the voices that were heard, or null where none were listened for. */
  async stopLiveSpeakerIdentification() {
    if (!this.#timer) return null;
    clearInterval(this.#timer);
    this.#timer = undefined;
    return this.#needs.speakers.live.stop().catch(() => null);
  }

  /** Until the meeting has surely begun somebody else may speak. */
  #findAttendee(): void {
    const { speakers, noteId, watcher, lines } = this.#needs;
    if (!this.#isAttendeeSought || !watcher.isMeetingSure()) return;
    this.#isAttendeeSought = false;
    this.attendee = speakers.meeting.resolveOneOnOneAttendeeForNote(noteId);
    if (this.attendee) lines.expectOnly(this.attendee.displayName);
  }

  #identified(found: Identification): void {
    const { speakers, lines } = this.#needs;
    const { speakerId } = found;
    const anchor = this.#firstChunkAt;
    if (anchor === undefined) return;
    // In a meeting of two, the first voice on this side is the other one's.
    if (this.attendee)
      this.#isAttendeeBound ||= speakers.meeting.bindOneOnOneAttendeeToSpeaker(this.attendee, speakerId);
    const displayName = this.attendee?.displayName ?? found.displayName;
    const startTime = Math.max(anchor, anchor + found.startTime * 1000);
    const endTime = Math.max(startTime, anchor + found.endTime * 1000);
    lines.identify({ speakerId, displayName, startTime, endTime });
  }

  async #recluster(): Promise<void> {
    const merges = await this.#needs.speakers.live.recluster();
    if (merges.length > 0) this.#needs.lines.merge(merges);
  }
}
