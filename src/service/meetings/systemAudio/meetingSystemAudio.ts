import type { SystemAudioStrategy } from '../../../shared/bridge/systemAccess.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { MEETING_BYTES_PER_SECOND } from '../../../shared/speech/audioUtils.ts';
import type { MeetingChunk, PushToOwner } from '../live/records.ts';
import { createMeetingAudioTimeline } from '../sound/meetingAudioTimeline.ts';
import { computeChunkStats, isAudible } from '../sound/meetingMicGate.ts';
import { MeetingSystemAudioWatchdog, type WatchdogNeeds } from '../sound/meetingSystemAudioWatchdog.ts';
import type { SystemAudioSource } from './captureHelper.ts';
import type { StatusLine } from './helperRun.ts';
import { type MeetingSystemAudioPlan, MICROPHONE_ONLY, WINDOW_LOOPBACK } from './systemAudioSources.ts';

interface SystemAudioNeeds {
  plan: MeetingSystemAudioPlan;
  onChunk(chunk: MeetingChunk): void;
  /** A source without a clock of its own begins anew. */
  onRestart(): void;
  push: PushToOwner;
  log(event: string, fields?: object): void;
  logger: Logger;
}

/** A chime of the computer, and our own tones at a dictation, are shorter than what anybody says in a call. */
const SHORTEST_TALK_BYTES = MEETING_BYTES_PER_SECOND;
const TENTH_BYTES = MEETING_BYTES_PER_SECOND / 10;
const MEETING_SYSTEM_AUDIO_SILENCE_WARNING_MS = 45_000;
const MEETING_SYSTEM_AUDIO_TICK_MS = 2000;

/** What the log says of each capture of the service's own. */
const LOG_LINES: Partial<Record<SystemAudioStrategy, { failure: string; warning: string }>> = {
  native: {
    failure: 'Native system audio tap failed, falling back to mic-only',
    warning: 'macOS system audio tap warning',
  },
  'wasapi-loopback': {
    failure: 'Windows system audio helper failed, falling back to renderer loopback',
    warning: 'Windows system audio warning',
  },
  'pipewire-loopback': {
    failure: 'Linux PipeWire helper failed, falling back to mic-only',
    warning: 'Linux PipeWire system audio warning',
  },
};

/** The others' side of one meeting: its capture, the fallbacks, and the warnings when it is silent or lost. */
export class MeetingSystemAudio {
  readonly #needs: SystemAudioNeeds;
  readonly #timers: NodeJS.Timeout[] = [];
  #plan: MeetingSystemAudioPlan;
  #watchdog: MeetingSystemAudioWatchdog | null = null;
  #startSource: (() => Promise<void>) | null = null;
  #wasHeard = false;
  /** Without a pause in it. */
  #heardBytes = 0;
  #unjudged = Buffer.alloc(0);
  #hasCall = false;
  #isHandedOver = false;

  constructor(needs: SystemAudioNeeds) {
    this.#needs = needs;
    this.#plan = needs.plan;
  }

  /** Whether more than a chime has come. */
  get hasCall(): boolean {
    return this.#hasCall;
  }

