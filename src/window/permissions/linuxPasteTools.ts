import type { TFunction } from 'i18next';
import type { PasteToolsResult } from '../../shared/bridge/textInsertion.ts';

export type LinuxPasteTool = 'wtype' | 'ydotool' | 'xdotool';

export interface LinuxPasteInstallCommand {
  label: string;
  cmd: string;
}

/** A wlroots compositor can paste without wtype, but less reliably. */
export const needsLinuxPasteToolGuidance = (tools: PasteToolsResult): boolean =>
  tools.platform === 'linux' && (!tools.available || (tools.isWlroots === true && !tools.hasWtype));

export function getLinuxPasteInstallCommands(t: TFunction, tool: LinuxPasteTool): LinuxPasteInstallCommand[] {
  const isForX11 = tool === 'xdotool';
  const debian = isForX11
    ? t('pasteToolsInfo.installCommands.debianUbuntuMint')
    : t('pasteToolsInfo.installCommands.debianUbuntuPop');
  return [
    { label: debian, cmd: `sudo apt install ${tool}` },
    { label: t('pasteToolsInfo.installCommands.fedoraRhel'), cmd: `sudo dnf install ${tool}` },
    { label: t('pasteToolsInfo.installCommands.archLinux'), cmd: `sudo pacman -S ${tool}` },
    ...(isForX11
      ? []
      : [{ label: t('pasteToolsInfo.installCommands.openSuse'), cmd: `sudo zypper install ${tool}` }]),
  ];
}
