/*
 * Joins the fixed catalogues with what the bridge reports, so that a view can ask of a model
 * whether it is on the disk, how large it is and what its download is doing. The disk is read on
 * mount, after a window event about changed models, when a download ends and after a removal, and
 * the result lands in one map keyed by kind and id. Downloads go through one useModelDownload hook
 * per kind, and the returned functions pick the hook by the model's backend.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type {
  ParakeetCheckResult,
  WhisperModelsListResult,
} from '../../../shared/bridge/localSpeechRecords.ts';
import { bridge } from '../../bridge/index.ts';
import type { ShowAlertDialog } from '../../ui/kit/dialogs/index.ts';
import { buildLocalLlmCatalog, buildLocalSpeechCatalog, type LocalModelOption } from './modelCatalogs.ts';
import { LOCAL_MODELS_CHANGED_EVENT } from './modelDownloads.ts';
import type { ModelType } from './modelKinds.ts';
import { asSmallRecogniser, useStoodInModels } from './smallRecogniser.ts';
import { useModelDownload } from './useModelDownload.ts';

export type ModelActivity = { kind: 'installing' } | { kind: 'downloading'; percent: number };

export type InstalledModels = ReturnType<typeof useInstalledModels>;

/** Bytes on the disk, or null where they are not known, by the model's key. */
type Sizes = ReadonlyMap<string, number | null>;

/**
 * Built once, when the module loads; the sizes still follow the language, because the entries
 * compute them in a getter.
 */
const SPEECH_CATALOG = buildLocalSpeechCatalog();
const WHISPER_CATALOG = SPEECH_CATALOG.filter(({ backend }) => backend === 'whisper');
const LLM_CATALOG = buildLocalLlmCatalog();

/**
 * The kind is part of the key, as in 'whisper:base', so equal ids of two kinds cannot collide in
 * one map.
 */
export const localModelKey = ({ backend, id }: Pick<LocalModelOption, 'backend' | 'id'>): string =>
  `${backend}:${id}`;

/**
 * size_bytes wins, even at 0. Otherwise size_mb counts in units of 1024 * 1024, so 10 gives
 * 10485760, and a missing or zero size_mb gives null.
 */
const speechSizes = (backend: ModelType, list: WhisperModelsListResult | null) =>
  (list?.models ?? [])
    .filter(({ downloaded }) => downloaded)
    .map(
      ({ model: id, size_bytes, size_mb }) =>
        [localModelKey({ backend, id }), size_bytes ?? (size_mb ? size_mb * 1024 * 1024 : null)] as const,
    );

/** A list that cannot be read counts as empty. */
async function readSizes(): Promise<Sizes> {
  // Caught one by one: a failing list leaves the other two usable.
  const [whisper, parakeet, language] = await Promise.all([
    bridge.listWhisperModels().catch(() => null),
    bridge.listParakeetModels().catch(() => null),
    bridge.modelGetAll().catch(() => null),
  ]);
  const languageSizes = (Array.isArray(language) ? language : [])
    .filter(({ isDownloaded }) => isDownloaded)
    .map(({ id, sizeBytes }) => [localModelKey({ backend: 'llm', id }), sizeBytes || null] as const);
  return new Map([
    ...speechSizes('whisper', whisper),
    ...speechSizes('parakeet', parakeet),
    ...languageSizes,
  ]);
}

/** The local models that this computer can run, what of them is on its disk, and the ways to change that. */
export function useInstalledModels(showAlertDialog: ShowAlertDialog) {
  const [sizes, setSizes] = useState<Sizes | null>(null);
  const [sherpa, setSherpa] = useState<ParakeetCheckResult | null>(null);
  const stoodIn = useStoodInModels();
  const newestRead = useRef(0);

  const refresh = useCallback(async () => {
    // Reads can overlap and finish out of order. If read 1 ends after read 2 has begun, 1 no
    // longer equals the counter and its result is dropped.
    const read = ++newestRead.current;
    const found = await readSizes();
    if (read === newestRead.current) setSizes(found);
  }, []);

  useEffect(() => {
    void refresh();
    // A failed check leaves null here, which keeps the full speech catalogue on offer.
    bridge.checkParakeetInstallation().then(setSherpa, () => undefined);
    window.addEventListener(LOCAL_MODELS_CHANGED_EVENT, refresh);
    return () => window.removeEventListener(LOCAL_MODELS_CHANGED_EVENT, refresh);
  }, [refresh]);

  const view = { showAlertDialog, onDownloadComplete: refresh };
  const kinds = {
    whisper: useModelDownload({ modelType: 'whisper', ...view }),
    parakeet: useModelDownload({ modelType: 'parakeet', ...view }),
    llm: useModelDownload({ modelType: 'llm', ...view }),
  };
  // Without its servers, a downloaded model would fail at every dictation.
  const parakeetUnsupported = sherpa?.supported === false || sherpa?.installed === false;

  return {
    loaded: sizes !== null,
    speechCatalog: (parakeetUnsupported ? WHISPER_CATALOG : SPEECH_CATALOG).map((model) =>
      stoodIn.includes(model.id) ? asSmallRecogniser(model) : model,
    ),
    llmCatalog: LLM_CATALOG,
    parakeetUnsupported,
    minimumMacOSVersion: sherpa?.minimumMacOSVersion ?? null,
    refresh,
    isInstalled: (model: LocalModelOption) => sizes?.has(localModelKey(model)) ?? false,
    // null covers an unknown size, a model that is not on the disk and a first read still under
    // way.
    bytesOnDisk: (model: LocalModelOption) => sizes?.get(localModelKey(model)) ?? null,
    activity({ backend, id }: LocalModelOption): ModelActivity | null {
      const download = kinds[backend].downloads.get(id);
      if (!download) return null;
      return download.phase === 'installing'
        ? { kind: 'installing' }
        : { kind: 'downloading', percent: Math.round(download.progress) };
    },
    /** Settles when the download has ended, however it did. */
    download: ({ backend, id }: LocalModelOption, onSuccess?: () => void) =>
      kinds[backend].downloadModel(id, onSuccess),
    cancel: ({ backend, id }: LocalModelOption) => kinds[backend].cancelDownload(id),
    remove: ({ backend, id }: LocalModelOption) => kinds[backend].deleteModel(id).then(refresh),
  };
}
