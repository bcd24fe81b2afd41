import { createContext, type ReactNode, use, useEffect } from 'react';
import { firstPaint } from '../firstPaint.ts';
import { initializeSettings, useSettingsStore } from './settings.ts';
import type { SettingsState } from './settingsState.ts';

const SettingsContext = createContext<SettingsState | null>(null);

/** Stands around all views of a window. */
export function SettingsProvider({ children }: { children: ReactNode }) {
  useEffect(() => void firstPaint().then(initializeSettings), []);
  return <SettingsContext value={useSettingsStore()}>{children}</SettingsContext>;
}

/** All settings, so the view is drawn again on every change. One that needs a single setting asks the store for it. */
export function useSettings(): SettingsState {
  const settings = use(SettingsContext);
  if (!settings) throw new Error('useSettings must be used within a SettingsProvider');
  return settings;
}
