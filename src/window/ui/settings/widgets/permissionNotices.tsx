import { useTranslation } from 'react-i18next';
import type { PasteToolsResult } from '../../../../shared/bridge/textInsertion.ts';
import { bridge } from '../../../bridge/index.ts';
import { getLinuxPasteInstallCommands } from '../../../permissions/linuxPasteTools.ts';
import { classNames } from '../../kit/classNames.ts';
import { InfoIcon, WarningIcon } from '../../kit/icons/index.ts';
import { Callout, CopyableCommand } from '../../kit/page/index.ts';
import { PreformattedText, SettingsButton } from '../shared/index.ts';

interface MicPermissionWarningProps {
  error: string;
  onOpenSoundSettings(): void;
  onOpenPrivacySettings(): void;
}

export function MicPermissionWarning({
  error,
  onOpenSoundSettings,
  onOpenPrivacySettings,
}: MicPermissionWarningProps) {
  const { t } = useTranslation();
  return (
    <Callout
      tone="warning"
      icon={WarningIcon}
      actions={
        <>
          <SettingsButton onClick={onOpenSoundSettings}>
            {t('hooks.permissions.warning.soundLabel')}
          </SettingsButton>
          {bridge.getPlatform() !== 'linux' && (
            <SettingsButton onClick={onOpenPrivacySettings}>
              {t('hooks.permissions.warning.privacyLabel')}
            </SettingsButton>
          )}
        </>
      }
    >
      {error}
    </Callout>
  );
}

interface PasteToolsInfoProps {
  pasteToolsInfo: PasteToolsResult;
  isChecking: boolean;
  onCheck(): void;
  tone?: 'warning' | 'quiet';
}

/** How to get the program that pastes on Linux. */
export function PasteToolsInfo({
  pasteToolsInfo: tools,
  isChecking,
  onCheck,
  tone = 'warning',
}: PasteToolsInfoProps) {
  const { t } = useTranslation();
  const lacksWtype = tools.isWlroots && !tools.hasWtype;
  const tool = lacksWtype || tools.recommendedInstall === 'wtype' ? 'wtype' : 'xdotool';
  const commands = getLinuxPasteInstallCommands(t, tool).map(({ label, cmd }) => `${label}\n${cmd}`);
  return (
    <Callout
      tone={tone}
      icon={InfoIcon}
      title={t('pasteToolsInfo.optionalEnableTitle')}
      actions={
        <SettingsButton disabled={isChecking} onClick={onCheck}>
          {isChecking ? t('pasteToolsInfo.recheckChecking') : t('pasteToolsInfo.recheck')}
        </SettingsButton>
      }
    >
      <div className={classNames('flex flex-col gap-2', tone === 'quiet' && 'text-xs')}>
        {lacksWtype && tools.available ? (
          <p>{t('pasteToolsInfo.wtypeFallbackDescription')}</p>
        ) : (
          <p>
            {t('pasteToolsInfo.installPrefix')} <code className="text-foreground">{tool}</code>:
          </p>
        )}
        <PreformattedText className="text-foreground" text={commands.join('\n')} />
        {tools.isWayland && (
          <p>
            {tool === 'wtype' ? t('pasteToolsInfo.noteXwaylandAlso') : t('pasteToolsInfo.noteXwaylandOnly')}
          </p>
        )}
        <p>{t('pasteToolsInfo.withoutToolPrefix')}</p>
      </div>
    </Callout>
  );
}

export function LinuxPttSetupInfo({ isAvailable }: { isAvailable: boolean }) {
  const { t } = useTranslation();
  if (isAvailable) return null;
  return (
    <Callout tone="warning" icon={InfoIcon} title={t('settingsPage.general.hotkey.linuxPttSetupTitle')}>
      <p>{t('settingsPage.general.hotkey.linuxPttSetupDescription')}</p>
      <CopyableCommand className="my-2 text-foreground" command="sudo usermod -aG input $USER" />
      <p>{t('settingsPage.general.hotkey.linuxPttSetupNote')}</p>
    </Callout>
  );
}
