import { FakeWindow } from '../../../../windows/testing/fakeShell.ts';
import { type openDetectionDesktop, SPEECH } from '../detectionDesktop.ts';

/** What was recorded, in seconds of its day. */
interface Recording {
  sessionId: string;
  noteId: number;
  from: number;
  to: number;
  /** What it holds of another call, in a note of its own. */
  next?: { noteId: number; from: number };
}

type Desktop = ReturnType<typeof openDetectionDesktop>;

/** The window that records: it begins in each note that is opened for a meeting, and ends when it is asked to. */
export class DayRecorder {
  readonly recordings: Recording[] = [];
  readonly #desktop: Desktop;
  readonly #tell: (text: string) => void;
  readonly #began = Date.now();
  readonly #owner = new FakeWindow(9, { path: '/' });
  #running: Recording | null = null;
  #waiting: { noteId: number; from: number } | null = null;
  #seen = { opened: 0, pushed: 0 };

  constructor(desktop: Desktop, tell: (text: string) => void) {
    this.#desktop = desktop;
    this.#tell = tell;
  }

  get noteId(): number | null {
    return this.#running?.noteId ?? null;
  }

  hear(source: 'mic' | 'system'): void {
    if (this.#running) this.#desktop.engine.recordMeetingAudioChunk(source, SPEECH);
  }

  follow(second: number): void {
    const { opened, pushed } = this.#desktop;
    for (const { noteId = 0, trigger } of opened.slice(this.#seen.opened))
      if (trigger && noteId !== this.noteId) this.#waiting = { noteId, from: second + 1 };
    const isEndAsked = pushed.slice(this.#seen.pushed).some(([name, told]) => {
      const { sessionId } = Object(told);
      return name === 'onMeetingAutoEndRequested' && sessionId === this.#running?.sessionId;
    });
    this.#seen = { opened: opened.length, pushed: pushed.length };
    if (isEndAsked) this.end(second, 'by itself');
    if (this.#waiting && second >= this.#waiting.from) this.#begin(this.#waiting);
  }

  end(second: number, why: string): void {
    const running = this.#running;
    if (!running) return;
    const { engine } = this.#desktop;
    const next = engine.endRecordingSession(running.sessionId)?.next;
    engine.setUserRecording(false);
    running.to = second;
    if (next) running.next = { noteId: next.noteId, from: (next.beganAt - this.#began) / 1000 };
    this.#running = null;
    const rest = running.next ? `; from ${running.next.from} on it belongs to note ${next?.noteId}` : '';
    this.#tell(`the recording into note ${running.noteId} ends ${why}${rest}`);
  }

  noteAt(second: number): number | null {
    const recording = this.recordings.find(({ from, to }) => from <= second && second < to);
    if (!recording) return null;
    const { noteId, next } = recording;
    return next && second >= next.from ? next.noteId : noteId;
  }

  #begin({ noteId, from }: { noteId: number; from: number }): void {
    this.#waiting = null;
    this.end(from, 'for the next');
    const { engine } = this.#desktop;
    const sessionId = `s${this.recordings.length}`;
    this.#running = { sessionId, noteId, from, to: Infinity };
    this.recordings.push(this.#running);
    engine.setUserRecording(true);
    engine.consumeRecordingTrigger(noteId);
    engine.beginRecordingSession({ sessionId, noteId, autoEndEligible: true, owner: this.#owner });
    engine.setRecordingSystemAudioAvailable(sessionId, true);
    this.#tell(`it records into note ${noteId}`);
  }
}
