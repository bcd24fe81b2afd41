import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/shallow';
import type { FolderItem } from '../../shared/bridge/noteRecords.ts';
import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';
import { findPersonalFolder, findVideosFolder } from '../notes/folderNames.ts';
import { useSettingsStore } from '../settings/index.ts';
import { useJobLanes } from '../settings/jobs/useJobLanes.ts';
import { isUnderWay, singleUpload as single } from './singleUpload.ts';
import { addToQueue, chooseQueueFolder, clearQueue, processQueue, useUploadQueue } from './uploadQueue.ts';
import { selectUploadConfig } from './uploadSettings.ts';
import { parseUrlList, pickFiles, readDroppedFiles, type UploadFile } from './uploadSources.ts';
import { useSpeakerDetection } from './useSpeakerDetection.ts';

function useUploadFolders() {
  const [folders, setFolders] = useState<readonly FolderItem[]>([]);
  useEffect(
    () => inBackground(bridge.getFolders().then(setFolders), 'Failed to load upload folders', 'upload'),
    [],
  );
  return { folders, addFolder: (folder: FolderItem) => setFolders((known) => [...known, folder]) };
}

const isQueueInUse = (): boolean => useUploadQueue.getState().queue.length > 0;

export type UploadPage = ReturnType<typeof useUploadPage>;

/** Sends what the user brings to the queue, or, when it is one thing and the queue is empty, on its own way. */
export function useUploadPage() {
  const { t } = useTranslation();
  const config = useSettingsStore(useShallow(selectUploadConfig));
  const speakers = useSpeakerDetection(config);
  const { folders, addFolder } = useUploadFolders();
  const state = useStore(single.store);
  const [address, setAddress] = useState('');
  const [notice, setNotice] = useState<string | null>(null);
  const chosenFolderId = useUploadQueue(({ folderId }) => folderId);
  const isPicking = useRef(false);
  useEffect(() => () => single.leave(), []);

  const personalId = findPersonalFolder(folders)?.id ?? null;
  const videosId = findVideosFolder(folders)?.id ?? personalId;
  const isChosenGone = folders.length > 0 && !folders.some(({ id }) => id === chosenFolderId);
  const queueFolderId = (isChosenGone ? null : chosenFolderId) ?? personalId;
  const source = state.phase === 'error' ? state.source : 'file' in state && state.file;
  const isDownloaded = typeof source === 'object' && source.fromUrl;
  const singleNeeds = {
    folderId: isDownloaded ? videosId : personalId,
    prepareDiarization: speakers.prepare,
  };

  /** By the time a dialog is answered, another file may be under way. */
  function takeFiles(files: readonly UploadFile[]): void {
    const [file] = files;
    const isFree = !isQueueInUse() && !isUnderWay(single.store.getState());
    if (file && files.length === 1 && isFree) single.select(file);
    else addToQueue(files);
  }

  async function drop(dropped: readonly File[]): Promise<void> {
    if (dropped.length === 0) return;
    const { files, skippedNames } = await readDroppedFiles(dropped);
    const names = skippedNames.join(t('common.listSeparator'));
    setNotice(names ? t('notes.upload.unsupportedFiles', { names }) : null);
    takeFiles(files);
  }

  /** One dialog at a time. */
  async function browse(): Promise<void> {
    if (isPicking.current) return;
    isPicking.current = true;
    try {
      takeFiles(await pickFiles());
    } finally {
      isPicking.current = false;
    }
  }

  /** Answers whether any was taken. */
  function queueAddresses(): boolean {
    const { urls, skipped } = parseUrlList(address);
    setNotice(skipped > 0 ? t('notes.upload.urlsSkipped', { n: skipped }) : null);
    if (urls.length === 0) return false;
    addToQueue(urls);
    if (queueFolderId === null) chooseQueueFolder(videosId);
    setAddress('');
    return true;
  }

  return {
    config,
    isProviderReady: useJobLanes().upload.warning === null,
    speakers,
    folders,
    addFolder,
    notice,
    address,
    setAddress,
    queueAddresses,
    submitAddress(): void {
      if (!address.trim()) return;
      if (isQueueInUse()) queueAddresses();
      else void single.submitUrl(address.trim());
    },
    drop: (dropped: readonly File[]) => inBackground(drop(dropped), 'Failed to read dropped files', 'upload'),
    browse: () => inBackground(browse(), 'Failed to pick files', 'upload'),

    single: state,
    transcribe: () => void single.transcribe(singleNeeds),
    retry: () => void single.retry(singleNeeds),
    cancelDownload: () => single.reset(),
    /** An address that failed is there again, to be corrected. */
    reset(): void {
      single.reset();
      setAddress(state.phase === 'error' && typeof state.source === 'string' ? state.source : '');
      setNotice(null);
    },

    queueFolderId,
    chooseQueueFolder,
    async startQueue(): Promise<void> {
      setNotice(null);
      const diarization = await speakers.prepare();
      await processQueue({ transcription: config, diarization, folderId: queueFolderId });
    },
    clearQueue(): void {
      setNotice(null);
      clearQueue();
    },
  };
}
