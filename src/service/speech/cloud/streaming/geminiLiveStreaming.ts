import { codedError } from '../../../../shared/codedError.ts';
import { computePcm16Rms } from '../../../../shared/speech/audioUtils.ts';
import { GEMINI_LIVE_MODEL } from '../../../../shared/speech/dictationStreamingRouting.ts';
import { base64Of, spokenLanguage } from '../requestParts.ts';
import type { Connection, Handshake } from './connection.ts';
import { type SessionOptions, SocketClient } from './socketClient.ts';

interface Message {
  setupComplete?: object;
  serverContent?: {
    interimInputTranscription?: { text?: string };
    inputTranscription?: { text?: string };
    generationComplete?: boolean;
  };
}

const ADDRESS =
  'wss://generativelanguage.googleapis.com/ws/google.ai.generativelanguage.v1beta.GenerativeService.BidiGenerateContent';
const WEBSOCKET_TIMEOUT_MS = 15_000;
/** From the end of the audio, however much of it the window has waited already. */
const DISCONNECT_TIMEOUT_MS = 3000;
const MAX_CUSTOM_VOCABULARY = 100;
/** A room stays below this, speech lies above. */
const TURN_REOPEN_RMS = 0.012;

/** The reason that comes with a close is cut short by the protocol, so its code decides. */
function closedEarly(code: number): Error {
  if (code === 1011) return codedError('Gemini Live session token expired', { code: 'AUTH_EXPIRED' });
  if (code === 1007 || code === 1008) {
    return codedError('Invalid Gemini API key. Check your key in Settings.', { code: 'INVALID_KEY' });
  }
  return new Error(`Gemini Live closed before ready (code: ${code})`);
}

/** With a language the text loses its punctuation, so one is sent only when the user chose it. */
function setupOf(model: string, { keyterms = [], ...options }: SessionOptions) {
  const language = spokenLanguage(options.language);
  const terms = keyterms.map((term) => String(term).trim()).filter(Boolean);
  return {
    model: `models/${model}`,
    generationConfig: { responseModalities: ['TEXT'] },
    inputAudioTranscription: {
      ...(language && { languageCodes: [language] }),
      ...(terms.length > 0 && { customVocabulary: terms.slice(0, MAX_CUSTOM_VOCABULARY) }),
    },
  };
}

/** Takes 16 kHz only. */
export class GeminiLiveStreaming extends SocketClient<Message> {
  protected readonly label = 'Gemini';
  #audioEndedAt: number | null = null;
  #hasTurnEnded = false;

  override finalize(): boolean {
    if (this.#audioEndedAt !== null || !this.isConnected) return false;
    this.#audioEndedAt = Date.now();
    return this.connection?.send({ realtimeInput: { audioStreamEnd: true } }) ?? false;
  }

  protected prepare(options: SessionOptions): Handshake<Message> {
    this.#audioEndedAt = null;
    this.#hasTurnEnded = false;
    this.currentModel = options.model?.startsWith('gemini-') ? options.model : GEMINI_LIVE_MODEL;
    return {
      open: () => this.needs.openSocket(`${ADDRESS}?key=${encodeURIComponent(options.token)}`),
      greeting: { setup: setupOf(this.currentModel, options) },
      confirms: ({ setupComplete }) => setupComplete !== undefined,
      timeoutMs: WEBSOCKET_TIMEOUT_MS,
      timeoutMessage: 'Gemini Live connection timeout',
      closedEarly,
    };
  }

  protected began(connection: Connection<Message>): void {
    connection.keepAlive();
  }

  protected transmit(frame: Uint8Array, connection: Connection<Message>): void {
    if (this.#hasTurnEnded && computePcm16Rms(frame) >= TURN_REOPEN_RMS) this.#hasTurnEnded = false;
    connection.send({
      realtimeInput: { audio: { data: base64Of(frame), mimeType: 'audio/pcm;rate=16000' } },
    });
  }

  protected hear({ serverContent = {} }: Message): void {
    const partial = serverContent.interimInputTranscription?.text;
    if (partial) {
      this.#hasTurnEnded = false;
      this.onPartialTranscript?.(partial);
    }
    this.addFinal(serverContent.inputTranscription?.text, Date.now());
    if (serverContent.generationComplete) this.#hasTurnEnded = true;
  }

  protected async endInOrder(connection: Connection<Message>): Promise<boolean> {
    if (this.audioBytesSent === 0) return true;
    this.finalize();
    const left = (this.#audioEndedAt ?? 0) + DISCONNECT_TIMEOUT_MS - Date.now();
    await connection.until(() => this.#hasTurnEnded, left);
    return this.#hasTurnEnded;
  }

  protected override lost(error: Error, wasClosed: boolean): void {
    if (wasClosed) this.onSessionEnd?.(this.finish());
    this.reportLoss(error);
  }
}
