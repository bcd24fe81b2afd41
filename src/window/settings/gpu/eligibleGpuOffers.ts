import type { StoredSettings } from '../table/index.ts';

/** The settings that say what runs on this machine. */
export type GpuOfferInputs = Pick<
  StoredSettings,
  | 'useLocalWhisper'
  | 'localTranscriptionProvider'
  | 'useCleanupModel'
  | 'cleanupMode'
  | 'useDictationAgent'
  | 'dictationAgentMode'
>;

export interface GpuOffers {
  /** The whisper server's pack. */
  transcription: boolean;
  /** The language-model server's pack, by the settings section that installs it. */
  intelligence: 'cleanup' | 'dictationAgent' | null;
}

export const NO_GPU_OFFERS: GpuOffers = { transcription: false, intelligence: null };

/** A pack is only of use to an engine that runs here; elsewhere its settings have nothing to install. */
export function eligibleGpuOffers(settings: GpuOfferInputs): GpuOffers {
  const cleansUpHere = settings.useCleanupModel && settings.cleanupMode === 'local';
  const assistsHere = settings.useDictationAgent && settings.dictationAgentMode === 'local';
  return {
    transcription: settings.useLocalWhisper && settings.localTranscriptionProvider === 'whisper',
    intelligence: cleansUpHere ? 'cleanup' : assistsHere ? 'dictationAgent' : null,
  };
}
