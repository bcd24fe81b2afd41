import { useEffect, useState } from 'react';
import type { Platform } from '../../../shared/platform.ts';
import { bridge } from '../../bridge/index.ts';
import { type GpuOffers, NO_GPU_OFFERS } from './eligibleGpuOffers.ts';
import { findWhisperPack } from './whisperPack.ts';

async function lacksLanguageModelPack(): Promise<boolean> {
  const [gpu, pack] = await Promise.all([bridge.detectVulkanGpu(), bridge.getLlamaVulkanStatus()]);
  return gpu.available && pack.supported && !pack.downloaded;
}

/** Narrows the offers to what this machine can use and does not have yet. */
async function findMissingPacks(eligible: GpuOffers): Promise<GpuOffers> {
  const unlessItFails = (question: Promise<boolean>) => question.catch(() => false);
  const [transcription, intelligence] = await Promise.all([
    eligible.transcription &&
      unlessItFails(findWhisperPack().then((pack) => pack?.isOffered === true && !pack.isInstalled)),
    eligible.intelligence !== null && unlessItFails(lacksLanguageModelPack()),
  ]);
  return { transcription, intelligence: intelligence ? eligible.intelligence : null };
}

interface GpuBanner {
  /** The same record for as long as none of its values changes. */
  eligible: GpuOffers;
  dismissed: boolean;
  settingsOpen: boolean;
  platform: Platform;
}

/** What the control panel's banner offers to speed up. */
export function useGpuBannerAvailability({
  eligible,
  dismissed,
  settingsOpen,
  platform,
}: GpuBanner): GpuOffers {
  const [offers, setOffers] = useState(NO_GPU_OFFERS);
  useEffect(() => {
    if (platform === 'darwin' || dismissed || settingsOpen) return;
    // An older question may be answered last, and would bring back an offer that the settings have since ruled out.
    let isNewest = true;
    void findMissingPacks(eligible).then((found) => {
      if (isNewest) setOffers(found);
    });
    return () => {
      isNewest = false;
    };
  }, [eligible, dismissed, settingsOpen, platform]);
  return offers;
}
