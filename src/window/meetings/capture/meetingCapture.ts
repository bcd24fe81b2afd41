import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import type { MeetingDevices } from './meetingDevices.ts';
import { MeetingMicrophone, type MicrophoneState } from './meetingMicrophone.ts';
import { SoundInput } from './soundInput.ts';

/** All the sound that a window captures for one recording: the microphone, and the system's where the service can't. */
export class MeetingCapture {
  readonly microphone: MeetingMicrophone;
  readonly #devices: MeetingDevices;
  readonly #system: SoundInput;
  /** Until the commit, with its time: the service gets no sound of a start that may still be given up. */
  #held: Array<[frame: Uint8Array, source: MeetingTrackKind, heardAt: number]> | null = [];
  #former: MeetingCapture | null;
  readonly #left = new Set<MeetingTrackKind>();
  #loopback: Promise<void> | null = null;
  #loopbackError: string | null = null;

  /** `former`: that of the recording before, which is heard until this one hears for itself. */
  constructor(
    sessionId: string,
    devices: MeetingDevices,
    show: (changes: Partial<MicrophoneState>) => void,
    former: MeetingCapture | null = null,
  ) {
    this.#devices = devices;
    this.#former = former;
    this.#system = new SoundInput(devices.openPipeline, (frame) => this.#send(frame, 'system'));
    this.microphone = new MeetingMicrophone({
      devices,
      show,
      onFrame: (frame) => this.#send(frame, 'mic'),
      report: (event) => bridge.meetingCaptureEvent(sessionId, event),
    });
  }

  get hasLoopback(): boolean {
    return this.#system.stream !== null;
  }

  /** Why the window could not have the system's sound. */
  get loopbackError(): string | null {
    return this.#loopbackError;
  }

  /** Asks once, however often it is called. Never fails. */
  acquireLoopback(): Promise<void> {
    this.#loopback ??= this.#devices.captureDisplayAudio().then(
      (stream) => this.#system.hold(stream),
      (error) => {
        this.#loopbackError = messageOf(error);
      },
    );
    return this.#loopback;
  }

  dropLoopback(): Promise<void> {
    this.#loopback = null;
    this.#loopbackError = null;
    return this.#system.release();
  }

  /** The service takes a second to be ready, in which the user speaks already. */
  async openMicrophone(): Promise<void> {
    await this.microphone.acquire();
    if (this.microphone.isPresent && !this.#former) await this.microphone.listen();
  }

  async listen(): Promise<void> {
    if (this.microphone.isPresent && this.#former) await this.microphone.listen();
    if (this.hasLoopback) await this.#system.listen();
  }

  /** The service's helper hears nothing although something plays. */
  async takeOverSystemAudio(): Promise<void> {
    if (this.#loopback) return;
    try {
      await this.acquireLoopback();
      await this.#system.listen();
      void logger.info('Renderer loopback took over system audio capture', undefined, 'meeting');
    } catch (failure) {
      const error = this.#loopbackError ?? messageOf(failure);
      void logger.warn(
        'Renderer loopback takeover failed after native system audio went silent',
        { error },
        'meeting',
      );
    }
  }

  commit(): void {
    const held = this.#held;
    this.#held = null;
    this.#former = null;
    for (const frame of held ?? []) bridge.meetingTranscriptionSend(...frame);
    this.microphone.watchForStalls();
  }

  async close(): Promise<void> {
    await Promise.all([this.microphone.close(), this.#system.close()]);
  }

  #send(frame: Uint8Array, source: MeetingTrackKind): void {
    if (this.#left.has(source)) return;
    if (this.#former) this.#former.#left.add(source);
    if (this.#held) this.#held.push([frame, source, Date.now()]);
    else bridge.meetingTranscriptionSend(frame, source);
  }
}
