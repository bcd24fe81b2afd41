import { useCallback, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { getValidationMessage } from '../../shared/hotkeys/hotkeyValidator.ts';
import { bridge } from '../bridge/index.ts';
import { formatHotkeyListLabel } from './hotkeyLabels.ts';

export interface UseHotkeyRegistrationOptions {
  onSuccess?(hotkey: string): void;
  onError?(message: string, hotkey: string): void;
  showSuccessToast?: boolean;
  showErrorToast?: boolean;
  /** Without it nothing is shown. */
  showAlert?(alert: { title: string; description: string }): void;
  /** Dictation's own when it is left out. */
  registerFn?(hotkey: string): Promise<{ success: boolean; message?: string }>;
}

export interface UseHotkeyRegistrationResult {
  /** Answers whether the hotkey, or the list of them, is bound now. */
  registerHotkey(hotkey: string): Promise<boolean>;
  isRegistering: boolean;
  lastError: string | null;
  clearError(): void;
}

/** Registers one hotkey at a time and tells the user how it went. */
export function useHotkeyRegistration({
  onSuccess,
  onError,
  showSuccessToast = true,
  showErrorToast = true,
  showAlert,
  registerFn = bridge.updateHotkey,
}: UseHotkeyRegistrationOptions = {}): UseHotkeyRegistrationResult {
  const { t } = useTranslation();
  const [isRegistering, setIsRegistering] = useState(false);
  const [lastError, setLastError] = useState<string | null>(null);
  const inFlight = useRef(false);

  const registerHotkey = useCallback(
    async (hotkey: string): Promise<boolean> => {
      const text = (key: string, values = {}) => t(`hooks.hotkeyRegistration.${key}`, values);
      const refuse = (title: string, message: string) => {
        setLastError(message);
        if (showErrorToast) showAlert?.({ title: text(`titles.${title}`), description: message });
        onError?.(message, hotkey);
        return false;
      };

      if (inFlight.current) return false;
      if (!hotkey.trim()) return refuse('invalidHotkey', text('errors.enterValidHotkey'));
      const objection = getValidationMessage(hotkey, bridge.getPlatform(), t);
      if (objection) return refuse('invalidHotkey', objection);

      inFlight.current = true;
      setIsRegistering(true);
      setLastError(null);
      try {
        const answer = await registerFn(hotkey);
        if (!answer?.success) {
          return refuse('notRegistered', answer?.message || text('errors.couldNotRegister'));
        }
        if (showSuccessToast) {
          const description = text('messages.nowUsing', { hotkey: formatHotkeyListLabel(hotkey) });
          showAlert?.({ title: text('titles.saved'), description });
        }
        onSuccess?.(hotkey);
        return true;
      } catch (failure) {
        return refuse('error', failure instanceof Error ? failure.message : text('errors.failedToRegister'));
      } finally {
        inFlight.current = false;
        setIsRegistering(false);
      }
    },
    [t, onSuccess, onError, showSuccessToast, showErrorToast, showAlert, registerFn],
  );
  const clearError = useCallback(() => setLastError(null), []);
  return { registerHotkey, isRegistering, lastError, clearError };
}
