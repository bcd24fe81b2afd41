import type {
  MeetingLinesMissing,
  MeetingTranscriptionOptions,
} from '../../../shared/bridge/meetingRecords.ts';
import { withoutSoundNotes } from '../../../shared/meetings/words/tokensToWords.ts';
import type { ParakeetManager } from '../../speech/sherpa/parakeetManager.ts';
import type { VoiceActivitySettings } from '../../speech/voiceActivitySettings.ts';
import type { WhisperManager } from '../../speech/whisper/whisperManager.ts';
import type { CloudSpeech } from './streams/meetingStreamingProviders.ts';

interface HasModels {
  models: { isModelDownloaded(model: string): boolean };
}

export interface LocalSpeech {
  whisper: Pick<WhisperManager, 'transcribeLocalWhisper'> & HasModels;
  parakeet: Pick<ParakeetManager, 'transcribeLocalParakeet'> & HasModels;
  voiceActivity: Pick<VoiceActivitySettings, 'optionsFor'>;
}

/** What hears a meeting in pieces. */
export interface MeetingEar {
  name: string;
  /** How much sound it gets at a time. */
  pieceMs: number;
  /** What it could not listen to is worth another try, as nothing else may ever hear it. */
  triesAgain: boolean;
  lacks(): MeetingLinesMissing | null;
  /** Answers an empty text for silence, and fails where it could not listen. */
  hear(wav: Uint8Array, signal: AbortSignal): Promise<string>;
}

export interface EarNeeds {
  options: MeetingTranscriptionOptions;
  speech: LocalSpeech;
  cloud: Pick<CloudSpeech, 'transcribePiece'>;
}

const LOCAL_PIECE_MS = 5000;
/** Providers count requests, and some charge ten seconds for a shorter one. The evidence of an echo lasts no longer. */
const CLOUD_PIECE_MS = 10_000;

/** A speech server on this machine. */
function localEar({ options, speech }: EarNeeds): MeetingEar {
  const { localProvider = 'whisper', localModel: model, language } = options;
  const { whisper, parakeet, voiceActivity } = speech;
  const isForWhisper = localProvider === 'whisper';
  const { models } = isForWhisper ? whisper : parakeet;
  return {
    name: `${localProvider}:${model ?? 'base'}`,
    pieceMs: LOCAL_PIECE_MS,
    triesAgain: false,
    lacks: () => (!model || models.isModelDownloaded(model) ? null : { reason: 'no-model' }),
    async hear(wav, signal) {
      const common = { model, language, signal };
      const answer = isForWhisper
        ? await whisper.transcribeLocalWhisper(wav, {
            ...common,
            ...voiceActivity.optionsFor('meeting'),
            // Raised thresholds make the server decode a piece several times over, which it cannot afford on this steady load
            skipDecoderThresholds: true,
          })
        : await parakeet.transcribeLocalParakeet(wav, common);
      return answer.success ? withoutSoundNotes(answer.text) : '';
    },
  };
}

/** A provider, or a server of the user's own, that takes recordings. */
function cloudEar({ options: { recordings }, cloud }: EarNeeds): MeetingEar {
  if (!recordings) throw new Error('Nobody is named who could hear the meeting');
  const isOwnServer = recordings.transcriptionMode === 'self-hosted';
  return {
    name: isOwnServer ? 'self-hosted' : `provider:${recordings.provider}`,
    pieceMs: isOwnServer ? LOCAL_PIECE_MS : CLOUD_PIECE_MS,
    triesAgain: true,
    lacks: () => null,
    hear: (wav, signal) => cloud.transcribePiece(wav, recordings, signal),
  };
}

export const earFor = (needs: EarNeeds): MeetingEar =>
  needs.options.provider === 'in-pieces' ? cloudEar(needs) : localEar(needs);
