import { jobRoute } from '../jobRoute.ts';
import type { SettingsFields } from '../settingsState.ts';

export interface GpuOffers {
  /** The whisper server's pack. */
  transcription: boolean;
  /** The language-model server's pack, by the settings section that installs it. */
  intelligence: 'cleanup' | 'dictationAgent' | null;
}

export const NO_GPU_OFFERS: GpuOffers = { transcription: false, intelligence: null };

/** A pack is only of use to an engine that runs here; elsewhere its settings have nothing to install. */
export function eligibleGpuOffers(settings: SettingsFields): GpuOffers {
  const dictation = jobRoute(settings, 'dictation');
  const cleansUpHere = settings.useCleanupModel && jobRoute(settings, 'dictationCleanup').mode === 'local';
  const assistsHere = settings.useDictationAgent && jobRoute(settings, 'dictationAgent').mode === 'local';
  return {
    transcription: dictation.mode === 'local' && dictation.provider === 'whisper',
    intelligence: cleansUpHere ? 'cleanup' : assistsHere ? 'dictationAgent' : null,
  };
}
