import { create, createStore } from 'zustand';
import type { WhisperModelsListResult } from '../../shared/bridge/localSpeechRecords.ts';
import { bridge } from '../bridge/index.ts';
import { explainFailure, isCancellation } from '../settings/models/downloadFailure.ts';
import {
  type DownloadEnd,
  type DownloadProgressEvent,
  MODEL_KINDS,
  type ModelType,
} from '../settings/models/modelKinds.ts';
import {
  applyPendingLocalModelSelection,
  endLocalSetup,
  hasPendingLocalModelSelections,
  isLocalSetupPending,
  readPendingLocalModelSelections,
  takePendingLocalModelSelection,
} from './pendingLocalModels.ts';
import type { PendingLocalModelSelection } from './session.ts';
import type { SetupJob } from './steps.ts';

export interface LocalModelDownloadEntry {
  id: string;
  kind: ModelType;
  percentage: number;
  /** It is being unpacked. */
  installing: boolean;
  error?: string;
}

type Model = Pick<LocalModelDownloadEntry, 'id' | 'kind'>;

interface ListedModel extends LocalModelDownloadEntry {
  state: 'downloaded' | 'downloading' | 'missing';
}

/** Progress that was on its way when a cancel was sent must not bring the row back. */
const CANCEL_GRACE_MS = 4000;

/** The step on which models are chosen shows their downloads, and tells of their failures, by itself. */
export const useLocalModelStepVisible = create(() => false);

export const downloadEntryKey = ({ kind, id }: Model): string => `${kind}:${id}`;

const jobOf = ({ kind }: Model): SetupJob => (kind === 'llm' ? 'assistant' : 'dictation');
const clampPercentage = (value = 0) => Math.min(100, Math.max(0, value || 0));

function kindOf(job: SetupJob, { provider }: PendingLocalModelSelection): ModelType {
  if (job === 'assistant') return 'llm';
  return provider === 'nvidia' || provider === 'cohere' ? 'parakeet' : 'whisper';
}

function stateOf(downloaded: boolean, downloading = false): ListedModel['state'] {
  if (downloaded) return 'downloaded';
  return downloading ? 'downloading' : 'missing';
}

const speechModels = (kind: ModelType, { models }: WhisperModelsListResult): ListedModel[] =>
  models.map((model) => ({
    kind,
    id: model.model,
    percentage: clampPercentage(model.downloadProgress),
    installing: model.isInstalling === true,
    state: stateOf(model.downloaded, model.isDownloading),
  }));

const languageModels = async (): Promise<ListedModel[]> =>
  (await bridge.modelGetAll()).map((model) => ({
    kind: 'llm',
    id: model.id,
    percentage: clampPercentage(model.downloadProgress),
    installing: false,
    state: stateOf(model.isDownloaded, model.isDownloading),
  }));

/** Null for a kind whose list cannot be read. */
async function listModels(): Promise<Record<ModelType, ListedModel[] | null>> {
  const orNull = (list: Promise<ListedModel[]>) => list.catch(() => null);
  const [whisper, parakeet, llm] = await Promise.all([
    orNull(bridge.listWhisperModels().then((list) => speechModels('whisper', list))),
    orNull(bridge.listParakeetModels().then((list) => speechModels('parakeet', list))),
    orNull(languageModels()),
  ]);
  return { whisper, parakeet, llm };
}

/** Every running download of a local model, whoever started it. One that the first run waits for is put to use. */
export class LocalModelDownloads {
  readonly entries = createStore<ReadonlyMap<string, LocalModelDownloadEntry>>(() => new Map());
  readonly #cancelledAt = new Map<string, number>();
  /** What ended while the first look at the lists was under way. Null after that look. */
  #endedDuringScan: Set<string> | null = new Set();

