import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { StorageTrouble } from '../../../shared/bridge/applicationRecords.ts';
import type { SetAsideKind } from '../../../shared/bridge/history.ts';
import { bridge } from '../../bridge/index.ts';
import { openSettings } from '../../panel/panelNavigation.ts';
import { readFlag, readPreference, writePreference } from '../../preferences.ts';
import { i18n } from '../../settings/index.ts';
import { restartToInstallUpdate, useUpdateState } from '../../updates/index.ts';
import { ToastActionButton, useToast } from '../kit/toasts/index.ts';
import { useCalendarToasts } from './useCalendarToasts.tsx';
import { useSharedFolderToasts } from './useSharedFolderToasts.tsx';
import { useSyncToasts } from './useSyncToasts.tsx';
import { useUploadToasts } from './useUploadToasts.tsx';

function useUpdateReadyToast(): void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  const { status, version, restartPending } = useUpdateState();
  const announced = useRef<string>(undefined);
  useEffect(() => {
    if (status !== 'ready' || !version || restartPending || announced.current === version) return;
    announced.current = version;
    const restart = async () => {
      const result = await restartToInstallUpdate();
      dismiss(id);
      if (result !== 'deferred' && result !== 'pending') return;
      toast({ title: t('settingsPage.general.updates.status.restartPending'), duration: 6000 });
    };
    const id = toast({
      title: t('settingsPage.general.updates.status.ready', { version }),
      duration: 0,
      action: (
        <ToastActionButton onClick={restart}>
          {t('settingsPage.general.updates.restartNow')}
        </ToastActionButton>
      ),
    });
  }, [status, version, restartPending, t, toast, dismiss]);
}

/** The service keeps its notice until it has been shown. */
function useGpuPackMigrationToast(): void {
  const { toast } = useToast();
  useEffect(() => {
    let isShown = true;
    void bridge.getGpuPackMigrationNotice().then((notice) => {
      if (!notice?.packs || !isShown) return;
      toast({
        title: i18n.t('app.toasts.gpuPackMigration.title'),
        description: i18n.t('app.toasts.gpuPackMigration.description', {
          packs: notice.packs.join(i18n.t('common.listSeparator')),
        }),
        duration: 15_000,
      });
      void bridge.dismissGpuPackMigrationNotice();
    });
    return () => {
      isShown = false;
    };
  }, [toast]);
}

function useAccessibilityMissingToast(): void {
  const { t } = useTranslation();
  const { toast } = useToast();
  useEffect(
    () =>
      bridge.onAccessibilityMissing(() => {
        if (readFlag('accessibilitySkipped')) return;
        openSettings('privacyData');
        toast({
          title: t('controlPanel.accessibilityMissing.title'),
          description: t('controlPanel.accessibilityMissing.description'),
          duration: 10_000,
        });
      }),
    [t, toast],
  );
}

const STORAGE_TROUBLES = {
  'disk-full': 'controlPanel.storageTrouble.diskFull',
  locked: 'controlPanel.storageTrouble.locked',
  damaged: 'controlPanel.storageTrouble.damaged',
  unwritable: 'controlPanel.storageTrouble.unwritable',
} satisfies Record<StorageTrouble, string>;

/** What was typed is sent again every few seconds, and each failure is told: after so long a silence all is stored. */
const STORED_AFTER_MS = 8000;

/** One notice for as long as the trouble lasts, whatever could not be stored. */
function useStorageTroubleToast(): void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  useEffect(() => {
    let shown: string | undefined;
    let stored: ReturnType<typeof setTimeout> | undefined;
    const stop = bridge.onStorageTrouble(({ trouble, databasePath }) => {
      shown ??= toast({
        title: t('controlPanel.storageTrouble.title'),
        secondaryDescription: t(STORAGE_TROUBLES[trouble], { path: databasePath }),
        variant: 'destructive',
        duration: 0,
      });
      clearTimeout(stored);
      stored = setTimeout(() => {
        dismiss(shown);
        shown = undefined;
      }, STORED_AFTER_MS);
    });
    return () => {
      clearTimeout(stored);
      stop();
    };
  }, [t, toast, dismiss]);
}

const MISSING_TOLD = 'missingNoteFilesTold';

const SET_ASIDE = {
  files: { told: 'setAsideTold', text: 'controlPanel.setAside' },
  databases: { told: 'replacedDatabasesTold', text: 'controlPanel.replacedDatabase' },
} satisfies Record<SetAsideKind, object>;

/** Once for what has come: after a database was replaced, the user must not believe that all is lost. */
function useSetAsideToast(kind: SetAsideKind): void {
  const { t } = useTranslation();
  const { toast } = useToast();
  useEffect(() => {
    const { told: toldUnder, text } = SET_ASIDE[kind];
    void bridge.countSetAside(kind).then((count) => {
      const told = Number(readPreference(toldUnder));
      if (count !== told) writePreference(toldUnder, count);
      if (count <= told) return;
      toast({
        title: t(`${text}.title`),
        secondaryDescription: t(`${text}.description`),
        duration: 0,
        action: (
          <ToastActionButton onClick={() => void bridge.showSetAside(kind)}>
            {t('controlPanel.setAside.show')}
          </ToastActionButton>
        ),
      });
    });
  }, [kind, t, toast]);
}

/** Once for each time that it goes away. */
function useMissingNoteFilesToast(): void {
  const { t } = useTranslation();
  const { toast } = useToast();
  useEffect(() => {
    void bridge.noteFilesFindMissing().then((folder) => {
      const told = readPreference(MISSING_TOLD) ?? '';
      if ((folder ?? '') === told) return;
      writePreference(MISSING_TOLD, folder ?? '');
      if (folder)
        toast({
          title: t('controlPanel.missingNoteFiles.title'),
          secondaryDescription: t('controlPanel.missingNoteFiles.description', { folder }),
          duration: 0,
        });
    });
  }, [t, toast]);
}

/** What the control panel tells the user without being asked. */
export function PanelNotices() {
  useUpdateReadyToast();
  useGpuPackMigrationToast();
  useAccessibilityMissingToast();
  useStorageTroubleToast();
  useMissingNoteFilesToast();
  useSetAsideToast('files');
  useSetAsideToast('databases');
  useSharedFolderToasts();
  useSyncToasts();
  useUploadToasts();
  useCalendarToasts();
  return null;
}
