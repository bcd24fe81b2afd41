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
  | {
      kind: 'x11-window' | 'kde-window' | 'hyprland-window' | 'sway-window';
      id: string;
      windowClass: string | null;
    }
  /** GNOME and others name no native window, and not every program is on the accessibility bus: browsers seldom are. */
  | { kind: 'unnamed'; id: 'in front' }
  /** A process that the accessibility bus names. */
  | { kind: 'atspi-pid'; id: string };

export type WindowsTarget = Extract<PasteTarget, { kind: 'win-hwnd' }>;

const identityOf = (target: PasteTarget) => String(target.kind === 'mac-pid' ? target.pid : target.id);

export const isSameTarget = (one: PasteTarget, other: PasteTarget): boolean =>
  one.kind === other.kind && identityOf(one) === identityOf(other);

/** All names that are known of a target, to look for parts of them. */
export function signatureOf(target: PasteTarget): string {
  const names = [
    'exeName' in target && target.exeName,
    'windowClass' in target && target.windowClass,
    'appName' in target && target.appName,
  ];
  return names.filter(Boolean).join(' ').toLowerCase();
}
