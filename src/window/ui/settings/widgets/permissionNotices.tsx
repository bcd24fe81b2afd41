import { useTranslation } from 'react-i18next';
import { bridge } from '../../../bridge/index.ts';
import {
  getLinuxPasteInstallCommands,
  needsLinuxPasteToolGuidance,
} from '../../../permissions/linuxPasteTools.ts';
import type { usePermissions } from '../../../permissions/usePermissions.ts';
import { classNames } from '../../kit/classNames.ts';
import { InfoIcon, WarningIcon } from '../../kit/icons/index.ts';
import { Callout, CopyableCommand } from '../../kit/page/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { PreformattedText, SettingsButton } from '../shared/index.ts';

interface PermissionNoticesProps {
  permissions: ReturnType<typeof usePermissions>;
  /** Of the notice about pasting. */
  tone?: 'warning' | 'quiet';
}

function MicPermissionWarning({ permissions }: PermissionNoticesProps) {
  const { t } = useTranslation();
  if (permissions.micPermissionGranted || !permissions.micPermissionError) return null;
  return (
    <Callout
      tone="warning"
      icon={WarningIcon}
      actions={
        <>
          <SettingsButton onClick={permissions.openSoundInputSettings}>
            {t('hooks.permissions.warning.soundLabel')}
          </SettingsButton>
          {bridge.getPlatform() !== 'linux' && (
            <SettingsButton onClick={permissions.openMicPrivacySettings}>
              {t('hooks.permissions.warning.privacyLabel')}
            </SettingsButton>
          )}
        </>
      }
    >
      {permissions.micPermissionError}
    </Callout>
  );
}

/** How to get the program that pastes on Linux. */
function PasteToolsInfo({ permissions, tone = 'warning' }: PermissionNoticesProps) {
  const { t } = useTranslation();
  const { pasteToolsInfo: tools, isCheckingPasteTools: isChecking } = permissions;
  if (!tools || !needsLinuxPasteToolGuidance(tools)) return null;
  const lacksWtype = tools.isWlroots && !tools.hasWtype;
  const tool = lacksWtype || tools.recommendedInstall === 'wtype' ? 'wtype' : 'xdotool';
  const commands = getLinuxPasteInstallCommands(t, tool).map(({ label, cmd }) => `${label}\n${cmd}`);
  return (
    <Callout
      tone={tone}
      icon={InfoIcon}
      title={t('pasteToolsInfo.optionalEnableTitle')}
      actions={
        <SettingsButton disabled={isChecking} onClick={permissions.checkPasteToolsAvailability}>
          {isChecking ? t('pasteToolsInfo.recheckChecking') : t('pasteToolsInfo.recheck')}
        </SettingsButton>
      }
    >
      <div className={classNames('flex flex-col gap-2', tone === 'quiet' && 'text-xs')}>
        {lacksWtype && tools.available ? (
          <p>{t('pasteToolsInfo.wtypeFallbackDescription')}</p>
        ) : (
          <p>
            <RichTranslation
              text="pasteToolsInfo.install"
              nodes={{
                tool: (
                  <code dir="ltr" className="text-foreground">
                    {tool}
                  </code>
                ),
              }}
            />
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

/** What the system still lacks for dictating, if anything. */
export const PermissionNotices = (props: PermissionNoticesProps) => (
  <>
    <MicPermissionWarning {...props} />
    <PasteToolsInfo {...props} />
  </>
);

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
