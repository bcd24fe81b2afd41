import { attempt } from '../../../shared/attempt.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { clamp } from '../../../shared/clamp.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { DEFAULT_EXPECTED_SPEAKER_COUNT, MAX_SPEAKER_COUNT } from '../../../shared/speakers/constants.ts';
import { otherSpeakerCount } from '../../../shared/speakers/speakerCount.ts';
import { toBlob } from '../../../shared/speakers/voiceVector.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { SpeakerProfileRow } from '../../storage/speakers/speakers.ts';
import type { LiveSpeakerIdentifier } from '../live/liveSpeakerIdentifier.ts';
import { noteCalendarContext, type ReadAudioMeta } from '../matching/noteCalendarContext.ts';
import type { SpeakerSettings } from '../speakerSettings.ts';
import {
  nonSelfParticipants,
  noteExpectedSpeakerCount,
  type OneOnOneAttendee,
  resolveOneOnOneOtherParticipant,
} from './participants.ts';
import type { MeetingSpeakerConfig } from './speakerExpectation.ts';

interface MeetingSpeakersNeeds {
  database: DatabaseManager;
  live: Pick<LiveSpeakerIdentifier, 'setEnabled' | 'setMaxSpeakers' | 'getSpeakerEmbedding' | 'mapSpeaker'>;
  settings: Pick<SpeakerSettings, 'diarizationEnabled'>;
  readAudioMeta: ReadAudioMeta;
  push: Push;
  logger: Logger;
}

/** Who is expected in the meeting that is being recorded. */
export class MeetingSpeakers {
  readonly #needs: MeetingSpeakersNeeds;
  #config: MeetingSpeakerConfig | null = null;
  #noteId: number | null = null;

  constructor(needs: MeetingSpeakersNeeds) {
    this.#needs = needs;
  }

  get noteId(): number | null {
    return this.#noteId;
  }

  get isEnabled(): boolean {
    return this.#config?.enabled ?? this.#needs.settings.diarizationEnabled;
  }

  /** With the user. */
  get expectedCount(): number {
    return this.#config?.expectedCount ?? DEFAULT_EXPECTED_SPEAKER_COUNT;
  }

  /** How many voices live identification may find on the call. Only the user knows that there are no more. */
  get maxOtherSpeakers(): number {
    return this.#config?.explicit ? otherSpeakerCount(this.#config.expectedCount) : MAX_SPEAKER_COUNT;
  }

  /** Unless a window has sent settings for this recording already, they are the note's. */
  begin(noteId: number | null): void {
    const { database, settings } = this.#needs;
    const note = this.#note(noteId);
    this.#noteId = noteId;
    this.#config ??= {
      enabled: Boolean(note?.diarization_enabled ?? settings.diarizationEnabled),
      expectedCount: noteExpectedSpeakerCount(note, database.calendars) ?? DEFAULT_EXPECTED_SPEAKER_COUNT,
      explicit: false,
    };
  }

  /** Answers the settings that the recording ended with. */
  end(): MeetingSpeakerConfig | null {
    const config = this.#config;
    this.#config = null;
    this.#noteId = null;
    return config;
  }

  /** The switch comes the same way as the count, and must not fix the count against later invitees. */
  configure(given: { enabled?: unknown; expectedCount?: unknown; countIsExplicit?: unknown }): void {
    const count = Math.round(Number(given.expectedCount)) || DEFAULT_EXPECTED_SPEAKER_COUNT;
    this.#use({
      enabled: given.enabled !== false,
      expectedCount: clamp(count, 1, MAX_SPEAKER_COUNT),
      explicit: given.countIsExplicit === true,
    });
  }

  /** The count only rises: below the voices that were found already, every later one would be taken for one of them. */
  participantsChanged(note: NoteItem): void {
    const { database, push, logger } = this.#needs;
    const config = this.#config;
    if (!config || config.explicit || note.id !== this.#noteId) return;
    const expectedCount = noteExpectedSpeakerCount(note, database.calendars) ?? 0;
    if (expectedCount <= config.expectedCount) return;
    this.#use({ ...config, expectedCount });
    push.broadcastToWindows('onMeetingSessionSpeakerConfigUpdated', {
      enabled: config.enabled,
      expectedCount,
    });
    logger.info(
      'Meeting speaker config refreshed from participants',
      { noteId: note.id, expectedCount },
      'speaker',
    );
  }

  /** Once the event of a meeting of two is over, whoever joins is not its attendee. */
  resolveOneOnOneAttendeeForNote(noteId: number | null): OneOnOneAttendee | null {
    const { database, readAudioMeta } = this.#needs;
    const note = this.#note(noteId);
    const other = resolveOneOnOneOtherParticipant(note, database);
    if (!note || !other) return null;
    const context = attempt(
      () => noteCalendarContext(database, note, { readAudioMeta, endedAt: Date.now() }),
      null,
    );
    return context?.coverage === 'complete' ? other : null;
  }

  /** Only those who were invited are recognised while the meeting runs. */
  getLiveSpeakerProfiles(noteId: number | null): SpeakerProfileRow[] {
    const { calendars, speakers } = this.#needs.database;
    const invited = nonSelfParticipants(this.#note(noteId), calendars).flatMap(
      ({ email }) => normalizeEmail(email) ?? [],
    );
    if (invited.length === 0) return [];
    return speakers
      .getSpeakerProfiles(true)
      .filter(({ email }) => invited.includes(normalizeEmail(email) ?? ''));
  }

  /** Saves a live voice as the attendee's. False where that must be tried again. */
  bindOneOnOneAttendeeToSpeaker({ displayName, email }: OneOnOneAttendee, liveId: string): boolean {
    const { database, live, logger } = this.#needs;
    const voice = this.isEnabled ? live.getSpeakerEmbedding(liveId) : null;
    if (!voice) return false;
    try {
      const profile = database.speakers.upsertSpeakerProfile(displayName, email, toBlob(voice));
      return live.mapSpeaker(liveId, profile.id, displayName);
    } catch (error) {
      logger.warn('1-on-1 attendee profile binding failed', { error: messageOf(error) }, 'speaker');
      return false;
    }
  }

  #use(config: MeetingSpeakerConfig): void {
    this.#config = config;
    this.#needs.live.setEnabled(config.enabled);
    this.#needs.live.setMaxSpeakers(this.maxOtherSpeakers);
  }

  #note(noteId: number | null): NoteItem | null {
    return noteId === null ? null : attempt(() => this.#needs.database.notes.getNote(noteId), null);
  }
}
