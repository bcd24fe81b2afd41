import type { CalendarEvent } from '../../../shared/bridge/calendarRecords.ts';
import type { MeetingNotificationData } from '../../../shared/bridge/meetingRecords.ts';
import { getMeetingJoinUrl } from '../../../shared/calendar/meetingJoinUrl.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { MeetingPromptWindow } from '../../windows/meetingPrompt/meetingPromptWindow.ts';
import type { MeetingEvent, MeetingNotes } from './meetingNotes.ts';

/** A prompt that was held does not come over the end of a dictation or a meeting. */
const POST_RECORDING_COOLDOWN_MS = 2500;

export type Detection = Pick<MeetingNotificationData, 'source' | 'key' | 'detectedAt' | 'activeSince'> & {
  event?: CalendarEvent;
};
export type Prompt = MeetingNotificationData & { event: MeetingEvent };

export interface MeetingPromptsNeeds {
  window: Pick<MeetingPromptWindow, 'showMeetingNotification' | 'dismissMeetingNotification' | 'on'>;
  notes: Pick<MeetingNotes, 'placeholderEvent'>;
  findMeetingAtHand(): CalendarEvent | null;
  /** A note was just opened for a meeting: there is nothing more to ask. */
  isMeetingMode(): boolean;
  logger: Logger;
}

const idOf = ({ source, key }: Detection): string => `${source}:${key}`;

/** Shows one prompt at a time, and holds those back that come while the user records. */
export class MeetingPrompts {
  readonly #needs: MeetingPromptsNeeds;
  #shown: Prompt | null = null;
  #held: Detection[] = [];
  #isRecording = false;
  #cooldown: NodeJS.Timeout | undefined;

  constructor(needs: MeetingPromptsNeeds) {
    this.#needs = needs;
    needs.window.on('ended', (detectionId, how) => {
      if (this.#shown?.detectionId !== detectionId) return;
      this.#shown = null;
      const message =
        how === 'expired'
          ? 'Notification auto-dismissed, detections cleared'
          : 'Detection notification closed without a response';
      needs.logger.info(message, { detectionId }, 'meeting');
      if (how === 'vanished') this.#flush();
    });
  }

  offer(detection: Detection): void {
    const detectionId = idOf(detection);
    const log = (message: string) => this.#needs.logger.info(message, { detectionId }, 'meeting');
    const isHeld = this.#held.some((held) => idOf(held) === detectionId);
    if (isHeld || this.#shown?.detectionId === detectionId) {
      log('Detection already active, skipping');
    } else if (this.#needs.isMeetingMode()) {
      log('Suppressing detection — meeting mode already active');
    } else if (this.#isRecording || this.#cooldown) {
      log('Detection queued — user is recording');
      this.#held.push(detection);
    } else {
      log('Meeting detection triggered');
      this.#show(detection);
    }
  }

  /** Closes the prompt. An answer settles all that was held as well. Null for the answer to an earlier prompt. */
  takeAnswered(detectionId: string): Prompt | null {
    const prompt = this.#shown;
    if (prompt?.detectionId !== detectionId) return null;
    this.#shown = null;
    this.#held = [];
    this.#needs.window.dismissMeetingNotification();
    return prompt;
  }

  setRecording(isRecording: boolean): void {
    if (isRecording === this.#isRecording) return;
    this.#isRecording = isRecording;
    this.#endCooldown();
    if (isRecording) return;
    this.#cooldown = setTimeout(() => {
      this.#endCooldown();
      this.#flush();
    }, POST_RECORDING_COOLDOWN_MS);
  }

  stop(): void {
    this.#endCooldown();
    this.#held = [];
  }

  #endCooldown(): void {
    clearTimeout(this.#cooldown);
    this.#cooldown = undefined;
  }

  #flush(): void {
    if (this.#isRecording || this.#held.length === 0) return;
    const { isMeetingMode, logger } = this.#needs;
    const message = isMeetingMode()
      ? 'Dropping queued notifications — meeting mode active'
      : 'Flushing notification queue';
    logger.info(message, { count: this.#held.length }, 'meeting');
    const oldest = this.#held
      .splice(0)
      .find(({ event }) => !event || Date.parse(event.end_time) > Date.now());
    if (oldest && !isMeetingMode()) this.#show(oldest);
  }

  #show(detection: Detection): void {
    const { window, logger } = this.#needs;
    const prompt = this.#describe(detection);
    const { detectionId, variant, joinUrl } = prompt;
    logger.info('Showing notification', { detectionId, variant, hasJoinUrl: joinUrl !== null }, 'meeting');
    this.#shown = prompt;
    void window
      .showMeetingNotification(prompt)
      .catch((error) =>
        logger.error('The meeting prompt could not be shown', { error: messageOf(error) }, 'meeting'),
      )
      .then((isShown) => {
        if (!isShown && this.#shown === prompt) this.#shown = null;
      });
  }

  #describe(detection: Detection): Prompt {
    const event = detection.event ?? this.#needs.findMeetingAtHand();
    return {
      ...detection,
      detectionId: idOf(detection),
      event: event ?? this.#needs.notes.placeholderEvent('detected'),
      variant: event ? (Date.parse(event.start_time) <= Date.now() ? 'underway' : 'starting') : 'detected',
      // Whoever's microphone is open has joined already
      joinUrl: detection.event ? getMeetingJoinUrl(detection.event) : null,
    };
  }
}