  /** Answers its end. */
  follow(): () => void {
    const gone = new AbortController();
    const stops = (Object.keys(MODEL_KINDS) as ModelType[]).map((kind) =>
      MODEL_KINDS[kind].listen((event) => this.#hear(kind, event)),
    );
    void this.#recover(gone.signal);
    return () => {
      gone.abort();
      for (const stop of stops) stop();
    };
  }

  /** A failed one is only dismissed. */
  async cancel(entry: LocalModelDownloadEntry): Promise<void> {
    if (entry.error) return this.#giveUp(entry);
    const key = downloadEntryKey(entry);
    this.#cancelledAt.set(key, Date.now());
    this.#remove(entry);
    const answer = await MODEL_KINDS[entry.kind].cancel(entry.id).catch(() => null);
    if (answer?.success) return this.#giveUp(entry);
    // Unless it was refused because the download has ended meanwhile
    if (this.#cancelledAt.delete(key)) this.#show(entry);
  }

  async #recover(gone: AbortSignal): Promise<void> {
    // What the user chooses during the look at the lists may be newer than they are.
    const choices = readPendingLocalModelSelections();
    const lists =
      isLocalSetupPending() || hasPendingLocalModelSelections(choices) ? await listModels() : null;
    if (gone.aborted) return;
    for (const job of ['dictation', 'assistant'] as const) {
      const choice = choices[job];
      const list = choice && lists?.[kindOf(job, choice)];
      if (!list) continue;
      const state = list.find(({ id }) => id === choice.modelId)?.state;
      if (state === 'downloaded') applyPendingLocalModelSelection(job, choice.modelId);
      if (state !== 'downloading') takePendingLocalModelSelection(job, choice.modelId);
    }
    for (const { state, ...entry } of Object.values(lists ?? {}).flatMap((list) => list ?? [])) {
      const key = downloadEntryKey(entry);
      const isOvertaken = this.#endedDuringScan?.has(key) || this.entries.getState().has(key);
      if (state === 'downloading' && !isOvertaken) this.#show(entry);
    }
    this.#endedDuringScan = null;
    this.#tidyUp();
  }

  #hear(kind: ModelType, event: DownloadProgressEvent | DownloadEnd): void {
    if (event.type !== 'progress') {
      this.#hearEnd({ kind, id: event.modelId }, event);
      return;
    }
    const { modelId: id, progress, phase } = event.status;
    const cancelledAt = this.#cancelledAt.get(downloadEntryKey({ kind, id })) ?? Number.NEGATIVE_INFINITY;
    if (Date.now() - cancelledAt < CANCEL_GRACE_MS) return;
    this.#show({ kind, id, percentage: clampPercentage(progress), installing: phase === 'installing' });
  }

  #hearEnd(model: Model, end: DownloadEnd): void {
    const wasCancelled = this.#cancelledAt.delete(downloadEntryKey(model)) || isCancellation(end);
    if (end.type === 'complete') {
      applyPendingLocalModelSelection(jobOf(model), model.id);
      this.#remove(model);
    } else if (wasCancelled || useLocalModelStepVisible.getState()) this.#giveUp(model);
    else this.#show({ ...model, percentage: 0, installing: false, error: explainFailure(end).description });
  }

  #giveUp(model: Model): void {
    takePendingLocalModelSelection(jobOf(model), model.id);
    this.#remove(model);
  }

  #show(entry: LocalModelDownloadEntry): void {
    this.entries.setState((entries) => new Map(entries).set(downloadEntryKey(entry), entry), true);
  }

  #remove(model: Model): void {
    const entries = new Map(this.entries.getState());
    entries.delete(downloadEntryKey(model));
    this.#endedDuringScan?.add(downloadEntryKey(model));
    this.entries.setState(entries, true);
    this.#tidyUp();
  }

  #tidyUp(): void {
    const isIdle = !this.#endedDuringScan && this.entries.getState().size === 0;
    if (isIdle && !hasPendingLocalModelSelections()) endLocalSetup();
  }
}
