import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings, type SettingsFields, useSettingsStore } from '../../settings/index.ts';
import { trackTelemetry } from '../../telemetry/index.ts';
import * as textRules from '../../text/index.ts';
import { type AudioPlatform, browserAudio } from '../audio/audioPlatform.ts';
import { AudioManager } from '../engine/audioManager.ts';
import { FinishedDictations } from '../history/finishedDictations.ts';
import { followsSystemDefaultMic } from '../microphone/microphoneSelection.ts';
import { createMicrophoneResolver } from '../microphone/preferredMicrophone.ts';
import { createLazyReasoning } from '../reasoning/lazyReasoning.ts';
import { STREAMING_PROVIDERS } from '../streaming/streamingProviders.ts';
import { StreamingRecorder } from '../streaming/streamingRecorder.ts';
import { createLazyCloudEngine } from '../transcription/lazyCloudEngine.ts';
import { Transcription } from '../transcription/transcription.ts';

const outside = { bridge, getSettings, logger };

const onSettingsChange = (listener: (settings: SettingsFields) => void) =>
  useSettingsStore.subscribe(listener);

/** The pill's recording engine with everything it needs of this window. */
export const createRecordingEngine = (platform: AudioPlatform = browserAudio): AudioManager =>
  new AudioManager({
    ...outside,
    platform,
    settings: { get: getSettings, subscribe: onSettingsChange },
    textRules,
    createReasoning: createLazyReasoning,
    resolveMicrophone: createMicrophoneResolver({
      platform: bridge.getPlatform(),
      getSettings,
      mediaDevices: platform.mediaDevices,
      getSystemDefault: (options) => bridge.getSystemDefaultMicrophone(options),
    }),
    followsSystemDefaultMic,
    createHistory: ({ state, work }) => new FinishedDictations({ ...outside, trackTelemetry, state, work }),
    createTranscription: (core, history) =>
      new Transcription({ ...outside, core, history, cloud: createLazyCloudEngine(core) }),
    createStreaming: (surroundings) =>
      new StreamingRecorder({
        ...outside,
        ...surroundings,
        onSettingsChange,
        bindingOf: (provider) => STREAMING_PROVIDERS[provider](bridge),
        cloud: createLazyCloudEngine(surroundings.core),
      }),
  });
