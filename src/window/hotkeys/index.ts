export { formatHotkeyLabel, formatHotkeyListLabel, getDefaultHotkey } from './hotkeyLabels.ts';
export { useHotkey } from './useHotkey.ts';
export { type HotkeyModeInfo, useHotkeyModeInfo } from './useHotkeyModeInfo.ts';
export { type UseHotkeyRegistrationOptions, useHotkeyRegistration } from './useHotkeyRegistration.ts';
export { validateHotkeyForSlot } from './validateHotkeyForSlot.ts';
