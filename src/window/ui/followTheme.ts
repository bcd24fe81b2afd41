import { getSettings, useSettingsStore } from '../settings/index.ts';
import { showTheme } from './showTheme.ts';

/** Keeps the page in the chosen colour theme, or in the system's where that is the choice. */
export function followTheme(): void {
  const apply = () => showTheme(getSettings().theme);
  apply();
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', apply);
  useSettingsStore.subscribe(apply);
}
