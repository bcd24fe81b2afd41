import type { Logger } from '../../../shared/logger.ts';
import type { AudioPlatform } from '../audio/audioPlatform.ts';
import { SegmentRecorder } from '../audio/segmentRecorder.ts';
import type { DictationRequest } from '../engine/dictationRequest.ts';
import { type EngineState, isBusy } from '../engine/engineState.ts';
import type { ActiveMicRecoveryController } from '../microphone/activeMicRecoveryController.ts';
import { describeMicrophone } from '../microphone/mediaTracks.ts';
import type { MicrophoneAccess } from '../microphone/microphoneAccess.ts';
import { discardPreRoll } from '../microphone/preparedMicCapture.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import type { PreparedCapture } from '../types.ts';
import { ActiveRecording } from './activeRecording.ts';
import { InputMeter } from './inputMeter.ts';
import { livePreviewOptions } from './localEngineAudio.ts';
import type { RecordingHandover } from './recordingHandover.ts';
import { describeRecordingStartError } from './recordingStartError.ts';
import { SafeCopy } from './safeCopy.ts';

/** Longer than any gap between key-down and start: what is older was never meant to be dictated. */
const PRE_ROLL_MAX_AGE_MS = 2000;

interface BatchRecorderNeeds {
  state: EngineState;
  request: Pick<DictationRequest, 'voiceAgentRequested'>;
  platform: AudioPlatform;
  bridge: Pick<RecordingBridge, 'dismissDictationPreview' | 'keepRecording' | 'releaseRecording'>;
  getSettings: () => RecordingSettings;
  logger: Logger;
  microphone: MicrophoneAccess;
  recovery: Pick<ActiveMicRecoveryController, 'stop' | 'recover' | 'started'>;
  /** From now on another microphone takes over when this one fails. */
  beginMicRecovery(stream: MediaStream): void;
  handover: RecordingHandover;
}

/** Records a whole dictation and hands it over once, after the stop. */
export class BatchRecorder {
  readonly #needs: BatchRecorderNeeds;
  #opening: AbortController | null = null;
  #recording: ActiveRecording | null = null;

  constructor(needs: BatchRecorderNeeds) {
    this.#needs = needs;
  }

  get isCapturing(): boolean {
    return this.#recording !== null;
  }

  /** Answers whether the recording runs; a failure has then been reported. */
  async startRecording(): Promise<boolean> {
    const { state, logger } = this.#needs;
    if (this.#opening || this.#recording || state.isClosed || isBusy(state)) return false;
    const opening = new AbortController();
    this.#opening = opening;
    state.isStartInProgress = true;
    const requestedAt = performance.now();
    try {
      const capture = await this.#openMicrophone(opening.signal);
      const micReadyMs = Math.round(performance.now() - requestedAt);
      this.#begin(capture);
      const totalMs = Math.round(performance.now() - requestedAt);
      logger.info('Recording started with microphone', describeMicrophone(capture.stream), 'audio');
      logger.info('Recording start timing', { micReadyMs, totalMs }, 'audio');
      return true;
    } catch (error) {
      if (opening.signal.aborted) return false;
      logger.error('Failed to start recording', { error: String(error) }, 'audio');
      state.callbacks.onError?.(describeRecordingStartError(error));
      return false;
    } finally {
      this.#opening = null;
      state.isStartInProgress = false;
    }
  }

  stopRecording(): boolean {
    const recording = this.#recording;
    if (!recording) return false;
    if (recording.ending) return true;
    recording.ending = 'finish';
    this.#needs.recovery.stop();
    if (!recording.isSwappingMic) this.#end(recording);
    return true;
  }

  /** Also gives up a start that still waits for its microphone, which can take a cold driver many seconds. */
  cancelRecording(): boolean {
    if (this.#opening) {
      this.#opening.abort();
      return true;
    }
    const recording = this.#recording;
    if (!recording) return false;
    recording.ending = 'discard';
    this.#needs.recovery.stop();
    if (!recording.isSwappingMic) this.#end(recording);
    return true;
  }

  /** Goes on with another microphone. A stop or a cancel that comes meanwhile is carried out at the end. */
  async replaceBatchMic(replacement: MediaStream): Promise<void> {
    const recording = this.#recording;
    if (!recording || recording.ending) throw new Error('Batch recorder is no longer active');
    recording.isSwappingMic = true;
    try {
      recording.current?.recorder.stop();
      await recording.current?.banked;
      if (recording.ending) throw new Error('Recording stopped during microphone recovery');
      recording.attach(replacement);
      this.#record(recording, this.#createBatchRecorder(replacement), replacement);
    } finally {
      recording.isSwappingMic = false;
      if (recording.ending) this.#end(recording);
    }
  }

  getRecordingAudioLevel(): number | null {
    return this.#recording?.meter.getLevel() ?? null;
  }

  close(): void {
    this.#opening?.abort();
    this.stopRecording();
  }

  /** A microphone that opens after the start was given up is closed again. */
  #openMicrophone(signal: AbortSignal): Promise<PreparedCapture> {
    const { microphone } = this.#needs;
    return new Promise((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
      microphone.take(signal).then((capture) => {
        if (signal.aborted) microphone.disposePreparedCapture(capture);
        else resolve(capture);
      }, reject);
    });
  }

