import type { PasteToolsResult } from '../../../shared/bridge/textInsertion.ts';
import { isWlroots, type LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { RemoteKeyboard } from '../remoteKeyboard/remoteKeyboard.ts';
import type { PasteKeys } from './pasteRequest.ts';
import { canAccessUinput, type Ydotool } from './ydotool.ts';

/** What there is on this machine to press keys with. */
export interface PasteMeans {
  /** The helper that comes with the application was found. */
  helper: boolean;
  session: LinuxSessionInfo;
  uinput: boolean;
  /** The desktop lends its keyboard. */
  portal: boolean;
  commands: Readonly<Record<'xdotool' | 'wtype' | 'hyprctl', boolean>>;
  ydotool: boolean;
}

const firstOf = (ways: ReadonlyArray<readonly [name: string, usable: boolean]>): string[] =>
  ways.filter(([, usable]) => usable).map(([name]) => name);

/** How a text gets into other programs here, for the windows to show. */
function describePasteTools(platform: Platform, means: PasteMeans): PasteToolsResult {
  const { helper } = means;
  const common = { platform, available: true, tools: [] };
  switch (platform) {
    case 'darwin':
      return { ...common, method: helper ? 'cgevent' : 'applescript', requiresPermission: true };
    case 'win32':
      return {
        ...common,
        method: helper ? 'sendinput' : 'powershell',
        requiresPermission: false,
        terminalAware: helper,
      };
    case 'linux':
      return describeLinux(means);
  }
}

function describeLinux({ helper, session, uinput, portal, commands, ydotool }: PasteMeans): PasteToolsResult {
  const { isWayland, desktop, xwaylandAvailable } = session;
  const usesWtype = isWlroots(session);
  const hasWtype = usesWtype && commands.wtype;
  const compositorWays = [
    ['wtype', hasWtype],
    ['hyprland-sendshortcut', desktop === 'hyprland' && commands.hyprctl],
    ['portal', portal],
  ] as const;
  const tools = firstOf([
    ...compositorWays,
    ['xdotool', commands.xdotool && (!isWayland || xwaylandAvailable)],
    ['ydotool', ydotool],
  ]);
  const helperWorks = helper && (!isWayland || uinput || xwaylandAvailable);
  const [method = null] = [
    ...firstOf(compositorWays),
    ...(helperWorks ? [isWayland ? 'uinput' : 'xtest'] : []),
    ...tools,
  ];
  const available = helperWorks || tools.length > 0;
  return {
    platform: 'linux',
    available,
    method,
    requiresPermission: method === 'portal',
    isWayland,
    xwaylandAvailable,
    hasNativeBinary: helper,
    hasUinput: uinput,
    hasWtype,
    isWlroots: usesWtype,
    tools,
    ...(!available && { recommendedInstall: usesWtype ? 'wtype' : 'xdotool' }),
  };
}

export interface PasteToolsNeeds {
  platform: Platform;
  session(): LinuxSessionInfo;
  programs: OutsidePrograms;
  keys: Pick<PasteKeys, 'helper'>;
  ydotool: Ydotool;
  keyboard: Pick<RemoteKeyboard, 'permission'>;
}

export class PasteTools {
  readonly #needs: PasteToolsNeeds;

  constructor(needs: PasteToolsNeeds) {
    this.#needs = needs;
  }

  async checkPasteTools(): Promise<PasteToolsResult> {
    const { platform, session, programs, keys, ydotool, keyboard } = this.#needs;
    return describePasteTools(platform, {
      helper: keys.helper !== null,
      session: session(),
      uinput: canAccessUinput(),
      portal: (await keyboard.permission()) !== 'unavailable',
      commands: {
        xdotool: programs.commandExists('xdotool'),
        wtype: programs.commandExists('wtype'),
        hyprctl: programs.commandExists('hyprctl'),
      },
      ydotool: await ydotool.isYdotoolUsable(),
    });
  }
}
