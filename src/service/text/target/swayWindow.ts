import type { OutsidePrograms } from '../outsidePrograms.ts';
import { type ActiveWindow, unknownWindow } from './activeWindow.ts';

/** What sway says of a window or of what holds windows. */
interface Node {
  id?: number;
  type?: string;
  focused?: boolean;
  pid?: number;
  app_id?: string | null;
  /** The X11 window, for a program of that kind. */
  window?: number | null;
  window_properties?: { class?: string };
  nodes?: Node[];
  floating_nodes?: Node[];
}

export interface SwayWindow extends ActiveWindow {
  /** Of a native program too. */
  node: string | null;
}

const ANSWER_MS = 500;
const unknown: SwayWindow = { ...unknownWindow, node: null };

export async function findSwayWindow(programs: Pick<OutsidePrograms, 'run'>): Promise<SwayWindow> {
  const { code, stdout } = await programs.run('swaymsg', ['-t', 'get_tree'], { timeoutMs: ANSWER_MS });
  const focused = code === 0 ? findFocused(JSON.parse(stdout)) : null;
  if (!focused) return unknown;
  // An empty one. While a menu has the keyboard, nothing is called focused
  if (focused.type === 'workspace') return { ...unknown, isNobody: true };
  const { pid = null, app_id, window, window_properties } = focused;
  const windowClass = (app_id || window_properties?.class)?.toLowerCase() ?? null;
  return { id: window ? String(window) : null, node: String(focused.id), windowClass, pid };
}

function findFocused(node: Node): Node | null {
  if (node.focused) return node;
  for (const part of [...(node.nodes ?? []), ...(node.floating_nodes ?? [])]) {
    const found = findFocused(part);
    if (found) return found;
  }
  return null;
}