  #begin(capture: PreparedCapture): void {
    const { state, microphone, request, getSettings, beginMicRecovery } = this.#needs;
    const now = Date.now();
    const keepsPreRoll = capture.recorder?.isRecording && now - capture.startedAt <= PRE_ROLL_MAX_AGE_MS;
    if (!keepsPreRoll) discardPreRoll(capture);
    let recorder: SegmentRecorder;
    try {
      recorder = capture.recorder ?? this.#createBatchRecorder(capture.stream);
    } catch (error) {
      microphone.disposePreparedCapture(capture);
      throw error;
    }
    const startedAt = keepsPreRoll ? capture.startedAt : now;
    const recording = new ActiveRecording(
      capture,
      startedAt,
      new InputMeter(capture.stream, this.#needs),
      new SafeCopy(this.#needs, startedAt),
    );
    this.#recording = recording;
    this.#record(recording, recorder, capture.stream);
    state.isRecording = true;
    state.callbacks.onStateChange?.({
      isRecording: true,
      isProcessing: false,
      micCaptureStatus: 'active',
    });
    capture.livePreview?.begin(livePreviewOptions(getSettings(), request.voiceAgentRequested));
    beginMicRecovery(capture.stream);
  }

  #createBatchRecorder(stream: MediaStream): SegmentRecorder {
    return new SegmentRecorder(this.#needs.platform.createRecorder(stream));
  }

  #record(recording: ActiveRecording, recorder: SegmentRecorder, stream: MediaStream): void {
    const { microphone, recovery } = this.#needs;
    recording.record(recorder, stream, () => {
      microphone.streams.release(stream);
      if (recording.isSwappingMic || recording !== this.#recording) return;
      // A recorder also ends by itself when its microphone dies; the recording then waits for another one.
      if (!recording.ending && recovery.started) void recovery.recover('recorder-stopped');
      else this.#end(recording);
    });
  }

  /** Ends the recorder first, if one runs: the last of its audio arrives after that. */
  #end(recording: ActiveRecording): void {
    if (recording.ending === 'discard') this.#discard(recording);
    else if (recording.current) {
      void recording.finishWav();
      recording.current.recorder.stop();
    } else {
      this.#recording = null;
      this.#needs.recovery.stop();
      void this.#needs.handover.finalizeBatchRecording(recording);
    }
  }

  /** Lets go of the recording before its last audio arrives, so that the next one can begin at once. */
  #discard(recording: ActiveRecording): void {
    const { state, bridge, handover, microphone } = this.#needs;
    const snapshot = handover.takeDiscardedBatchSnapshot(recording);
    const { current } = recording;
    this.#recording = null;
    recording.closeListeners();
    recording.safeCopy.release();
    bridge.dismissDictationPreview().catch(() => undefined);
    state.isRecording = false;
    state.isProcessing = false;
    state.callbacks.onStateChange?.({ isRecording: false, isProcessing: false });
    current?.recorder.stop();
    if (current) microphone.streams.release(current.stream);
    void Promise.resolve(current?.banked).then(() => handover.persistDiscardedBatchRecording(snapshot));
  }
}
