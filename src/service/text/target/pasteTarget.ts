/** The program or window that a text goes to, as it was found when the hotkey was pressed. */
export type PasteTarget =
  | { kind: 'mac-pid'; pid: number; appName?: string | null }
  | {
      kind: 'win-hwnd';
      /** The handle in hexadecimal, as the helper prints it. */
      id: string;
      windowClass: string | null;
      exeName: string | null;
      isTerminal: boolean;
    }
  | { kind: 'x11-window'; id: string; windowClass: string | null; isFileDialog?: true }
  | {
      kind: 'kde-window' | 'hyprland-window' | 'sway-window';
      id: string;
      windowClass: string | null;
      pid: number | null;
    }
  /** GNOME and others name no native window, and not every program is on the accessibility bus: browsers seldom are. */
  | { kind: 'unnamed'; id: 'in front' }
  /** A process that the accessibility bus names. */
  | { kind: 'atspi-pid'; id: string; isFileDialog?: true };

export type WindowsTarget = Extract<PasteTarget, { kind: 'win-hwnd' }>;

/** Where the system tells it by itself. */
export function processOf(target: PasteTarget): number | null {
  if (target.kind === 'atspi-pid') return Number(target.id);
  return 'pid' in target ? target.pid : null;
}

/** While a program is busy the desktop may name its window, and the accessibility bus its process a moment later. */
export function isSameTarget(one: PasteTarget, other: PasteTarget): boolean {
  const process = processOf(one);
  if (one.kind !== other.kind) return process !== null && process === processOf(other);
  return 'id' in one && 'id' in other ? one.id === other.id : process === processOf(other);
}

/** All names that are known of a target, to look for parts of them. */
export function signatureOf(target: PasteTarget): string {
  const names = [
    'exeName' in target && target.exeName,
    'windowClass' in target && target.windowClass,
    'appName' in target && target.appName,
  ];
  return names.filter(Boolean).join(' ').toLowerCase();
}
