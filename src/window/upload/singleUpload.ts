import { createStore } from 'zustand';
import type { Failure } from '../../shared/codedError.ts';
import { getSettings } from '../settings/index.ts';
import {
  CANCELLED,
  cancelDownload,
  cancelUpload,
  type DownloadProgress,
  discardDownload,
  downloadAddress,
  runProcessUpload,
  type UploadDiarizationOptions,
  type UploadedNote,
  uploadFailure,
} from './uploadRequests.ts';
import { selectUploadConfig } from './uploadSettings.ts';
import { isDownloadable, type UploadFile } from './uploadSources.ts';

export interface SelectedUploadFile extends UploadFile {
  /** It is a temporary file, which goes when it is no longer needed. */
  fromUrl?: boolean;
}

type SingleUploadState =
  | { phase: 'idle' }
  | { phase: 'downloading'; id: string; progress: DownloadProgress }
  | { phase: 'selected'; file: SelectedUploadFile }
  | { phase: 'transcribing'; id: string; file: SelectedUploadFile; progress: number }
  | ({ phase: 'complete' } & UploadedNote)
  /** `source` is what a retry begins with. */
  | { phase: 'error'; error: Failure; source: SelectedUploadFile | string };

export const isUnderWay = ({ phase }: SingleUploadState): boolean =>
  phase === 'downloading' || phase === 'transcribing';

interface TranscribeNeeds {
  folderId: number | null;
  /** May have to download models first. */
  prepareDiarization(): Promise<UploadDiarizationOptions>;
}

/** One file or address on its way to a note, outside the queue. It lives as long as the page is shown. */
export class SingleUpload {
  readonly store = createStore<SingleUploadState>(() => ({ phase: 'idle' }));
  /** The request that was under way when the user left the page. */
  #leftRunning: string | null = null;

  select(file: SelectedUploadFile): void {
    this.reset();
    this.#show({ phase: 'selected', file });
  }

  async submitUrl(url: string): Promise<void> {
    if (!isDownloadable(url))
      return this.#show({ phase: 'error', error: uploadFailure('urlInvalid'), source: url });
    const id = crypto.randomUUID();
    this.#show({ phase: 'downloading', id, progress: { stage: 'resolving', percent: 0 } });
    const outcome = await downloadAddress(url, id, (progress) => {
      if (this.#isAt(id)) this.#show({ phase: 'downloading', id, progress });
    });
    if ('error' in outcome) {
      const { error } = outcome;
      if (this.#isAt(id))
        this.#show(error === CANCELLED ? { phase: 'idle' } : { phase: 'error', error, source: url });
    } else if (this.#isAt(id)) this.#show({ phase: 'selected', file: { ...outcome, fromUrl: true } });
    else discardDownload(outcome);
  }

  async transcribe({ folderId, prepareDiarization }: TranscribeNeeds): Promise<void> {
    const file = this.#waitingFile;
    if (!file) return;
    const id = crypto.randomUUID();
    const showProgress = (progress: number) => this.#show({ phase: 'transcribing', id, file, progress });
    showProgress(0);
    const diarization = await prepareDiarization();
    if (this.#isAt(id) || this.#leftRunning === id) {
      const outcome = await runProcessUpload(
        {
          filePath: file.path,
          sourceName: file.name,
          preserveTitle: file.fromUrl ?? false,
          requestId: id,
          folderId,
          diarization,
          transcription: selectUploadConfig(getSettings()),
        },
        (percent) => this.#isAt(id) && showProgress(percent),
      );
      // A downloaded file stays for the retry
      if (this.#isAt(id) && 'error' in outcome)
        return this.#show({ phase: 'error', ...outcome, source: file });
      if (this.#isAt(id) && 'note' in outcome) this.#show({ phase: 'complete', ...outcome });
    }
    if (file.fromUrl) discardDownload(file);
  }

  retry(needs: TranscribeNeeds): Promise<void> {
    const state = this.store.getState();
    const source = state.phase === 'error' && state.source;
    return typeof source === 'string' ? this.submitUrl(source) : this.transcribe(needs);
  }

  /** Cancels what is under way. */
  reset(): void {
    const state = this.store.getState();
    if (state.phase === 'transcribing') cancelUpload(state.id);
    this.#letGo();
  }

  /** A transcription goes on, and its note will be in the list. */
  leave(): void {
    const state = this.store.getState();
    if (state.phase === 'transcribing') this.#leftRunning = state.id;
    this.#letGo();
  }

  /** The file of a running transcription is not touched: that discards it when it ends. */
  #letGo(): void {
    const state = this.store.getState();
    const file = this.#waitingFile;
    if (state.phase === 'downloading') cancelDownload(state.id);
    if (file?.fromUrl) discardDownload(file);
    this.#show({ phase: 'idle' });
  }

  get #waitingFile(): SelectedUploadFile | null {
    const state = this.store.getState();
    if (state.phase === 'selected') return state.file;
    return state.phase === 'error' && typeof state.source !== 'string' ? state.source : null;
  }

  #isAt(id: string): boolean {
    const state = this.store.getState();
    return 'id' in state && state.id === id;
  }

  #show(state: SingleUploadState): void {
    this.store.setState(state, true);
  }
}
