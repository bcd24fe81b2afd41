import type { SystemAudioMode } from '../../../shared/bridge/systemAccess.ts';

/** Linux's capture calls itself "loopback" too, but is not proven with the identifier. */
export const supportsLiveSpeakerIdentification = (
  mode: SystemAudioMode,
  platform: NodeJS.Platform = process.platform,
): boolean => mode === 'native' || (mode === 'loopback' && platform === 'win32');
