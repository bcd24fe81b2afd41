// Loaded into a page by the test beside it: records with the real engine from the microphone that the settings name.

import { silentLogger } from '../../src/shared/logger.ts';
import { AudioManager } from '../../src/window/recording/engine/audioManager.ts';
import {
  followsSystemDefaultMic,
  type MicrophoneSettings,
} from '../../src/window/recording/microphone/microphoneSelection.ts';
import { createMicrophoneResolver } from '../../src/window/recording/microphone/preferredMicrophone.ts';
import type { RecordingBridge } from '../../src/window/recording/recordingBridge.ts';
import type { RecordingSettings } from '../../src/window/recording/recordingSettings.ts';
import { noReasoning } from '../../src/window/recording/testing/noReasoning.ts';
import { noStreaming } from '../../src/window/recording/testing/noStreaming.ts';

let settings = {
  transcriptionMode: 'local',
  localTranscriptionProvider: 'whisper',
  preferredLanguage: 'auto',
  micWarmHoldSeconds: 0,
} as Partial<RecordingSettings> as RecordingSettings;
let changed: (settings: RecordingSettings) => void = () => undefined;

const bridge = {
  micWarmHoldChanged: () => undefined,
  getSystemDefaultMicrophone: async () => ({ name: '', platform: 'linux', source: 'unavailable' }),
  dismissDictationPreview: async () => ({ success: true }),
} as unknown as RecordingBridge;

const manager = new AudioManager({
  settings: {
    get: () => settings,
    subscribe(listener) {
      changed = listener;
      return () => undefined;
    },
  },
  bridge,
  logger: silentLogger,
  textRules: {} as never,
  createReasoning: noReasoning,
  createStreaming: () => noStreaming,
  resolveMicrophone: createMicrophoneResolver({
    platform: 'linux',
    getSettings: () => settings,
    mediaDevices: navigator.mediaDevices,
    getSystemDefault: bridge.getSystemDefaultMicrophone,
  }),
  followsSystemDefaultMic,
  createHistory: () => ({ saveDiscardedTranscription: async () => undefined }) as never,
  createTranscription: () => ({
    listenAlong: () => null,
    warmUp: () => undefined,
    abort: () => undefined,
    processAudio: async () => undefined,
  }),
});

/** As a user does in the settings, from the list of what is there. */
async function choose(label: string): Promise<void> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  const chosen: MicrophoneSettings = {
    microphoneSelectionMode: 'specific',
    selectedMicDeviceId: devices.find((device) => device.label === label)?.deviceId ?? '',
    selectedMicDeviceLabel: label,
  };
  settings = { ...settings, ...chosen } as Partial<RecordingSettings> as RecordingSettings;
  changed(settings);
}

const start = () => manager.startRecording(manager.createDictation());
const cancel = () => manager.cancelRecording();
Object.assign(globalThis, { engine: { choose, start, cancel } });
