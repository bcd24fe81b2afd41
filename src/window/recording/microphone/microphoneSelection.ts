import type { SystemDefaultMicrophoneInfo } from '../../../shared/bridge/systemAccess.ts';
import { comparableLabel, isBuiltInMicrophone } from './microphoneLabel.ts';

/** Follow the system, the first built-in one, or the one that the user picked. */
export const MICROPHONE_SELECTION_MODES = ['system', 'built-in', 'specific'] as const;
export type MicrophoneSelectionMode = (typeof MICROPHONE_SELECTION_MODES)[number];

export interface MicrophoneSettings {
  microphoneSelectionMode?: string;
  /** Tells the mode in settings from before there were modes. */
  preferBuiltInMic?: boolean;
  selectedMicDeviceId?: string;
  selectedMicDeviceLabel?: string;
}

type InputEntry = Pick<MediaDeviceInfo, 'deviceId' | 'label'> & Partial<Pick<MediaDeviceInfo, 'kind'>>;
type SystemDefault = Pick<SystemDefaultMicrophoneInfo, 'name'> | null;

type SystemStatus =
  | 'native-exact'
  | 'native-compatible'
  | 'chromium-default'
  | 'chromium-default-unmatched'
  | 'native-unmatched'
  | 'unavailable';
type SpecificStatus = 'default' | 'exact' | 'remapped' | 'ambiguous' | 'missing';

interface Choice<Status> {
  device: InputEntry | null;
  status: Status;
}

/** Which input was chosen, and how. */
export interface MicrophoneResolution extends Choice<SystemStatus | SpecificStatus | 'built-in'> {
  mode: MicrophoneSelectionMode;
  /** What the system called its default. */
  systemDefault?: SystemDefault;
}

/** Entries that stand for another one. Among the matches they would make every device tie with itself. */
const CHROMIUM_ALIAS_DEVICE_IDS: readonly string[] = ['default', 'communications'];
/** Shorter names are contained in too many others. */
const CONTAINED_NAME_MIN_LENGTH = 8;

const isInput = ({ kind }: InputEntry): boolean => kind === 'audioinput';
const isPhysical = ({ deviceId }: InputEntry): boolean => !CHROMIUM_ALIAS_DEVICE_IDS.includes(deviceId);
const only = (matches: readonly InputEntry[]): InputEntry | null =>
  matches.length === 1 ? (matches[0] ?? null) : null;

export function getMicrophoneSelectionMode(settings: MicrophoneSettings = {}): MicrophoneSelectionMode {
  const { microphoneSelectionMode, preferBuiltInMic, selectedMicDeviceId } = settings;
  const mode = MICROPHONE_SELECTION_MODES.find((known) => known === microphoneSelectionMode);
  if (mode) return mode;
  if (preferBuiltInMic) return 'built-in';
  return selectedMicDeviceId && selectedMicDeviceId !== 'default' ? 'specific' : 'system';
}

export const followsSystemDefaultMic = (settings: MicrophoneSettings): boolean =>
  settings.microphoneSelectionMode
    ? settings.microphoneSelectionMode === 'system'
    : getMicrophoneSelectionMode(settings) === 'system';

/** Finds the system's default by its name, and leaves it to the browser where no single device has that name. */
export function resolveSystemDefaultMicDevice(
  devices: readonly InputEntry[],
  systemDefault: SystemDefault,
): Choice<SystemStatus> & { systemDefault: SystemDefault } {
  const inputs = devices.filter(isInput);
  const named = systemDefault?.name?.trim() ?? '';
  const target = comparableLabel(named);
  const matching = (matches: (label: string) => boolean) =>
    only(inputs.filter(isPhysical).filter(({ label }) => matches(comparableLabel(label))));
  const choose = (device: InputEntry | null, status: SystemStatus) => ({ device, status, systemDefault });

  const exact = matching((label) => target !== '' && label === target);
  if (exact) return choose(exact, 'native-exact');
  const compatible = matching(
    (label) =>
      Math.min(label.length, target.length) >= CONTAINED_NAME_MIN_LENGTH &&
      (label.includes(target) || target.includes(label)),
  );
  if (compatible) return choose(compatible, 'native-compatible');
  const runtimeDefault = inputs.find(({ deviceId }) => deviceId === 'default');
  if (runtimeDefault)
    return choose(runtimeDefault, named ? 'chromium-default-unmatched' : 'chromium-default');
  return choose(null, named ? 'native-unmatched' : 'unavailable');
}

/** Finds the device that the user picked, also after the browser has given it another id. */
export function resolveMicDeviceSelection(
  devices: readonly InputEntry[],
  savedId?: string,
  savedLabel?: string,
): Choice<SpecificStatus> {
  if (!savedId) return { device: null, status: 'default' };
  const candidates = devices.filter((entry) => !entry.kind || isInput(entry));
  const exact = candidates.find(({ deviceId }) => deviceId === savedId);
  if (exact) return { device: exact, status: 'exact' };
  const named = savedLabel
    ? candidates.filter(({ deviceId, label }) => deviceId !== 'default' && label === savedLabel)
    : [];
  if (named.length > 1) return { device: null, status: 'ambiguous' };
  const remapped = only(named);
  return { device: remapped, status: remapped ? 'remapped' : 'missing' };
}

export function resolveMicrophoneSelection(
  devices: readonly InputEntry[],
  settings: MicrophoneSettings,
  systemDefault: SystemDefault = null,
): MicrophoneResolution {
  const mode = getMicrophoneSelectionMode(settings);
  const inputs = devices.filter(isInput);
  if (mode === 'system') return { mode, ...resolveSystemDefaultMicDevice(inputs, systemDefault) };
  if (mode === 'specific') {
    const { selectedMicDeviceId, selectedMicDeviceLabel } = settings;
    return { mode, ...resolveMicDeviceSelection(inputs, selectedMicDeviceId, selectedMicDeviceLabel) };
  }
  const device = inputs.find((entry) => isPhysical(entry) && isBuiltInMicrophone(entry.label)) ?? null;
  return { mode, device, status: device ? 'built-in' : 'unavailable' };
}

/** The entry "default" may stand for another device tomorrow. */
export const isCacheableMicrophoneResolution = ({ device }: Pick<MicrophoneResolution, 'device'>): boolean =>
  !!device?.deviceId && device.deviceId !== 'default';

/**
 * A pinned device id went stale: the runtime changed its ids, or the device was unplugged. The id is the
 * only exact constraint of a capture, so a failure that names no constraint means it too.
 */
export function isStaleDeviceError(error: unknown): boolean {
  if (!(error instanceof Error) || error.name !== 'OverconstrainedError') return false;
  const constraint = 'constraint' in error ? error.constraint : '';
  return !constraint || constraint === 'deviceId';
}
