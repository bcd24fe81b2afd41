import { getSettings, useSettingsStore } from '../settings/index.ts';

/** Keeps the page in the chosen colour theme, or in the system's where that is the choice. */
export function followTheme(): void {
  const systemPrefersDark = matchMedia('(prefers-color-scheme: dark)');
  const apply = () => {
    const { theme } = getSettings();
    const isDark = theme === 'dark' || (theme === 'auto' && systemPrefersDark.matches);
    for (const element of [document.documentElement, document.body]) element.classList.toggle('dark', isDark);
  };
  apply();
  systemPrefersDark.addEventListener('change', apply);
  useSettingsStore.subscribe(apply);
}
