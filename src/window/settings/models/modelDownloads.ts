import type { LocalModelDownloadStatus } from '../../../shared/bridge/localSpeechRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import type { ShowAlertDialog } from '../../ui/kit/dialogs/index.ts';
import { i18n } from '../i18n.ts';
import { type DownloadFailure, explainFailure, isCancellation } from './downloadFailure.ts';
import { findLocalModel } from './modelCatalogs.ts';
import {
  type DownloadEnd,
  type DownloadProgressEvent,
  MODEL_KINDS,
  type ModelType,
  type StartAnswer,
} from './modelKinds.ts';

/** Told to this window whenever a local model has landed on the disk or left it. */
export const LOCAL_MODELS_CHANGED_EVENT = 'orvane-local-models-changed';
const MODELS_CLEARED_EVENT = 'orvane-models-cleared';
const PROGRESS_THROTTLE_MS = 100;

export interface DownloadsView {
  toast(notice: { title: string; description: string }): void;
  showAlertDialog: ShowAlertDialog;
  /** A download ended, well or not: the installed models are to be read again. */
  onDownloadComplete?: (() => unknown) | undefined;
  onModelsCleared?: (() => void) | undefined;
}

export interface DownloadsState {
  /** In the order in which this view learned of them. */
  readonly downloads: ReadonlyMap<string, LocalModelDownloadStatus>;
  /** The last failure of each model, the newest at the end. */
  readonly errors: ReadonlyMap<string, string>;
  /** Those whose cancelling was asked for and that still run. */
  readonly cancelling: ReadonlySet<string>;
}

const announceChange = () => window.dispatchEvent(new Event(LOCAL_MODELS_CHANGED_EVENT));

function without<Key, Value>(map: ReadonlyMap<Key, Value>, key: Key): Map<Key, Value> {
  const rest = new Map(map);
  rest.delete(key);
  return rest;
}

/**
 * One view's picture of the downloads of one kind of model. The service owns them; each of its messages carries a
 * number, so that a late one never brings back what has passed.
 */
export class ModelDownloads {
  readonly #type: ModelType;
  readonly #view: () => DownloadsView;
  readonly #listeners = new Set<() => void>();
  #state: DownloadsState = { downloads: new Map(), errors: new Map(), cancelling: new Set() };

  /** This view's own requests without an answer yet, each with the end that the service told meanwhile. */
  readonly #requests = new Map<string, DownloadEnd | null>();
  readonly #settling = new Set<string>();
  readonly #lastEnds = new Map<string, number>();
  readonly #lastProgress = new Map<string, number>();

  constructor(type: ModelType, view: () => DownloadsView) {
    this.#type = type;
    this.#view = view;
  }

  readonly getState = () => this.#state;

