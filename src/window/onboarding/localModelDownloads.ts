import { create, createStore } from 'zustand';
import { bridge } from '../bridge/index.ts';
import { isCancellation } from '../settings/models/downloadFailure.ts';
import { type DownloadsState, ModelDownloads } from '../settings/models/modelDownloads.ts';
import { type DownloadEnd, MODEL_KINDS, type ModelType } from '../settings/models/modelKinds.ts';
import {
  applyPendingLocalModelSelection,
  endLocalSetup,
  hasPendingLocalModelSelections,
  isLocalSetupPending,
  readPendingLocalModelSelections,
  setPendingLocalModelSelection,
  takePendingLocalModelSelection,
} from './pendingLocalModels.ts';
import type { LocalModelStepDraft } from './session.ts';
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

/** The step on which models are chosen shows their downloads, and tells of their failures, by itself. */
export const useLocalModelStepVisible = create(() => false);

export const downloadEntryKey = ({ kind, id }: Model): string => `${kind}:${id}`;

const TRY_AGAIN_MS = 60_000;

const KINDS = Object.keys(MODEL_KINDS) as ModelType[];
/** The rows say it all. */
const silent = (kind: ModelType) =>
  new ModelDownloads(kind, () => ({ toast: () => undefined, showAlertDialog: () => undefined }));

const jobOf = ({ kind }: Model): SetupJob => (kind === 'llm' ? 'assistant' : 'dictation');

/** A cancelled download is gone at once, and comes back only if it could not be cancelled. */
function rowsOf(
  kind: ModelType,
  { downloads, errors, cancelling }: DownloadsState,
): LocalModelDownloadEntry[] {
  const running = [...downloads.values()].filter(({ modelId }) => !cancelling.has(modelId));
  return [
    ...running.map(({ modelId: id, progress, phase }) => ({
      kind,
      id,
      percentage: Math.min(100, Math.max(0, progress)),
      installing: phase === 'installing',
    })),
    ...[...errors].map(([id, error]) => ({ kind, id, percentage: 0, installing: false, error })),
  ];
}

function kindOf(job: SetupJob, { provider }: LocalModelStepDraft): ModelType {
  if (job === 'assistant') return 'llm';
  return provider === 'nvidia' || provider === 'cohere' ? 'parakeet' : 'whisper';
}

/** Fails where the list of its kind cannot be read. */
async function lookFor(kind: ModelType, modelId: string) {
  if (kind === 'llm') {
    const model = (await bridge.modelGetAll()).find(({ id }) => id === modelId);
    return { isThere: model?.isDownloaded, isComing: model?.isDownloading };
  }
  const { models } = await (kind === 'parakeet' ? bridge.listParakeetModels() : bridge.listWhisperModels());
  const model = models.find(({ model }) => model === modelId);
  return { isThere: model?.downloaded, isComing: model?.isDownloading };
}

/** Every running download of a local model, whoever started it. One that the first run waits for is put to use. */
export class LocalModelDownloads {
  readonly entries = createStore<ReadonlyMap<string, LocalModelDownloadEntry>>(() => new Map());
  readonly #kinds = { whisper: silent('whisper'), parakeet: silent('parakeet'), llm: silent('llm') };
  #gone = new AbortController();
  #nextTry: ReturnType<typeof setTimeout> | undefined;
  /** What ended before this was there is settled. */
  #isSettled = false;

  /** Answers its end. */
  follow(): () => void {
    const gone = new AbortController();
    this.#gone = gone;
    const stops = KINDS.flatMap((kind) => [
      this.#kinds[kind].subscribe(() => this.#show()),
      this.#kinds[kind].follow(),
      MODEL_KINDS[kind].listen((event) => {
        if (event.type !== 'progress') this.#hearEnd({ kind, id: event.modelId }, event);
      }),
    ]);
    void this.#settleChoices();
    return () => {
      gone.abort();
      clearTimeout(this.#nextTry);
      for (const stop of stops) stop();
    };
  }

  /** A failed one is only dismissed. */
  async cancel({ error, ...model }: LocalModelDownloadEntry): Promise<void> {
    if (error || (await this.#kinds[model.kind].cancel(model.id))) this.#giveUp(model);
  }

  async #settleChoices(): Promise<void> {
    const { signal: gone } = this.#gone;
    // What the user chooses during the look at the lists may be newer than they are.
    const choices = readPendingLocalModelSelections();
    for (const job of ['dictation', 'assistant'] as const) {
      const choice = choices[job];
      if (!choice) continue;
      const { modelId } = choice;
      const kind = kindOf(job, choice);
      const found = await lookFor(kind, modelId).catch(() => null);
      if (gone.aborted) return;
      if (!found || found.isComing) continue;
      if (found.isThere) applyPendingLocalModelSelection(job, modelId);
      const isAwaited = isLocalSetupPending() && readPendingLocalModelSelections()[job]?.modelId === modelId;
      // The user was told that it comes by itself, and the end of the application or of the line has broken it off
      if (isAwaited) void this.#kinds[kind].download(modelId);
      else takePendingLocalModelSelection(job, modelId);
    }
    this.#isSettled = true;
    this.#tidyUp();
  }

  #hearEnd(model: Model, end: DownloadEnd): void {
    if (end.type === 'complete') {
      applyPendingLocalModelSelection(jobOf(model), model.id);
      this.#kinds[model.kind].forgetError(model.id);
    } else if (isCancellation(end) || useLocalModelStepVisible.getState()) this.#giveUp(model);
    // The line may be down for longer than a download waits for it
    else this.#nextTry = setTimeout(() => this.#settleChoices(), TRY_AGAIN_MS);
  }

  #giveUp({ kind, id }: Model): void {
    const job = jobOf({ kind, id });
    const choice = takePendingLocalModelSelection(job, id);
    const isComing = (one: LocalModelStepDraft) =>
      this.#kinds[kindOf(job, one)].getState().downloads.has(one.modelId);
    const next = choice?.standIns?.find(isComing);
    if (next) setPendingLocalModelSelection(job, { ...choice, ...next });
    this.#kinds[kind].forgetError(id);
  }

  #show(): void {
    const rows = KINDS.flatMap((kind) => rowsOf(kind, this.#kinds[kind].getState()));
    const shown = new Map(rows.map((row) => [downloadEntryKey(row), row]));
    // Each keeps its place.
    const before = [...this.entries.getState()].filter(([key]) => shown.has(key));
    this.entries.setState(new Map([...before, ...shown]), true);
    this.#tidyUp();
  }

  #tidyUp(): void {
    const isIdle = this.#isSettled && this.entries.getState().size === 0;
    if (isIdle && !hasPendingLocalModelSelections()) endLocalSetup();
  }
}
