/*
 * Offers the system default, the built-in microphone and the other inputs in one select. The store
 * keeps a mode and a saved device apart, so the picker folds both into one value and `choose`
 * splits it again.
 */
import { useTranslation } from 'react-i18next';
import { useSettingsStore } from '../../../settings/index.ts';
import { MicrophoneIcon } from '../../kit/icons/index.ts';
import { SettingsSelect } from '../shared/index.ts';
import { useMicrophoneDevices } from './useMicrophoneDevices.ts';

/**
 * These two stand for modes and share the value space with device ids, so they must never equal a
 * real one.
 */
const SYSTEM_MIC_ID = '__system__';
const BUILT_IN_MIC_ID = '__built-in__';

export function MicrophonePicker({ label }: { label: string }) {
  const { t } = useTranslation();
  const state = useSettingsStore();
  const {
    microphoneSelectionMode: mode,
    selectedMicDeviceId: savedId,
    selectedMicDeviceLabel: savedLabel,
  } = state;
  const { devices, systemDefaultLabel } = useMicrophoneDevices(
    savedId,
    savedLabel,
    state.setSelectedMicDevice,
  );
  // The 'default' entry is an alias of another input, so it must not pass for the built-in one.
  const builtIn = devices.find(({ isBuiltIn, deviceId }) => isBuiltIn && deviceId !== 'default');
  const others = devices.filter(
    (device) => device !== builtIn && device.deviceId && device.deviceId !== 'default',
  );
  // Keeps an unplugged device in the list, or the select would have no option for its value.
  const isSavedUnlisted =
    mode === 'specific' && savedId !== '' && !others.some(({ deviceId }) => deviceId === savedId);

  const options = [
    {
      value: SYSTEM_MIC_ID,
      label: systemDefaultLabel
        ? t('settingsView.dictation.mic.systemDefaultNamed', { device: systemDefaultLabel })
        : t('microphoneSettings.systemDefault'),
    },
    ...(builtIn ? [{ value: BUILT_IN_MIC_ID, label: builtIn.label }] : []),
    ...others.map((device) => ({ value: device.deviceId, label: device.label })),
    ...(isSavedUnlisted
      ? [{ value: savedId, label: savedLabel || t('microphoneSettings.unknownDevice') }]
      : []),
  ];

  function choose(value: string): void {
    if (value === SYSTEM_MIC_ID || value === BUILT_IN_MIC_ID) {
      state.setMicrophoneSelectionMode(value === SYSTEM_MIC_ID ? 'system' : 'built-in');
      return;
    }
    // An unlisted device has no entry to read a label from, so it keeps the saved one.
    state.setSelectedMicDevice(
      value,
      devices.find(({ deviceId }) => deviceId === value)?.label ?? savedLabel,
    );
    state.setMicrophoneSelectionMode('specific');
  }

  const value = { system: SYSTEM_MIC_ID, 'built-in': BUILT_IN_MIC_ID, specific: savedId }[mode];
  return (
    <SettingsSelect
      label={label}
      icon={MicrophoneIcon}
      options={options}
      value={value}
      onValueChange={choose}
    />
  );
}
