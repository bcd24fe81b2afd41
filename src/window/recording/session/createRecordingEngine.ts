import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings, useSettingsStore } from '../../settings/index.ts';
import { trackTelemetry } from '../../telemetry/index.ts';
import * as textRules from '../../text/index.ts';
import { type AudioPlatform, browserAudio } from '../audio/audioPlatform.ts';
import { AudioManager } from '../engine/audioManager.ts';
import { DictationHistory } from '../history/dictationHistory.ts';
import { followsSystemDefaultMic } from '../microphone/microphoneSelection.ts';
import { createMicrophoneResolver } from '../microphone/preferredMicrophone.ts';
import type { SpeechEngine } from '../transcription/speechEngine.ts';
import { Transcription } from '../transcription/transcription.ts';
import { getAPIKey } from '../transcription/transcriptionKey.ts';

const outside = { bridge, getSettings, logger };

const cloud: SpeechEngine = async () => {
  await getAPIKey(getSettings(), bridge);
  throw new Error('Recordings cannot be sent to a cloud provider yet. Choose a local model in Settings.');
};

/** The pill's recording engine with everything it needs of this window. */
export const createRecordingEngine = (platform: AudioPlatform = browserAudio): AudioManager =>
  new AudioManager({
    ...outside,
    platform,
    settings: { get: getSettings, subscribe: (listener) => useSettingsStore.subscribe(listener) },
    textRules,
    refineTranscript: async (transcript) => transcript.trim(),
    resolveMicrophone: createMicrophoneResolver({
      platform: bridge.getPlatform(),
      getSettings,
      mediaDevices: platform.mediaDevices,
      getSystemDefault: (options) => bridge.getSystemDefaultMicrophone(options),
    }),
    followsSystemDefaultMic,
    createHistory: ({ state }) => new DictationHistory({ ...outside, trackTelemetry, state }),
    createTranscription: (core, history) => new Transcription({ ...outside, core, history, cloud }),
  });
