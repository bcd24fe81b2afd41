import type { Logger } from '../../../shared/logger.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

export interface HyprlandWindow {
  address: string | null;
  windowClass: string | null;
  pid: number | null;
}

const ANSWER_MS = 1000;
const UNKNOWN: HyprlandWindow = { address: null, windowClass: null, pid: null };

export async function findHyprlandWindow({
  programs,
  logger,
}: {
  programs: Pick<OutsidePrograms, 'run' | 'commandExists'>;
  logger: Logger;
}): Promise<HyprlandWindow> {
  if (!programs.commandExists('hyprctl')) return UNKNOWN;
  const { code, stdout } = await programs.run('hyprctl', ['activewindow', '-j'], { timeoutMs: ANSWER_MS });
  if (code !== 0) return UNKNOWN;
  const textOf = (value: unknown) => (typeof value === 'string' && value) || null;
  try {
    const window = Object(JSON.parse(stdout)) as Record<string, unknown>;
    return {
      address: textOf(window.address),
      windowClass: textOf(window.class)?.toLowerCase() ?? null,
      pid: Number(window.pid) || null,
    };
  } catch (error) {
    logger.warn('hyprctl window detection failed', { error: String(error) }, 'clipboard');
    return UNKNOWN;
  }
}
