// Loaded into a page by the test beside it: records with the real engine and gives the sound back.

import { silentLogger } from '../../src/shared/logger.ts';
import { openPcmPipeline } from '../../src/window/meetings/capture/pcmPipeline.ts';
import { convertToWav } from '../../src/window/recording/audio/audioContainer.ts';
import { type AudioPlatform, browserAudio } from '../../src/window/recording/audio/audioPlatform.ts';
import { AudioManager } from '../../src/window/recording/engine/audioManager.ts';
import type { RecordingBridge } from '../../src/window/recording/recordingBridge.ts';
import type { RecordingSettings } from '../../src/window/recording/recordingSettings.ts';
import { noReasoning } from '../../src/window/recording/testing/noReasoning.ts';
import { noStreaming } from '../../src/window/recording/testing/noStreaming.ts';
import type { BatchRecording } from '../../src/window/recording/types.ts';

export interface RecordedSound {
  /** From the moment that the microphone was open to the one that asked for the end. */
  openSeconds: number;
  /** As the engine tells. */
  durationSeconds: number;
  /** 16 kHz samples of the copy for local engines, and of the compressed recording. */
  copy: number[];
  compressed: number[];
}

const OPENING_MS = 200;

const settings = {
  transcriptionMode: 'local',
  localTranscriptionProvider: 'whisper',
  preferredLanguage: 'auto',
  micWarmHoldSeconds: 0,
} as Partial<RecordingSettings> as RecordingSettings;

const samplesOf = (wav: Uint8Array<ArrayBuffer> | undefined) =>
  wav ? [...new Int16Array(wav.buffer, 44)] : [];
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

const { mediaDevices } = navigator;
/** The browser's made microphone opens faster than any real one, and before the graph that copies it can be built. */
const platform: AudioPlatform = {
  ...browserAudio,
  mediaDevices: {
    getUserMedia: (constraints) => wait(OPENING_MS).then(() => mediaDevices.getUserMedia(constraints)),
    enumerateDevices: () => mediaDevices.enumerateDevices(),
    addEventListener: () => undefined,
    removeEventListener: () => undefined,
  },
};

async function record(preparedMs: number, lastingMs: number): Promise<RecordedSound> {
  let hand: (recording: BatchRecording) => void = () => undefined;
  const handedOver = new Promise<BatchRecording>((resolve) => {
    hand = resolve;
  });
  const engine = new AudioManager({
    settings: { get: () => settings, subscribe: () => () => undefined },
    bridge: {
      micWarmHoldChanged: () => undefined,
      isScreenReaderOn: async () => false,
      getSystemDefaultMicrophone: async () => ({ name: '' }),
      keepRecording: async () => undefined,
      releaseRecording: () => undefined,
    } as unknown as RecordingBridge,
    logger: silentLogger,
    textRules: {} as never,
    createReasoning: noReasoning,
    createStreaming: () => noStreaming,
    resolveMicrophone: async () => ({ mode: 'system', status: 'chromium-default', device: null }),
    followsSystemDefaultMic: () => true,
    createHistory: () => ({}) as never,
    createTranscription: () => ({
      listenAlong: () => null,
      warmUp: () => undefined,
      processAudio: async (recording) => hand(recording),
    }),
    platform,
  });
  await engine.cacheMicrophoneDeviceId();
  let openedAt: number | undefined;
  if (preparedMs > 0) {
    await engine.prepareMicCapture();
    openedAt = performance.now();
    await wait(preparedMs);
  }
  await engine.startRecording(engine.createDictation());
  openedAt ??= performance.now();
  await wait(lastingMs);
  const openSeconds = (performance.now() - openedAt) / 1000;
  engine.stopRecording();
  const { audio, durationSeconds, rawWav } = await handedOver;
  engine.cleanup();
  return {
    openSeconds,
    durationSeconds: durationSeconds ?? 0,
    copy: samplesOf(rawWav),
    compressed: samplesOf(new Uint8Array(await (await convertToWav(audio)).arrayBuffer())),
  };
}

/** As a meeting does with its microphone. */
async function listen(): Promise<void> {
  const pipeline = await openPcmPipeline(await mediaDevices.getUserMedia({ audio: true }), () => undefined);
  await wait(OPENING_MS);
  await pipeline.close();
}

Object.assign(globalThis, { record, listen });
