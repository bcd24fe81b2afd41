import type { TFunction } from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { GranolaPreview } from '../../../../shared/bridge/imports.ts';
import type { FolderItem } from '../../../../shared/bridge/noteRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { folderDisplayName } from '../../../notes/folderNames.ts';
import { CardRow, IconTile } from '../../kit/cards/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { DownloadTrayIcon } from '../../kit/icons/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { WarningText } from '../../kit/texts/index.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import { SettingsButton, SettingsSheet, SheetActions } from '../shared/index.ts';

const FAILURES: Readonly<Record<string, string>> = {
  EMPTY_FILE: 'settings.granolaImport.error.emptyFile',
  HEADERS_UNRECOGNIZED: 'settings.granolaImport.error.headersUnrecognized',
  NO_DATA_ROWS: 'settings.granolaImport.error.noDataRows',
  FILE_TOO_LARGE: 'settings.granolaImport.error.fileTooLarge',
};

interface Outcome {
  imported: number;
  skipped: number;
  folder: FolderItem | null;
}

type ImportState =
  | { phase: 'idle' | 'picking' }
  | { phase: 'preview' | 'importing'; preview: Partial<GranolaPreview> }
  | (Outcome & { phase: 'done' });

function outcomeText({ imported, skipped, folder }: Outcome, t: TFunction): string {
  const name = folder ? folderDisplayName(folder, t) : t('notes.spaces.personal');
  const sentences = [
    t('settings.granolaImport.done.imported', { count: imported, folder: name }),
    skipped > 0 && t('settings.granolaImport.done.skipped', { count: skipped }),
  ];
  return sentences.filter(Boolean).join(t('common.sentenceGap'));
}

function useGranolaImport() {
  const { t } = useTranslation();
  const { alert } = useSettingsNavigation();
  const [state, setState] = useState<ImportState>({ phase: 'idle' });
  const close = () => setState({ phase: 'idle' });

  function fail(code = ''): void {
    close();
    alert({
      title: t('settings.granolaImport.error.title'),
      description: t(FAILURES[code] ?? 'settings.granolaImport.error.generic'),
    });
  }

  async function pick(): Promise<void> {
    setState({ phase: 'picking' });
    const preview = await bridge.granolaImportPickAndPreview().catch(() => null);
    if (preview?.canceled) close();
    else if (preview?.success) setState({ phase: 'preview', preview });
    else fail(preview?.error);
  }

  async function run(preview: Partial<GranolaPreview>): Promise<void> {
    setState({ phase: 'importing', preview });
    const answer = await bridge.granolaImportRun().catch(() => null);
    if (!answer?.success) return fail(answer?.error);
    const { imported = 0, skipped = 0, folder = null } = answer;
    setState({ phase: 'done', imported, skipped, folder });
  }

  return { state, pick, run, close };
}

function PreviewSheet({
  preview,
  isImporting,
  onImport,
  onClose,
}: {
  preview?: Partial<GranolaPreview>;
  isImporting: boolean;
  onImport(): void;
  onClose(): void;
}) {
  const { t } = useTranslation();
  const { total = 0, newCount = 0, duplicateCount = 0, sampleTitles = [] } = preview ?? {};
  const { rowIssueCount = 0, leftOut = [] } = preview ?? {};
  return (
    <SettingsSheet
      open={preview !== undefined}
      onOpenChange={() => isImporting || onClose()}
      width={440}
      title={t('settings.granolaImport.preview.title')}
      description={
        newCount === 0
          ? t('settings.granolaImport.preview.nothingNew')
          : t('settings.granolaImport.preview.summary', { count: total, newCount, duplicateCount })
      }
      footer={
        <SheetActions>
          <Button variant="outline" disabled={isImporting} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button disabled={newCount === 0 || isImporting} onClick={onImport}>
            {isImporting && <Spinner />}
            {t('settings.granolaImport.preview.confirm', { count: newCount })}
          </Button>
        </SheetActions>
      }
    >
      {sampleTitles.length > 0 && (
        <ul className="kit-card kit-card-divided">
          {[...new Set(sampleTitles)].map((title) => (
            <li key={title} dir="auto" className="truncate px-3.5 py-2">
              {title}
            </li>
          ))}
        </ul>
      )}
      {leftOut.length > 0 && (
        <WarningText className="kit-scroll max-h-32">
          {t('settings.granolaImport.preview.leftOut', { names: leftOut.join(t('common.listSeparator')) })}
        </WarningText>
      )}
      {rowIssueCount > 0 && (
        <WarningText>{t('settings.granolaImport.preview.warnings', { count: rowIssueCount })}</WarningText>
      )}
    </SettingsSheet>
  );
}

export function GranolaImportRow() {
  const { t } = useTranslation();
  const { state, pick, run, close } = useGranolaImport();
  const preview = 'preview' in state ? state.preview : undefined;
  return (
    <>
      <CardRow
        id="granola"
        lead={<IconTile icon={DownloadTrayIcon} />}
        title={t('settings.granolaImport.title')}
        description={t('settingsView.notes.granolaDescription')}
      >
        <SettingsButton busy={state.phase === 'picking'} onClick={pick}>
          {t('settingsView.notes.chooseFile')}
        </SettingsButton>
      </CardRow>
      <PreviewSheet
        preview={preview}
        isImporting={state.phase === 'importing'}
        onImport={() => preview && run(preview)}
        onClose={close}
      />
      <SettingsSheet
        open={state.phase === 'done'}
        onOpenChange={close}
        width={440}
        title={t('settings.granolaImport.done.title')}
        description={state.phase === 'done' ? outcomeText(state, t) : undefined}
        footer={
          <SheetActions>
            <Button onClick={close}>{t('common.close')}</Button>
          </SheetActions>
        }
      />
    </>
  );
}
