/** One record serves every provider: each client reads what it knows. */
export interface ConnectOptions {
  /** The key, or the token that was obtained with it. */
  token: string;
  model?: string | undefined;
  /** Absent or "auto": the provider finds out. */
  language?: string | undefined;
  /** Of the frames that will be sent. 16000 unless said. */
  sampleRate?: number | undefined;
  /** Words to favour. */
  keyterms?: readonly string[] | undefined;
  /** Corti's region and tenant. */
  environment?: string | undefined;
  tenant?: string | undefined;
  /** Names the socket in the log. */
  streamLabel?: string | undefined;
  /** Of the provider's turn detection. */
  vadThreshold?: number | undefined;
  /** AssemblyAI's turn detection, in milliseconds. */
  minTurnSilence?: number | undefined;
  maxTurnSilence?: number | undefined;
}

export interface SessionText {
  text: string;
  /** Seconds, where the provider tells. */
  audioDuration?: number;
  /** The provider has not said that this is all: a turn failed, came too late, or the line broke. */
  incomplete?: boolean;
}

/** Owners set them before `connect` and may replace them at any time. */
export interface StreamingCallbacks {
  /** The whole text of the turn in progress, never a delta. */
  onPartialTranscript?: ((text: string) => void) | null;
  /** All final text of the session so far, and when the newest turn's speech began and ended, in epoch milliseconds. */
  onFinalTranscript?: ((text: string, startedAt: number, endedAt: number) => void) | null;
  /** Does not by itself mean that the session has ended. */
  onError?: ((error: Error) => void) | null;
  onSessionEnd?: ((end: SessionText) => void) | null;
  /** At most once a connection. Unset, `onError` hears of it. */
  onConnectionLost?: ((error: Error) => void) | null;
  /** The session must be renewed: ahead of the provider's limit, or because that was reached. */
  onSessionExpired?: ((expiry: { proactive: boolean }) => void) | null;
}

/** One provider's transcription while people speak. Audio is mono 16-bit little-endian PCM. */
export interface StreamingClient extends StreamingCallbacks {
  /** The provider has confirmed the session, and it has not ended. */
  readonly isConnected: boolean;
  /** The session's finals, trimmed and never empty; the newest is last. */
  readonly completedSegments: readonly string[];
  readonly audioBytesSent: number;
  /** The ready state of the socket, for the log. */
  readonly socketState: number | null;
  /** From when the provider counts its times; null where it sends none. Whoever replays audio moves it. */
  sessionStartedAt: number | null;
  /** Settles when the session takes audio. After a failure the client is clean and may connect again. */
  connect(options: ConnectOptions): Promise<void>;
  /** False when no open socket took the frame. Never throws. */
  sendAudio(frame: Uint8Array): boolean;
  /** Waits a bounded time for the last finals, unless it is told not to end in order. */
  disconnect(inOrder?: boolean): Promise<SessionText>;
  /** Lets go of the socket at once and raises no callback. */
  cleanup(): void;
  /** Holds frames from now on, to bridge the time in which the credential is fetched. */
  beginConnecting?(): void;
}

/** What a dictation asks of a client besides: it opens its session ahead, and ends its one utterance itself. */
export interface DictationClient extends StreamingClient {
  /** The provider's name for the session, where it gives one. */
  readonly sessionId: string | null;
  /** The model that really listens, where the client chooses it. */
  readonly currentModel: string | undefined;
  beginConnecting(): void;
  /** The session is open ahead of a dictation, and has to last without sound. */
  standBy(): void;
  /** The dictation that it stood by for begins. */
  takeOver(): void;
  /** Asks for the last finals without ending the session. Answers whether the request went out. */
  finalize(): boolean;
}
