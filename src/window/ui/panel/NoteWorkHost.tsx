import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import type { Bridge } from '../../../shared/bridge/index.ts';
import { bridge } from '../../bridge/index.ts';
import { hearOverruled } from '../../notes/openNoteDrafts.ts';
import { takeBackTexts } from '../../notes/textsBack.ts';
import { useAttempt } from '../../notes/useAttempt.ts';
import { useTextUndo } from '../../notes/useTextUndo.ts';
import { noteActions, queueNoteAutoTitle } from '../../reasoning/noteActions/index.ts';
import { useOrvaneCloudToast } from '../../reasoning/noteActions/useOrvaneCloudToast.tsx';
import { undoToolUse } from '../../reasoning/tools/toolUndo.ts';
import { sayFailure } from '../../sayFailure.ts';
import { getSettings } from '../../settings/index.ts';
import { useUndoToast } from '../kit/toasts/index.ts';

type NoteChangeByProgram = Parameters<Parameters<Bridge['onNoteChangedByProgram']>[0]>[0];
type LostSnippets = Parameters<Parameters<Bridge['onSnippetsLostToProgram']>[0]>[0];

/**
 * Whichever view is open: titles the recordings that the service has finished, and tells what others do to the notes and
 * snippets.
 */
export function NoteWorkHost() {
  const { t } = useTranslation();
  const toast = useOrvaneCloudToast();
  const undoToast = useUndoToast();
  const takeBack = useTextUndo();
  const attempt = useAttempt();
  const hasReplaced = noteActions.store(({ replaced }) => replaced.length > 0);
  const hasFailures = noteActions.store(({ errorEvents }) => errorEvents.length > 0);

  useEffect(
    () => bridge.onNoteAutoTitleRequested(({ noteId, reason }) => void queueNoteAutoTitle(noteId, reason)),
    [],
  );

  useEffect(() => {
    if (!hasFailures) return;
    for (const { orvane, ...failure } of noteActions.take('errorEvents')) {
      const said = sayFailure(failure, t);
      // Nothing has gone wrong yet where no model is chosen
      const text =
        orvane === 'offer' ? { title: said } : { title: t('notes.enhance.title'), description: said };
      toast({ ...text, variant: 'destructive' }, orvane);
    }
  }, [hasFailures, t, toast]);

  const offer = useEffectEvent((title: string, keptId: number) =>
    undoToast(title, () => takeBack(() => takeBackTexts(bridge, keptId))),
  );
  useEffect(() => {
    if (hasReplaced)
      for (const { keptId } of noteActions.take('replaced')) offer(t('notes.enhance.replaced'), keptId);
  }, [hasReplaced, t]);

  const tellOverruled = useEffectEvent((title: string, keptId: number) =>
    offer(t('settingsPage.sync.overruled', { title }), keptId),
  );
  useEffect(() => hearOverruled((title, keptId) => tellOverruled(title, keptId)), []);

  const tell = useEffectEvent(async ({ title, ...change }: NoteChangeByProgram) => {
    if ('keptId' in change) return offer(t('notes.trash.replacedByProgram', { title }), change.keptId);
    // The user was writing in it, and it is back
    if (!(await bridge.getNote(change.deletedId))?.deleted_at) return;
    const restore = () => attempt(bridge.restoreNote(change.deletedId), 'notes.trash.couldNotRestore');
    undoToast(t('notes.trash.deletedByProgram', { title }), restore);
  });
  useEffect(() => bridge.onNoteChangedByProgram((change) => void tell(change)), []);

  const tellLost = useEffectEvent((change: LostSnippets) => {
    const title = change.lost.map(({ trigger }) => trigger).join(t('common.listSeparator'));
    const text = change.written.length > 0 ? 'notes.trash.replacedByProgram' : 'notes.trash.deletedByProgram';
    undoToast(t(text, { title }), () => undoToolUse(change, { bridge, getVocabulary: getSettings }));
  });
  useEffect(() => bridge.onSnippetsLostToProgram(tellLost), []);
  return null;
}
