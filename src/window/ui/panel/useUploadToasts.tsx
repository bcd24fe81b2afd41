import { useEffect, useEffectEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { inBackground } from '../../inBackground.ts';
import { useNoteStore } from '../../notes/store/index.ts';
import { openNote, showView, usePanelStore } from '../../panel/panelNavigation.ts';
import { sayFailure } from '../../sayFailure.ts';
import { restoreUploads } from '../../upload/keptUploads.ts';
import { singleUpload } from '../../upload/singleUpload.ts';
import { isFinished, summaryOf, useUploadQueue } from '../../upload/uploadQueue.ts';
import { ToastActionButton, type ToastOptions, useToast } from '../kit/toasts/index.ts';

const showPage = () => showView('upload');

/** The page of the uploads tells how they end. This does so while it is not on the screen. */
export function useUploadToasts(): void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  const isPageShown = usePanelStore(
    ({ activeView, settingsOpen }) => activeView === 'upload' && !settingsOpen,
  );
  const told = useRef<string[]>([]);

  function withdraw(): void {
    for (const id of told.current.splice(0)) dismiss(id);
  }

  const tell = useEffectEvent((notice: ToastOptions, button: string, open: () => void) => {
    if (isPageShown) return;
    const act = () => {
      dismiss(id);
      open();
    };
    const id = toast({
      ...notice,
      duration: 0,
      action: <ToastActionButton onClick={act}>{t(button)}</ToastActionButton>,
    });
    told.current.push(id);
  });

  const tellOfQueue = useEffectEvent(() => {
    const { queue } = useUploadQueue.getState();
    const text = queue.every(isFinished) ? summaryOf(queue, t) : t('notes.upload.queueInterrupted');
    tell({ title: t('notes.upload.title'), secondaryDescription: text }, 'notes.upload.show', showPage);
  });
  useEffect(
    () =>
      inBackground(
        restoreUploads().then((isAnyLeft) => isAnyLeft && tellOfQueue()),
        'Unfinished uploads could not be read',
        'upload',
      ),
    [],
  );

  const withdrawAll = useEffectEvent(withdraw);
  useEffect(() => {
    if (isPageShown) withdrawAll();
  }, [isPageShown]);

  useEffect(
    () =>
      singleUpload.store.subscribe((state) => {
        if (state.phase === 'complete') {
          const { id, title, folder_id } = state.note;
          tell(
            { title: t('notes.upload.transcriptionComplete'), secondaryDescription: title },
            'notes.upload.openNote',
            () => {
              singleUpload.reset();
              openNote(id, folder_id);
            },
          );
        } else if (state.phase === 'error') {
          const { error, source } = state;
          const name = typeof source === 'string' ? source : source.name;
          tell(
            { title: sayFailure(error, t), secondaryDescription: name, variant: 'destructive' },
            'notes.upload.show',
            showPage,
          );
        }
      }),
    [t],
  );

  // Who has found the note himself needs no way to it
  useEffect(
    () =>
      useNoteStore.subscribe(({ activeNoteId }) => {
        const { queue } = useUploadQueue.getState();
        if (queue.length === 1 && queue[0]?.note?.id === activeNoteId) withdrawAll();
        const state = singleUpload.store.getState();
        if (state.phase !== 'complete' || state.note.id !== activeNoteId) return;
        withdrawAll();
        singleUpload.reset();
      }),
    [],
  );

  useEffect(
    () =>
      useUploadQueue.subscribe(({ run, queue }, before) => {
        if (run || !before.run || queue.length === 0 || !queue.every(isFinished)) return;
        tellOfQueue();
      }),
    [],
  );
}
