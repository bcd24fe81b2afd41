import type { MeetingCaptureEvent } from '../../../shared/bridge/meetingRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { logger } from '../../logger.ts';
import { ActiveMicRecoveryController } from '../../recording/microphone/activeMicRecoveryController.ts';
import type { MicCaptureStatus } from '../../recording/types.ts';
import type { MeetingDevices } from './meetingDevices.ts';
import { MeetingMicStallWatchdog, type MicStallEvent } from './meetingMicStallWatchdog.ts';
import { SoundInput } from './soundInput.ts';

export interface MicrophoneState {
  micCaptureStatus: MicCaptureStatus;
  /** It delivers nothing, and rebuilding it has not helped. */
  micStopped: boolean;
  currentMicLevel: number;
}

interface MicrophoneNeeds {
  devices: MeetingDevices;
  onFrame(frame: Uint8Array): void;
  /** For the service, which logs it and keeps the track on the clock. */
  report(event: MeetingCaptureEvent): void;
  show(changes: Partial<MicrophoneState>): void;
}

const STALL_TICK_MS = 1000;

/** The microphone of one recording, kept alive through unplugging and through a graph that silently stops. */
export class MeetingMicrophone {
  readonly #needs: MicrophoneNeeds;
  readonly #input: SoundInput;
  readonly #recovery: ActiveMicRecoveryController;
  #watchdog: MeetingMicStallWatchdog | null = null;
  #ticker: ReturnType<typeof setInterval> | undefined;

  constructor(needs: MicrophoneNeeds) {
    const { devices, onFrame, report, show } = needs;
    this.#needs = needs;
    this.#input = new SoundInput(devices.openPipeline, (frame) => {
      this.#watchdog?.recordChunk();
      onFrame(frame);
    });
    this.#recovery = new ActiveMicRecoveryController({
      mediaDevices: devices.mediaDevices,
      acquire: (reason) => {
        report({ type: reason === 'ended' ? 'mic-track-ended' : 'mic-recovering', reason });
        return devices.openMicrophone({ refresh: reason.startsWith('devicechange') });
      },
      onRecovered: async (replacement, _previous, reason) => {
        this.#input.replaceStream(replacement);
        report({ type: 'mic-restarted', reason: `recovered-${reason}` });
        void logger.info('Meeting microphone capture recovered', { reason }, 'meeting');
      },
      onStatusChange: (micCaptureStatus) =>
        show({ micCaptureStatus, ...(micCaptureStatus !== 'active' && { currentMicLevel: 0 }) }),
    });
  }

  get isPresent(): boolean {
    return this.#input.stream !== null;
  }

  get analyser(): AnalyserNode | null {
    return this.#input.analyser;
  }

  /** A meeting can do without it, so this never fails. */
  async acquire(): Promise<void> {
    try {
      await this.#input.hold(await this.#needs.devices.openMicrophone({ refresh: false }));
    } catch (error) {
      void logger.error(
        'Meeting mic capture failed, continuing with system audio only',
        messageOf(error),
        'meeting',
      );
    }
  }

  async listen(): Promise<void> {
    const stream = await this.#input.listen();
    const label = stream.getAudioTracks()[0]?.label;
    void logger.info('Mic capture started for meeting transcription', { label }, 'meeting');
    await this.#recovery.start(stream, { followDefault: this.#needs.devices.followsDefaultMicrophone() });
  }

  watchForStalls(): void {
    if (!this.isPresent) {
      this.#needs.report({ type: 'mic-capture-failed', reason: 'no-microphone-at-start' });
      return;
    }
    const watchdog = new MeetingMicStallWatchdog({
      restart: () => this.#rebuild(),
      onEvent: (event) => this.#tellOf(event),
    });
    this.#watchdog = watchdog;
    this.#ticker = setInterval(() => watchdog.tick(), STALL_TICK_MS);
  }

  close(): Promise<void> {
    clearInterval(this.#ticker);
    this.#watchdog?.stop();
    this.#recovery.stop();
    return this.#input.close();
  }

  async #rebuild(): Promise<void> {
    const stream = await this.#needs.devices.openMicrophone({ refresh: true });
    this.#recovery.stop();
    await this.#input.hold(stream);
    await this.listen();
  }

  #tellOf(event: MicStallEvent): void {
    const { report, show } = this.#needs;
    if (event.type === 'stalled') {
      void logger.warn('Meeting microphone stopped delivering audio', event, 'meeting');
      report({ type: 'mic-stalled', gapMs: event.silentMs });
      if (event.restartsSoFar > 0) show({ micStopped: true });
    } else if (event.type === 'restart-failed') {
      void logger.warn('Meeting microphone restart failed', event, 'meeting');
      report({ type: 'mic-restart-failed', attempt: event.attempt, error: event.error });
      show({ micStopped: true, currentMicLevel: 0 });
    } else {
      void logger.info('Meeting microphone capture restarted', event, 'meeting');
      report({ reason: 'resumed', ...event, type: 'mic-restarted' });
      show({ micStopped: false });
    }
  }
}
