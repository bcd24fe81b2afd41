import type { TFunction } from 'i18next';
import type { Platform } from '../../shared/platform.ts';
import { bridge } from '../bridge/index.ts';

const PLACES: Record<Platform, { sound: string; privacy: string }> = {
  win32: {
    sound: 'hooks.permissions.paths.windowsMicrophone',
    privacy: 'hooks.permissions.paths.windowsMicrophone',
  },
  linux: { sound: 'hooks.permissions.paths.linuxSound', privacy: 'hooks.permissions.paths.linuxPrivacy' },
  darwin: {
    sound: 'hooks.permissions.paths.defaultSound',
    privacy: 'hooks.permissions.paths.defaultPrivacy',
  },
};

const TEXTS_BY_NAME = new Map([
  ['NotFoundError', 'hooks.permissions.micErrors.noMicrophones'],
  ['NotAllowedError', 'hooks.permissions.micErrors.permissionDenied'],
  ['SecurityError', 'hooks.permissions.micErrors.permissionDenied'],
  ['NotReadableError', 'hooks.permissions.micErrors.couldNotStart'],
  ['AbortError', 'hooks.permissions.micErrors.couldNotStart'],
]);

/** Why the microphone did not open, and where on this system that is mended. */
export function describeMicError(error: unknown, t: TFunction, platform = bridge.getPlatform()): string {
  if (typeof error !== 'object' || error === null) return t('hooks.permissions.micErrors.accessFailed');
  const { name = '', message = '' }: Partial<Error> = error;
  const places = { settingsPath: t(PLACES[platform].sound), privacyPath: t(PLACES[platform].privacy) };
  const known = TEXTS_BY_NAME.get(name);
  if (known) return t(known, places);
  if (/no audio input|not available/i.test(message))
    return t('hooks.permissions.micErrors.noActiveInput', places);
  return t('hooks.permissions.micErrors.unknown', {
    error: message || t('hooks.permissions.micErrors.unknownFallback'),
  });
}
