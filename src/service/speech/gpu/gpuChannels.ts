/*
 * Lets a window read the graphics cards and choose one for each local server. Questions about
 * cards go straight to `GpuDetection`, while a choice is checked, compared with the present one,
 * handed to `syncStartupEnv` and followed by a restart of the server concerned. The variables
 * named in `CARD_SETTINGS` hold the choice, and both reading it and comparing it go through
 * `process.env`.
 */
import { gpuMembers } from '../../../shared/bridge/localSpeech.ts';
import { only } from '../../../shared/bridge/member.ts';
import { llamaServerMembers } from '../../../shared/bridge/reasoning.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { EnvironmentManager } from '../../core/environment/environmentManager.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { WhisperManager } from '../whisper/whisperManager.ts';
import type { GpuDetection } from './gpuDetection.ts';

export interface GpuChannelNeeds {
  detection: GpuDetection;
  whisper: WhisperManager;
  environment: Pick<EnvironmentManager, 'syncStartupEnv'>;
  /** Starts the language-model server anew, if it runs. */
  restartLanguageModelServer?(): Promise<unknown>;
  logger: Logger;
}

const CARD_SETTINGS = {
  transcription: 'TRANSCRIPTION_GPU_UUID',
  intelligence: 'INTELLIGENCE_GPU_UUID',
} as const;
type Purpose = keyof typeof CARD_SETTINGS;

/**
 * Values from a window are checked at run time because their types prove nothing there. The check
 * has to come before the lookup in `CARD_SETTINGS`, where another string would find no setting.
 */
const isPurpose = (value: unknown): value is Purpose => value === 'transcription' || value === 'intelligence';
/** Empty for no choice. The identifier becomes a variable of the service and its children. */
const isCardId = (value: unknown): value is string =>
  typeof value === 'string' && /^(GPU-[A-Za-z0-9-]+)?$/.test(value);

/** The graphics cards, and which of them each local server works on. */
export function registerGpuChannels(hub: Hub, needs: GpuChannelNeeds): void {
  const { detection, whisper, environment, logger } = needs;
  const restart = async (purpose: Purpose, change: { from: string; to: string }) => {
    if (purpose === 'intelligence') {
      logger.info('Restarting llama-server for GPU change', change);
      await needs.restartLanguageModelServer?.();
    } else if (whisper.getServerStatus().running) {
      logger.info('Restarting whisper-server for GPU change', change);
      await whisper.restartServerWithGpuPreference();
    }
  };

  hub.handle(gpuMembers, {
    listGpus: () => detection.listNvidiaGpus(),
    detectGpu: () => detection.detectNvidiaGpu(),
    // An unknown purpose and an unset variable both give an empty string, which `isCardId` also
    // accepts as no choice.
    getGpuDeviceIndex: (_window, purpose) =>
      (isPurpose(purpose) && process.env[CARD_SETTINGS[purpose]]) || '',
    setGpuDeviceIndex: async (_window, purpose, id) => {
      if (!isPurpose(purpose) || !isCardId(id)) return { success: false };
      const setting = CARD_SETTINGS[purpose];
      const from = process.env[setting] ?? '';
      // Choosing the same card again ends here, so it interrupts no server.
      if (id === from) return { success: true };
      // `from` is read before this call, since the log needs the earlier value. No choice is
      // passed on as null, not as an empty string.
      environment.syncStartupEnv({ [setting]: id || null });
      // The choice is already handed over, so a failed restart is logged and the answer remains a
      // success.
      try {
        await restart(purpose, { from, to: id });
      } catch (failure) {
        logger.error('Failed to restart server after GPU change', { purpose }, failure);
      }
      return { success: true };
    },
  });
  hub.handle(only(llamaServerMembers, 'detectVulkanGpu'), {
    detectVulkanGpu: () => detection.detectVulkanGpu(),
  });
}
