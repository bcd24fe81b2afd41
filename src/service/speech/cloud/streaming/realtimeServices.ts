import type { WebSocket } from 'ws';
import { LIVE_TRANSCRIBE_MODEL } from '../../../../shared/speech/dictationStreamingRouting.ts';
import type { Tinfoil } from '../../../providers/tinfoil.ts';
import { spokenLanguage } from '../requestParts.ts';
import type { ClientNeeds, SessionOptions } from './socketClient.ts';

/** A service that speaks the realtime protocol. */
export interface RealtimeService {
  label: string;
  defaultModel: string;
  /** It cuts the sound into turns at pauses; otherwise a turn ends with a commit only. */
  detectsTurns?: true;
  /** The only rate that it takes; without one it takes the rate of the capture. */
  inputRate?: number;
  /** What its model is told beside its name. */
  hintsOf?(options: SessionOptions): object;
  open(model: string, key: string): Promise<WebSocket>;
}

export const openAiService = ({ openSocket }: ClientNeeds): RealtimeService => ({
  label: 'OpenAI Realtime',
  defaultModel: LIVE_TRANSCRIBE_MODEL,
  inputRate: 24_000,
  hintsOf({ language, keyterms = [] }) {
    const spoken = spokenLanguage(language)?.split('-')[0];
    // One such sign in any of them would have the whole session refused.
    const keywords = keyterms.map((term) => term.replace(/[<>\r\n]/g, '').trim()).filter(Boolean);
    return { ...(spoken && { languages: [spoken] }), ...(keywords.length > 0 && { keywords }) };
  },
  open: (_model, key) =>
    openSocket('wss://api.openai.com/v1/realtime?intent=transcription', { Authorization: `Bearer ${key}` }),
});

export const tinfoilService = (tinfoil: Pick<Tinfoil, 'openRealtimeSocket'>): RealtimeService => ({
  label: 'Tinfoil Realtime',
  defaultModel: 'voxtral-mini-4b-realtime',
  detectsTurns: true,
  open: (model, key) => tinfoil.openRealtimeSocket(model, key),
});