  readonly subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Shows what runs, whoever started it, until the returned function is called. */
  follow(): () => void {
    const stop = new AbortController();
    const stopListening = MODEL_KINDS[this.#type].listen((event) => {
      if (event.type === 'progress') this.#hearProgress(event);
      else this.#hearEnd(event);
    });
    const onCleared = () => this.#view().onModelsCleared?.();
    window.addEventListener(MODELS_CLEARED_EVENT, onCleared, stop);
    void this.#listRunning().then((running) => {
      if (!stop.signal.aborted) for (const status of running) this.#accept(status);
    });
    return () => {
      stop.abort();
      stopListening();
    };
  }

  async download(modelId: string, onSelectAfterDownload?: (modelId: string) => void): Promise<void> {
    const { downloads } = this.#state;
    const kind = MODEL_KINDS[this.#type];
    const isBusy = kind.oneAtATime ? downloads.size > 0 : downloads.has(modelId);
    if (isBusy || this.#requests.has(modelId)) return this.#alert('downloadInProgress');

    this.#requests.set(modelId, null);
    this.#lastProgress.delete(modelId);
    this.#accept({
      modelType: this.#type,
      modelId,
      phase: 'downloading',
      progress: 0,
      downloadedBytes: 0,
      totalBytes: 0,
      sequence: 0,
    });
    const answer = await kind
      .start(modelId)
      .catch((failure: Error): StartAnswer => ({ success: false, error: failure.message }));
    const isJoined = !answer.success && answer.code === 'DOWNLOAD_IN_PROGRESS';
    let goesOn = false;
    try {
      if (answer.success) {
        announceChange();
        onSelectAfterDownload?.(modelId);
        if (answer.needsRestart) this.#alert('restart');
      } else if (isJoined) {
        goesOn = await this.#joinRunning(modelId);
      } else {
        this.#report(modelId, answer);
      }
    } finally {
      const end = this.#requests.get(modelId);
      this.#requests.delete(modelId);
      // The refusal says nothing about the download that runs: its end does.
      if (isJoined && end) this.#hearEnd(end);
      else if (!goesOn) await this.#settle(modelId);
    }
  }

  /** Without a model it cancels the first download. One that is being unpacked cannot be cancelled. Answers whether it ends. */
  async cancel(modelId?: string): Promise<boolean> {
    const { downloads, cancelling } = this.#state;
    const download = modelId === undefined ? downloads.values().next().value : downloads.get(modelId);
    if (!download || download.phase === 'installing' || cancelling.has(download.modelId)) return false;
    const target = download.modelId;
    this.#change({ cancelling: new Set([...cancelling, target]) });
    try {
      const { success } = await MODEL_KINDS[this.#type].cancel(target);
      if (success) {
        this.#view().toast({
          title: i18n.t('hooks.modelDownload.downloadCancelled.title'),
          description: i18n.t('hooks.modelDownload.downloadCancelled.description'),
        });
        return true;
      }
    } catch (failure) {
      void logger.error('Failed to cancel download', { model: target, error: String(failure) }, 'models');
    }
    this.#endCancelling(target);
    return false;
  }

  forgetError(modelId: string): void {
    this.#change({ errors: without(this.#state.errors, modelId) });
  }

  async remove(modelId: string, onComplete?: () => void): Promise<void> {
    try {
      const description = await MODEL_KINDS[this.#type].remove(modelId);
      const title = i18n.t('hooks.modelDownload.modelDeleted.title');
      if (description !== null) this.#view().toast({ title, description });
    } catch (failure) {
      const { message: error } = failure as Error;
      return this.#view().showAlertDialog({
        title: i18n.t('hooks.modelDownload.deleteFailed.title'),
        description: i18n.t('hooks.modelDownload.deleteFailed.description', { error }),
      });
    }
    announceChange();
    onComplete?.();
  }

  #hearProgress({ status, isLast }: DownloadProgressEvent): void {
    const now = Date.now();
    if (!isLast && now - (this.#lastProgress.get(status.modelId) ?? 0) < PROGRESS_THROTTLE_MS) return;
    this.#lastProgress.set(status.modelId, now);
    this.#accept(status);
  }

  #hearEnd(end: DownloadEnd): void {
    const { modelId, sequence = 0 } = end;
    this.#lastEnds.set(modelId, Math.max(sequence, this.#lastEnds.get(modelId) ?? 0));
    if (this.#requests.has(modelId)) {
      // The request's own answer tells the user. Both would tell one failure twice.
      this.#requests.set(modelId, end);
      return;
    }
    if (end.type === 'complete') announceChange();
    else this.#report(modelId, end);
    void this.#settle(modelId, sequence);
  }

  #accept(status: LocalModelDownloadStatus): void {
    const { modelId, sequence } = status;
    if (status.modelType !== this.#type) return;
    if (sequence !== 0 && sequence <= (this.#lastEnds.get(modelId) ?? 0)) return;
    if (sequence < (this.#state.downloads.get(modelId)?.sequence ?? 0)) return;
    this.#change({
      downloads: new Map(this.#state.downloads).set(modelId, status),
      errors: without(this.#state.errors, modelId),
    });
  }

  /** Shows the download that a request ran into. Answers whether it is the one that was asked for. */
  async #joinRunning(modelId: string): Promise<boolean> {
    const running = await this.#listRunning();
    if (this.#requests.get(modelId)) return false;
    const { oneAtATime } = MODEL_KINDS[this.#type];
    const found = running.find(
      (status) => status.modelType === this.#type && (oneAtATime || status.modelId === modelId),
    );
    if (found) this.#accept(found);
    this.#alert('downloadInProgress');
    return found?.modelId === modelId;
  }

  async #listRunning(): Promise<readonly LocalModelDownloadStatus[]> {
    const running = await bridge.modelGetActiveDownloads().catch(() => []);
    return Array.isArray(running) ? running : [];
  }

  /** A toast would lie behind the sheet in which the user has just asked for the model. */
  #alert(about: 'downloadInProgress' | 'restart'): void {
    this.#view().showAlertDialog({
      title: i18n.t(`hooks.modelDownload.${about}.title`),
      description: i18n.t(`hooks.modelDownload.${about}.description`),
    });
  }

  #report(modelId: string, failure: DownloadFailure): void {
    if (isCancellation(failure)) return;
    const { title, description } = explainFailure(failure);
    const errors = without(this.#state.errors, modelId).set(modelId, description);
    this.#change({ errors });
    // By now the user may be choosing another one
    const name = findLocalModel(this.#type, modelId)?.name ?? modelId;
    this.#view().showAlertDialog({ title, description: `${name}: ${description}` });
  }

  /** Lets the view read its models again, then takes the download away, unless a newer one has begun meanwhile. */
  async #settle(modelId: string, sequence = 0): Promise<void> {
    if (this.#settling.has(modelId)) return;
    this.#settling.add(modelId);
    try {
      await this.#view().onDownloadComplete?.();
    } catch (failure) {
      void logger.warn('The installed models could not be read', { error: String(failure) }, 'models');
    }
    this.#settling.delete(modelId);
    const shown = this.#state.downloads.get(modelId)?.sequence ?? 0;
    if (sequence === 0 || shown <= sequence) {
      this.#change({ downloads: without(this.#state.downloads, modelId) });
    }
    this.#endCancelling(modelId);
  }

  #endCancelling(modelId: string): void {
    const cancelling = new Set(this.#state.cancelling);
    if (cancelling.delete(modelId)) this.#change({ cancelling });
  }

  #change(change: Partial<DownloadsState>): void {
    this.#state = { ...this.#state, ...change };
    for (const listener of this.#listeners) listener();
  }
}
