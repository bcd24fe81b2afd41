export { formatHotkeyLabel, formatHotkeyListLabel, getDefaultHotkey } from './hotkeyLabels.ts';
export { validateHotkeyForSlot } from './hotkeyValidation.ts';
export { useHotkey } from './useHotkey.ts';
export { type HotkeyMode, type HotkeyModeInfo, useHotkeyModeInfo } from './useHotkeyModeInfo.ts';
export { type UseHotkeyRegistrationOptions, useHotkeyRegistration } from './useHotkeyRegistration.ts';
