import { bridge } from './bridge/index.ts';

/** The service reaches the clipboard on every desktop; the page does in its place when that fails. */
export async function copyText(text: string): Promise<boolean> {
  if (!text.trim()) return false;
  const { success } = await bridge.writeClipboard(text).catch(() => ({ success: false }));
  if (success) return true;
  return navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  );
}