  /** Answers the plan that is in force. A capture that fails never fails the meeting. */
  async startMeetingSystemAudio(): Promise<MeetingSystemAudioPlan> {
    const { source, strategy } = this.#plan;
    try {
      this.#startSource = source && this.#starterOf(source);
      await this.#startSource?.();
    } catch (error) {
      this.#plan = strategy === 'wasapi-loopback' ? WINDOW_LOOPBACK : MICROPHONE_ONLY;
      const failure = LOG_LINES[strategy]?.failure ?? strategy;
      this.#needs.logger.warn(failure, { error: messageOf(error) }, 'meeting');
    }
    if (this.#plan.strategy !== 'unsupported') this.#watch();
    return this.#plan;
  }

  /** For every real chunk, whoever captured it. */
  recordChunk(bytes: Uint8Array): void {
    const audible = isAudible(computeChunkStats(bytes));
    this.#wasHeard ||= audible;
    this.#listenForTalk(bytes);
    this.#watchdog?.recordChunk(audible);
  }

  /**
   * By tenths of a second, however it is handed over: in a long chunk a chime stands between silences, and a short one can
   * lie in the silence before a "t".
   */
  #listenForTalk(bytes: Uint8Array): void {
    if (this.#hasCall) return;
    const sound = Buffer.concat([this.#unjudged, bytes]);
    let start = 0;
    for (; start + TENTH_BYTES <= sound.length; start += TENTH_BYTES) {
      const isHeard = isAudible(computeChunkStats(sound.subarray(start, start + TENTH_BYTES)));
      this.#heardBytes = isHeard ? this.#heardBytes + TENTH_BYTES : 0;
      this.#hasCall ||= this.#heardBytes >= SHORTEST_TALK_BYTES;
    }
    this.#unjudged = sound.subarray(start);
  }

  /** `runsOn`: the source is the next recording's, which begins at once. */
  async stop({ runsOn = false } = {}): Promise<void> {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#watchdog?.stop();
    if (!runsOn) await this.#needs.plan.source?.stop();
  }

  #starterOf(source: SystemAudioSource): () => Promise<void> {
    const { onChunk, onRestart, push, logger } = this.#needs;
    const timeline = this.#plan.strategy === 'native' ? createMeetingAudioTimeline() : null;
    let hasRun = false;
    return () => {
      if (hasRun) (timeline?.markRestart ?? onRestart)();
      hasRun = true;
      return source.start({
        onChunk: (bytes) => (timeline ? timeline.write(bytes, onChunk) : onChunk({ bytes })),
        onWarning: (warning) => this.#warned(warning),
        onError: ({ message }) => {
          logger.warn('System audio helper failed', { error: message }, 'meeting');
          // Of a helper that is gone the user hears as an interruption.
          if (source.process) push('onMeetingTranscriptionError', message);
          else this.#watchdog?.reportDeviceInvalidated();
        },
      });
    };
  }

  #warned({ code, message }: StatusLine): void {
    const { strategy } = this.#plan;
    this.#needs.logger.warn(LOG_LINES[strategy]?.warning ?? strategy, { code, message }, 'meeting');
    if (strategy === 'native' && code === 'device_invalidated') this.#watchdog?.reportDeviceInvalidated();
    if (strategy === 'wasapi-loopback' && code === 'capture_silent')
      void this.#degradeMeetingSystemAudioToLoopback();
  }

  async #degradeMeetingSystemAudioToLoopback(): Promise<void> {
    if (this.#isHandedOver || this.#wasHeard) return;
    this.#isHandedOver = true;
    this.#needs.logger.warn(
      'Windows system audio helper captured only silence, switching to renderer loopback',
    );
    await this.#plan.source?.stop();
    this.#needs.push('onMeetingSystemAudioDegraded');
  }

  #watch(): void {
    const { source, strategy: systemAudioStrategy } = this.#plan;
    const start = this.#startSource;
    const watchdog = new MeetingSystemAudioWatchdog({
      capture: source &&
        start && {
          start,
          stop: () => source.stop(),
          // A restart fails for as long as the sound server is away, and then nothing else would try again.
          isGone: () => !source.process && !this.#isHandedOver,
        },
      watchesDelivery: systemAudioStrategy === 'native',
      ...this.#reporters(),
    });
    const warnOfSilence = () => {
      if (!this.#wasHeard) this.#needs.push('onMeetingSystemAudioSilent', { systemAudioStrategy });
    };
    this.#watchdog = watchdog;
    this.#timers.push(
      setTimeout(warnOfSilence, MEETING_SYSTEM_AUDIO_SILENCE_WARNING_MS),
      setInterval(() => watchdog.tick(), MEETING_SYSTEM_AUDIO_TICK_MS),
    );
  }

  #reporters(): Pick<WatchdogNeeds, 'onInterrupted' | 'onResumed'> {
    const { log, logger, push } = this.#needs;
    return {
      onInterrupted: (report) => {
        const interruption = { systemAudioStrategy: this.#plan.strategy, ...report };
        const message = report.recovering
          ? 'Meeting system audio interrupted, restarting'
          : 'Meeting system audio capture gave up';
        log('system-audio-interrupted', interruption);
        logger.warn(message, interruption, 'meeting');
        push('onMeetingSystemAudioInterrupted', interruption);
      },
      onResumed: (report) => {
        if (report?.recovered) log('system-audio-recovered');
        push('onMeetingSystemAudioResumed', report);
      },
    };
  }
}
