import { expect, test } from 'vitest';
import { getSettings } from '../settings/index.ts';
import { followTheme } from './followTheme.ts';

const { device } = (
  window as unknown as { happyDOM: { settings: { device: { prefersColorScheme: string } } } }
).happyDOM.settings;

function isDarkWith(system: 'dark' | 'light'): boolean {
  device.prefersColorScheme = system;
  // The test's browser looks at its media queries then.
  window.dispatchEvent(new Event('resize'));
  return document.documentElement.classList.contains('dark');
}

test('a page follows the chosen theme, and the system where that is the choice', () => {
  followTheme();
  const { setTheme } = getSettings();
  const seen = (['auto', 'dark', 'light', 'auto'] as const).map((theme) => {
    setTheme(theme);
    return [isDarkWith('dark'), isDarkWith('light')];
  });
  expect(seen).toEqual([
    [true, false],
    [true, true],
    [false, false],
    [true, false],
  ]);
});
