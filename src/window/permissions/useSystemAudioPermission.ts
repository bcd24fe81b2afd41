/*
 * Lays the checked access over defaults, so callers get a complete result at all times, and adds a
 * request that asks the user only where the mode allows it.
 */
import type { SystemAudioAccessResult } from '../../shared/bridge/systemAccess.ts';
import { bridge } from '../bridge/index.ts';
import { DEFAULT_SYSTEM_AUDIO_ACCESS } from './systemAudioAccess.ts';
import { useCheckedAccess } from './useCheckedAccess.ts';

const canAskUser = ({ mode, supportsOnboardingGrant }: SystemAudioAccessResult): boolean =>
  mode === 'native' || (mode === 'portal' && supportsOnboardingGrant === true);

/** Whether a meeting may hear the other people on a call. */
export function useSystemAudioPermission() {
  const { access, request, ...checks } = useCheckedAccess(bridge.checkSystemAudioAccess);
  const notYetKnown: SystemAudioAccessResult = { ...DEFAULT_SYSTEM_AUDIO_ACCESS, status: 'unknown' };

  // Spreading a null `access` adds nothing, so the status stays "unknown" until the first answer.
  return {
    ...notYetKnown,
    ...access,
    ...checks,
    openSettings: () => bridge.openSystemAudioSettings(),
    async request(): Promise<boolean> {
      // A request made before the first answer checks first, as the mode decides whether to ask.
      const known = access ?? (await request(bridge.checkSystemAudioAccess));
      if (!known || known.mode === 'unsupported') return false;
      if (!canAskUser(known)) return known.granted;
      return (await request(bridge.requestSystemAudioAccess))?.granted ?? false;
    },
  };
}
