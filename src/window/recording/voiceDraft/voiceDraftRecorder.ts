/*
 * Records from the microphone, puts the sound into a temporary file, has it transcribed and hands
 * over the text. `start` runs this whole path, while `stop`, `cancel` and `leave` act on it from
 * outside by ending the media recorder or marking the draft. `start` reads the marks again after
 * each long wait. `#draft` holds the current draft, and one that was left is no longer in it, so
 * it can finish while a newer one records.
 */
import type { Bridge } from '../../../shared/bridge/index.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { FileTranscription } from '../../speech/transcribeAudioFile.ts';
import { analyserRms } from '../audio/audioLevel.ts';
import { type AudioPlatform, resumeInBackground } from '../audio/audioPlatform.ts';

export type VoiceDraftStatus = 'idle' | 'recording' | 'transcribing';

export interface VoiceDraftNeeds {
  audio: Pick<AudioPlatform, 'createListeningContext' | 'createRecorder'>;
  openMicrophone(): Promise<MediaStream>;
  bridge: Pick<Bridge, 'saveTempAudio' | 'deleteTempAudio' | 'spokenMessageChanged'>;
  transcribe(path: string): Promise<FileTranscription>;
  show(status: VoiceDraftStatus): void;
  /** Empty when nothing was heard. */
  onError(message: string): void;
}

/**
 * The marks belong to one run and not to the class, because a draft that was left and its
 * successor may be under way together.
 */
interface Draft {
  isCancelled: boolean;
  isLeft?: boolean;
  recorder?: MediaRecorder;
  analyser?: AnalyserNode;
}

/**
 * Speech of 2.5 seconds comes as about two pieces while it is recorded and a last one at the stop.
 */
const PIECE_MS = 1000;

const recordToItsEnd = (recorder: MediaRecorder) =>
  new Promise<Blob>((resolve) => {
    const pieces: Blob[] = [];
    recorder.ondataavailable = ({ data }) => pieces.push(data);
    recorder.onstop = () => resolve(new Blob(pieces, { type: 'audio/webm' }));
    recorder.start(PIECE_MS);
  });

/** Turns a few spoken words into the text of a message. */
export class VoiceDraftRecorder {
  readonly #needs: VoiceDraftNeeds;
  readonly #samples = { current: null };
  /** From before the microphone is asked for, so that a second click opens no second one. */
  #draft: Draft | null = null;

  constructor(needs: VoiceDraftNeeds) {
    this.#needs = needs;
  }

  /** Settles when the draft is over, however it ended. */
  readonly start = async (onTranscript: (text: string) => void): Promise<void> => {
    if (this.#draft) return;
    const { show, onError } = this.#needs;
    const draft: Draft = { isCancelled: false };
    this.#draft = draft;
    try {
      const sound = await this.#record(draft);
      // A recording without a single byte ends silently, with neither a transcription nor an
      // error.
      if (draft.isCancelled || !sound?.size) return;
      if (!draft.isLeft) show('transcribing');
      const { success, text, error } = await this.#transcribe(sound);
      if (draft.isCancelled) return;
      // Blank text counts as nothing heard. That gives the empty message if the user is still
      // there and nothing if they have left, whereas an error with words is reported in both
      // cases.
      if (success && text?.trim()) onTranscript(text.trim());
      else if (error || !draft.isLeft) onError(error ?? '');
    } catch (error) {
      if (!draft.isCancelled) onError(messageOf(error));
    } finally {
      // After `leave` the field is empty or holds a newer draft, whose status an 'idle' from here
      // would wipe out.
      if (this.#draft === draft) {
        this.#draft = null;
        show('idle');
      }
    }
  };

  readonly stop = (): void => {
    const recorder = this.#draft?.recorder;
    if (recorder?.state === 'recording') recorder.stop();
  };

  readonly cancel = (): void => {
    // The mark comes before the stop, so that `start` finds it when the end of the recording wakes
    // it.
    if (this.#draft) this.#draft.isCancelled = true;
    this.stop();
  };

  /** Its view is gone, or shows something else. What has been spoken is heard all the same. */
  readonly leave = (): void => {
    const draft = this.#draft;
    // Without a recorder nothing has been recorded yet, so there is nothing to hear out and the
    // draft is cancelled.
    if (!draft?.recorder) return void this.cancel();
    draft.isLeft = true;
    this.stop();
    // Emptied only after `stop`, which finds the recorder through this field.
    this.#draft = null;
    this.#needs.show('idle');
  };

  readonly readLevel = (): number => {
    const analyser = this.#draft?.analyser;
    return analyser ? analyserRms(analyser, this.#samples) : 0;
  };

  async #record(draft: Draft): Promise<Blob | null> {
    const { audio, bridge, openMicrophone, show } = this.#needs;
    // Stands before the `try`: if it fails, there is no stream to release and nothing has been
    // announced.
    const stream = await openMicrophone();
    let context: AudioContext | undefined;
    try {
      if (draft.isCancelled) return null;
      bridge.spokenMessageChanged(true);
      context = audio.createListeningContext();
      resumeInBackground(context);
      draft.analyser = Object.assign(context.createAnalyser(), { fftSize: 256 });
      context.createMediaStreamSource(stream).connect(draft.analyser);
      draft.recorder = audio.createRecorder(stream);
      show('recording');
      return await recordToItsEnd(draft.recorder);
    } finally {
      // Also runs for a draft cancelled before it began, so a `false` may come without a `true`
      // before it.
      bridge.spokenMessageChanged(false);
      draft.analyser = undefined;
      for (const track of stream.getTracks()) track.stop();
      context?.close().catch(() => undefined);
    }
  }

  async #transcribe(sound: Blob): Promise<FileTranscription> {
    const { bridge, transcribe } = this.#needs;
    const { success, path } = await bridge.saveTempAudio(new Uint8Array(await sound.arrayBuffer()));
    // No file, so nothing to delete. The result carries no error text, so `start` treats it like a
    // draft in which nothing was heard.
    if (!success) return { success };
    try {
      // The `await` is needed: without it the file would be deleted while the transcription is
      // still under way.
      return await transcribe(path);
    } finally {
      // What is left behind goes at the next start
      await bridge.deleteTempAudio(path).catch(() => undefined);
    }
  }
}
