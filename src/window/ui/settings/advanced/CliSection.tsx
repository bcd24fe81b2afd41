import type { TFunction } from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { PRODUCT_SLUG } from '../../../../shared/brand.ts';
import type { CliInstallResult, CliInstallStatus } from '../../../../shared/bridge/applicationRecords.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { bridge } from '../../../bridge/index.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { Card, CardBlock, CardRow, IconTile } from '../../kit/cards/index.ts';
import { useCopyFeedback } from '../../kit/clipboard/useCopyFeedback.ts';
import { CheckIcon, IntegrationsIcon, TerminalIcon } from '../../kit/icons/index.ts';
import { CopyableCommand } from '../../kit/page/index.ts';
import { ErrorText } from '../../kit/texts/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { SettingsButton, SettingsPageSection } from '../shared/index.ts';

const COPIED_MS = 3000;

function cliStatusKey({ supported, conflict, stale, installed }: CliInstallStatus): string {
  if (!supported) return 'settingsPage.cli.unsupported';
  if (conflict) return 'settingsPage.cli.conflict';
  if (stale) return 'settingsPage.cli.stale';
  return installed ? 'settingsPage.cli.installed' : 'settingsPage.cli.notInstalled';
}

function cliErrorMessage({ code, error = '', status }: CliInstallResult, t: TFunction): string {
  if (code === 'path_unreadable') return t('settingsPage.cli.pathUnreadable');
  return code === 'path_write_failed' ? t('settingsPage.cli.pathWriteFailed', { dir: status?.dir }) : error;
}

function CommandRow({
  status,
  onStatus,
}: {
  status: CliInstallStatus;
  onStatus(status: CliInstallStatus): void;
}) {
  const { t } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const { installed, packaged, stale, supported, conflict } = status;
  const isWindows = status.platform === 'win32';
  const pathHint = installed && !isWindows && !status.onPath ? status.pathHint : null;

  async function run(action: () => Promise<CliInstallResult>): Promise<void> {
    setBusy(true);
    setError(null);
    try {
      const result = await action();
      if (result.status) onStatus(result.status);
      if (!result.success) setError(cliErrorMessage(result, t));
    } catch (failure) {
      setError(messageOf(failure));
    }
    setBusy(false);
  }

  return (
    <>
      <CardRow
        id="cli-command"
        lead={<IconTile icon={TerminalIcon} />}
        title={
          <span>
            <RichTranslation
              text="settingsView.advanced.cliCommand"
              nodes={{ name: <code dir="ltr">{PRODUCT_SLUG}</code> }}
            />
          </span>
        }
        description={
          <>
            <RichTranslation
              text={cliStatusKey(status)}
              nodes={{ path: <bdi dir="ltr">{status.target}</bdi> }}
            />
            {installed && isWindows && <span className="block">{t('settingsPage.cli.newTerminal')}</span>}
          </>
        }
      >
        {((installed && !packaged) || stale) && (
          <SettingsButton disabled={isBusy} onClick={() => run(bridge.cliUninstall)}>
            {t('settingsPage.cli.uninstall')}
          </SettingsButton>
        )}
        {!installed && (
          <SettingsButton disabled={isBusy || !supported || conflict} onClick={() => run(bridge.cliInstall)}>
            {stale ? t('settingsPage.cli.reinstall') : t('settingsPage.cli.install')}
          </SettingsButton>
        )}
      </CardRow>
      {(pathHint || error !== null) && (
        <CardBlock className="flex flex-col gap-2">
          {pathHint && (
            <>
              <p className="kit-note">
                {t('settingsPage.cli.pathMissing', { dir: status.dir, file: pathHint.file })}
              </p>
              <CopyableCommand prompt={false} command={pathHint.line} />
            </>
          )}
          {error !== null && <ErrorText>{t('settingsPage.cli.failed', { error })}</ErrorText>}
        </CardBlock>
      )}
    </>
  );
}

function McpRow({ supported }: { supported: boolean }) {
  const { t } = useTranslation();
  const { copied, confirmCopied } = useCopyFeedback('', { resetMs: COPIED_MS });

  async function copy(): Promise<void> {
    const answer = await bridge.cliCopyMcpConfig().catch(() => null);
    if (answer?.success) confirmCopied(answer.config);
  }

  return (
    <CardRow
      id="mcp"
      lead={<IconTile icon={IntegrationsIcon} />}
      title={t('settingsView.advanced.mcp')}
      description={t('settingsView.advanced.mcpDescription')}
    >
      <SettingsButton disabled={!supported} onClick={copy}>
        {copied && <CheckIcon size={14} />}
        {copied ? t('settingsPage.cli.mcpCopied') : t('settingsView.advanced.copyConfig')}
      </SettingsButton>
    </CardRow>
  );
}

export function CliSection() {
  const { t } = useTranslation();
  const { answer: status, setAnswer } = useServiceAnswer(bridge.cliInstallStatus);
  if (!status) return null;
  return (
    <SettingsPageSection
      id="cli"
      label={t('settingsView.advanced.cli')}
      meta={t('settingsView.advanced.cliMeta')}
    >
      <Card>
        <CommandRow status={status} onStatus={setAnswer} />
        <McpRow supported={status.supported} />
      </Card>
    </SettingsPageSection>
  );
}
