import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { IpcResult } from '../../../../shared/ipcResult.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { bridge } from '../../../bridge/index.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { CardRow, IconTile } from '../../kit/cards/index.ts';
import { FileTextIcon, FolderIcon } from '../../kit/icons/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { useToast } from '../../kit/toasts/index.ts';
import { PathText, SettingsButton, SettingsToggleRow } from '../shared/index.ts';

const withTilde = (path: string): string =>
  bridge.getPlatform() === 'win32' ? path : path.replace(/^\/(?:Users|home)\/[^/]+/, '~');

/** The copy of all notes as Markdown files. A folder that cannot be written is not kept as if it could. */
export function NoteFilesRows() {
  const { t } = useTranslation();
  const { toast } = useToast();
  const {
    noteFilesEnabled: isOn,
    noteFilesPath: path,
    setNoteFilesEnabled,
    setNoteFilesPath,
  } = useSettingsStore();
  const { answer: defaultPath } = useServiceAnswer(bridge.noteFilesGetDefaultPath);
  const [isRebuilding, setRebuilding] = useState(false);

  async function succeeds(asked: Promise<IpcResult>): Promise<boolean> {
    const { success, error } = await asked.catch((failure) => ({
      success: false,
      error: messageOf(failure),
    }));
    if (success) return true;
    toast({
      variant: 'destructive',
      title: t('settingsView.notes.rebuildFailed'),
      description: error || t('settingsView.notes.rebuildFailedDescription'),
    });
    return false;
  }

  async function toggle(enabled: boolean): Promise<void> {
    setNoteFilesEnabled(enabled);
    if (await succeeds(bridge.noteFilesSetEnabled(enabled, path || undefined))) return;
    setNoteFilesEnabled(!enabled);
    await bridge.noteFilesSetEnabled(!enabled, path || undefined);
  }

  async function changeFolder(): Promise<void> {
    const { canceled, path: picked } = await bridge.noteFilesPickFolder();
    if (canceled || !picked) return;
    setNoteFilesPath(picked);
    if (await succeeds(bridge.noteFilesSetPath(picked))) return;
    setNoteFilesPath(path);
    await bridge.noteFilesSetEnabled(true, path || undefined);
  }

  async function rebuild(): Promise<void> {
    setRebuilding(true);
    await succeeds(bridge.noteFilesRebuild());
    setRebuilding(false);
  }

  return (
    <>
      <SettingsToggleRow
        id="note-files"
        lead={<IconTile icon={FileTextIcon} />}
        title={t('settingsView.notes.saveFiles')}
        description={t('settingsView.notes.saveFilesDescription')}
        checked={isOn}
        onChange={toggle}
      />
      <CardRow
        id="note-files-path"
        disabled={!isOn}
        lead={<IconTile icon={FolderIcon} />}
        title={t('settingsView.notes.savedIn')}
        description={
          isOn ? (
            <PathText>{withTilde(path || defaultPath || '…')}</PathText>
          ) : (
            t('settingsView.notes.needsFiles')
          )
        }
      >
        <div className="flex gap-2">
          <SettingsButton disabled={!isOn} onClick={onFirstClick(changeFolder)}>
            {t('settingsView.runs.change')}
          </SettingsButton>
          <SettingsButton disabled={!isOn} busy={isRebuilding} onClick={rebuild}>
            {t('settingsView.notes.rebuild')}
          </SettingsButton>
        </div>
      </CardRow>
    </>
  );
}
