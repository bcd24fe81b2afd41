/*
 * Builds the Whisper and Parakeet managers with their GPU support and registers the channels
 * through which windows use them. GPU support comes first, since Whisper takes its libraries and
 * packs from it. Both engines share one download status, and their servers are registered as
 * sidecars so that they can be shut down. Models are loaded by the returned `start`, which first
 * waits for servers of an earlier run to be gone.
 */
import type { Logger } from '../../shared/logger.ts';
import { LocalModelDownloadStatus } from '../../shared/speech/localModelDownloadStatus.ts';
import type { EnvironmentManager } from '../core/environment/environmentManager.ts';
import type { Hub } from '../core/hub/hub.ts';
import type { SidecarPidFiles } from '../core/processes/sidecarPidFiles.ts';
import type { SidecarRegistry } from '../core/processes/sidecarRegistry.ts';
import { createGpuSupport } from './gpu/createGpuSupport.ts';
import { type GpuChannelNeeds, registerGpuChannels } from './gpu/gpuChannels.ts';
import type { GpuDetectionNeeds } from './gpu/gpuDetection.ts';
import { registerWhisperPackChannels } from './gpu/whisperPackChannels.ts';
import { registerRecordingLockChannels } from './recordingLock.ts';
import { registerParakeetChannels } from './sherpa/parakeetChannels.ts';
import { ParakeetManager } from './sherpa/parakeetManager.ts';
import { registerSpeechChannels, type SpeechChannelNeeds } from './speechChannels.ts';
import { VoiceActivitySettings } from './voiceActivitySettings.ts';
import { GpuFailures } from './whisper/gpuFailures.ts';
import { resetWhisperGpuFailureOnUpgrade } from './whisper/resetWhisperGpuFailureOnUpgrade.ts';
import { WhisperManager } from './whisper/whisperManager.ts';
import type { WhisperServerNeeds } from './whisper/whisperServerManager.ts';

export interface SpeechNeeds
  extends Pick<SpeechChannelNeeds, 'controlPanel' | 'openPath'>,
    Pick<GpuChannelNeeds, 'restartLanguageModelServer'>,
    Pick<GpuDetectionNeeds, 'graphics'> {
  logger: Logger;
  userData: string;
  version: string;
  environment: EnvironmentManager;
  hub: Hub;
  pidFiles: SidecarPidFiles;
  sidecars: SidecarRegistry;
  /** Settles when no server of an earlier run holds a port any more. */
  leftoversGone: Promise<unknown>;
  watchHelperProcess?: WhisperServerNeeds['watchHelperProcess'];
  trackTelemetry?: SpeechChannelNeeds['trackTelemetry'];
}

/** Builds local speech recognition and answers the windows for it. Nothing runs before `start`. */
export function createSpeech(needs: SpeechNeeds) {
  // Without a telemetry function an empty one steps in. It is passed after `...needs` below, so
  // that it also replaces an explicit undefined.
  const { logger, hub, environment, sidecars, leftoversGone, trackTelemetry = () => undefined } = needs;
  const gpu = createGpuSupport(needs);
  const whisper = new WhisperManager({
    ...needs,
    // Passed as a function, so the CUDA libraries are looked up when Whisper asks for them and not
    // while the app is being put together.
    findCudaLibraryFolders: async () => (await gpu.detection.findCudaRuntime()).extraLibraryDirs,
  });
  // GPU support may come without packs; Whisper then gets an empty set.
  whisper.setGpuBinaryManagers(gpu.packs ?? {});
  const parakeet = new ParakeetManager(needs);
  const voiceActivity = new VoiceActivitySettings();
  const downloads = new LocalModelDownloadStatus();
  const gpuFailures = new GpuFailures({ logger, settings: environment, whisper, push: hub.push });
  // Registered before any server runs. The manager is asked for its server only at shutdown.
  sidecars.register('whisper', () => whisper.serverManager.shutDown());
  sidecars.register('parakeet', () => parakeet.serverManager.wsServer.shutDown());
  registerSpeechChannels(hub, { ...needs, whisper, voiceActivity, downloads, trackTelemetry });
  registerParakeetChannels(hub, { ...needs, parakeet, downloads, trackTelemetry });
  registerRecordingLockChannels(hub);
  registerGpuChannels(hub, { ...needs, ...gpu, whisper });
  registerWhisperPackChannels(hub, { ...needs, ...gpu, whisper, gpuFailures });
  return {
    whisper,
    parakeet,
    voiceActivity,
    /** Of every kind of local model. */
    downloads,
    llamaVulkanPack: gpu.llamaPack,
    /** Loads the model that the user dictates with, so that the first dictation need not wait for it. */
    async start(): Promise<void> {
      // A server left over from an earlier run could still hold a port, so no model is loaded
      // before this settles.
      await leftoversGone;
      // Packs are healed and the remembered GPU failure is dealt with before the engines start,
      // because loading a model may depend on both.
      gpu.healPacks();
      resetWhisperGpuFailureOnUpgrade(needs);
      // Read here and not in `createSpeech`, so that values set between building and starting
      // count. An unset provider becomes an empty string; the models and the language may stay
      // undefined.
      const { LOCAL_TRANSCRIPTION_PROVIDER: localTranscriptionProvider = '' } = process.env;
      const {
        LOCAL_WHISPER_MODEL: whisperModel,
        PARAKEET_MODEL: parakeetModel,
        DICTATION_LANGUAGE: language,
      } = process.env;
      // Both engines get the chosen provider and load side by side. If either rejects, `start`
      // rejects too and the GPUs are not logged.
      await Promise.all([
        whisper.initializeAtStartup({ localTranscriptionProvider, whisperModel }),
        parakeet.initializeAtStartup({ localTranscriptionProvider, parakeetModel, language }),
      ]);
      await gpu.detection.logDetectedGpus();
    },
  };
}
