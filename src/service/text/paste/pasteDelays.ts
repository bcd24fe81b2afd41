/** Milliseconds between the text on the clipboard and the keys that paste it, by what presses them. */
export const PASTE_DELAYS = { darwin: 120, win32_fast: 10, win32_pwsh: 40, linux: 50 } as const;

/** Milliseconds that the program in front has to read the clipboard, before the old one comes back. */
export const RESTORE_DELAYS = {
  darwin: 450,
  win32_fast: 500,
  win32_pwsh: 500,
  linux: 800,
  linux_kde_wayland: 1200,
} as const;
