/** `light` and `dark` are the user's choice; anything else leaves it to the system. */
export function showTheme(theme: string | null): void {
  const systemPrefersDark = matchMedia('(prefers-color-scheme: dark)').matches;
  const isDark = theme === 'dark' || (theme !== 'light' && systemPrefersDark);
  for (const element of [document.documentElement, document.body]) element.classList.toggle('dark', isDark);
}
