import type { DesktopClipboard } from './desktopClipboard.ts';

/**
 * Whether a program has taken the clipboard and left nothing there. An office program does so when it loses and takes it
 * in one moment, and the user has copied nothing then.
 */
export async function holdsNothing(clipboard: Pick<DesktopClipboard, 'save'>): Promise<boolean> {
  const content = await clipboard.save().catch(() => null);
  return content !== null && !content.text && !content.forms;
}
