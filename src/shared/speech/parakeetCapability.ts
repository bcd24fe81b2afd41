/*
 * Decides whether a system may run the Parakeet models, turning down only a Mac whose known
 * version is below the minimum. The answer comes as a value to branch on, or as a thrown error
 * built from that same value, so the two can't disagree.
 */
import type { Platform } from '../platform.ts';

export const PARAKEET_MINIMUM_MACOS_VERSION = '15.5';
export const PARAKEET_UNSUPPORTED_OS_CODE = 'PARAKEET_UNSUPPORTED_OS';

const UNSUPPORTED = {
  supported: false,
  code: PARAKEET_UNSUPPORTED_OS_CODE,
  message:
    'Parakeet requires macOS 15.5 or later. Use cloud transcription (or Whisper where supported) on this Mac.',
  minimumMacOSVersion: PARAKEET_MINIMUM_MACOS_VERSION,
} as const;

export type ParakeetCapability = { readonly supported: true } | typeof UNSUPPORTED;

interface System {
  platform: Platform;
  /** Of the operating system, where it can be told. */
  version?: string | undefined;
}

/** Compares versions part by part; a missing or unreadable part counts as 0. */
export function compareVersions(left: string, right: string): -1 | 0 | 1 {
  // A part such as "5b" gives NaN, which becomes 0, so "15.5b" is compared as 15.0.
  const parts = [left, right].map((version) => version.split('.').map((part) => Number(part) || 0));
  const [ours = [], theirs = []] = parts;
  for (let index = 0; index < Math.max(ours.length, theirs.length); index++) {
    // The shorter version is filled up with zeros: 15.5 equals 15.5.0, while 14.2.1 loses to 15 at
    // the first part.
    const difference = (ours[index] ?? 0) - (theirs[index] ?? 0);
    if (difference !== 0) return difference > 0 ? 1 : -1;
  }
  return 0;
}

/** Whether this machine can run the Parakeet family at all. */
export const getParakeetCapability = ({ platform, version }: System): ParakeetCapability =>
  platform !== 'darwin' || !version || compareVersions(version, PARAKEET_MINIMUM_MACOS_VERSION) >= 0
    ? { supported: true }
    : UNSUPPORTED;

export function assertParakeetSupported(system: System): void {
  const capability = getParakeetCapability(system);
  if (capability.supported) return;
  const { code, message, minimumMacOSVersion } = capability;
  // The code and the minimum travel on the error itself, so a caller can recognise this refusal
  // without reading its message.
  throw Object.assign(new Error(message), { code, minimumMacOSVersion });
}
