import {
  type DiarizationModelEntry,
  descriptionKeyOf,
  type SherpaModelEntry,
  type WhisperModelEntry,
} from './modelEntries.ts';
import { SPEECH_MODEL_DIGESTS } from './speechModelDigests.ts';

/** Serves model files and helper programs. */
export const DOWNLOAD_HOST = 'https://downloads.orvane.app';

/** The address carries a part of the digest, so it changes whenever the file does. */
function published(id: keyof typeof SPEECH_MODEL_DIGESTS, file: string) {
  const sha256 = SPEECH_MODEL_DIGESTS[id];
  return { sha256, downloadUrl: `${DOWNLOAD_HOST}/models/${sha256.slice(0, 12)}/${file}` };
}
const archive = (id: keyof typeof SPEECH_MODEL_DIGESTS, extractDir: string) => ({
  extractDir,
  ...published(id, `${extractDir}.tar.bz2`),
});
const singleFile = (id: keyof typeof SPEECH_MODEL_DIGESTS, fileName: string) => ({
  fileName,
  ...published(id, fileName),
});

const EUROPEAN = [
  ...['bg', 'hr', 'cs', 'da', 'nl', 'en', 'et', 'fi', 'fr', 'de', 'el', 'hu', 'it'],
  ...['lv', 'lt', 'mt', 'pl', 'pt', 'ro', 'sk', 'sl', 'es', 'sv', 'ru', 'uk'],
];

/** Local speech models that run on the Sherpa servers, in the order the pickers show them. */
export const parakeetModels: Readonly<Record<string, SherpaModelEntry>> = {
  'parakeet-tdt-0.6b-v3': {
    name: 'Parakeet TDT 0.6B',
    description: 'Fast multilingual ASR with auto language detection',
    descriptionKey: descriptionKeyOf('parakeet', 'parakeet-tdt-0.6b-v3'),
    size: '680MB',
    sizeMb: 680,
    language: 'multilingual',
    supportedLanguages: EUROPEAN,
    sherpaModelType: 'nemo_transducer',
    ...archive('parakeet-tdt-0.6b-v3', 'sherpa-onnx-nemo-parakeet-tdt-0.6b-v3-int8'),
  },
  'parakeet-unified-en-0.6b': {
    name: 'Parakeet Unified EN 0.6B',
    description: 'English-only ASR with state-of-the-art accuracy (5.91% avg WER)',
    descriptionKey: descriptionKeyOf('parakeet', 'parakeet-unified-en-0.6b'),
    size: '631MB',
    sizeMb: 631,
    language: 'en',
    supportedLanguages: ['en'],
    ...archive('parakeet-unified-en-0.6b', 'sherpa-onnx-nemo-parakeet-unified-en-0.6b-int8-non-streaming'),
  },
  'nemotron-speech-streaming-en-0.6b': {
    name: 'Nemotron Speech Streaming EN 0.6B',
    description: 'English streaming ASR from NVIDIA Nemotron',
    descriptionKey: descriptionKeyOf('parakeet', 'nemotron-speech-streaming-en-0.6b'),
    size: '632MB',
    sizeMb: 632,
    language: 'en',
    supportedLanguages: ['en'],
    runtime: 'online',
    ...archive(
      'nemotron-speech-streaming-en-0.6b',
      'sherpa-onnx-nemotron-speech-streaming-en-0.6b-560ms-int8-2026-04-25',
    ),
  },
  'nemotron-3.5-asr-streaming-0.6b': {
    name: 'Nemotron 3.5 ASR Streaming 0.6B',
    description:
      'Multilingual streaming ASR from NVIDIA Nemotron with auto language detection (15 languages)',
    descriptionKey: descriptionKeyOf('parakeet', 'nemotron-3.5-asr-streaming-0.6b'),
    size: '650MB',
    sizeMb: 650,
    language: 'multilingual',
    supportedLanguages: [
      ...['en', 'es', 'fr', 'it', 'pt', 'nl', 'de', 'tr', 'ru', 'ar', 'hi', 'ja', 'ko', 'vi', 'uk'],
    ],
    runtime: 'online',
    ...archive(
      'nemotron-3.5-asr-streaming-0.6b',
      'sherpa-onnx-nemotron-3.5-asr-streaming-0.6b-560ms-int8-2026-06-11',
    ),
  },
  'cohere-transcribe-03-2026': {
    name: 'Cohere Transcribe 2B',
    description: 'Most accurate local ASR (5.42% avg WER, 14 languages). No auto language detection',
    descriptionKey: descriptionKeyOf('cohere', 'cohere-transcribe-03-2026'),
    size: '2.7GB',
    sizeMb: 2700,
    expectedSizeBytes: 1_699_791_751,
    language: 'multilingual',
    supportedLanguages: [
      ...['ar', 'de', 'el', 'en', 'es', 'fr', 'it', 'ja', 'ko', 'nl', 'pl', 'pt', 'vi', 'zh'],
    ],
    modelType: 'cohere-transcribe',
    ...archive('cohere-transcribe-03-2026', 'sherpa-onnx-cohere-transcribe-14-lang-int8-2026-04-01'),
  },
  'selvara-v0.1.0': {
    name: 'Selvara',
    description: 'Multilingual Parakeet fine-tune',
    descriptionKey: descriptionKeyOf('parakeet', 'selvara'),
    size: '672MB',
    sizeMb: 671.6198,
    expectedSizeBytes: 486_807_585,
    language: 'multilingual',
    supportedLanguages: EUROPEAN,
    runtime: 'offline',
    sherpaModelType: 'nemo_transducer',
    organization: { id: 'zavrel', name: 'Zavrel' },
    license: 'CC-BY-SA-4.0',
    modelCardUrl: 'https://huggingface.co/zavrel/selvara-v0.1.0',
    recommended: true,
    ...archive('selvara-v0.1.0', 'sherpa-onnx-selvara-v0.1.0-int8'),
  },
};

export const diarizationModels: Readonly<Record<string, DiarizationModelEntry>> = {
  'sherpa-onnx-pyannote-segmentation-3-0': {
    name: 'Pyannote Segmentation 3.0',
    description: 'Speech boundary detection for speaker diarization',
    descriptionKey: descriptionKeyOf('diarization', 'segmentation'),
    size: '6.6 MB',
    sizeMb: 6.6,
    ...archive('sherpa-onnx-pyannote-segmentation-3-0', 'sherpa-onnx-pyannote-segmentation-3-0'),
  },
  '3dspeaker-campplus-en': {
    name: 'CAM++ Speaker Embedding (English)',
    description: 'Speaker voice fingerprinting for identification',
    descriptionKey: descriptionKeyOf('diarization', 'embedding_en'),
    size: '28.2 MB',
    sizeMb: 28.2,
    ...singleFile('3dspeaker-campplus-en', '3dspeaker_speech_campplus_sv_en_voxceleb_16k.onnx'),
  },
};

const whisper = (
  id: keyof typeof SPEECH_MODEL_DIGESTS,
  fileName: string,
  row: Omit<WhisperModelEntry, 'descriptionKey' | 'fileName' | 'sha256' | 'downloadUrl'>,
): WhisperModelEntry => ({
  ...row,
  descriptionKey: descriptionKeyOf('whisper', id),
  ...singleFile(id, fileName),
});

export const whisperModels: Readonly<Record<string, WhisperModelEntry>> = {
  tiny: whisper('tiny', 'ggml-tiny.bin', {
    name: 'Tiny',
    description: 'Fastest, lower quality',
    size: '75MB',
    sizeMb: 75,
    expectedSizeBytes: 78_000_000,
  }),
  base: whisper('base', 'ggml-base.bin', {
    name: 'Base',
    description: 'Good balance',
    size: '142MB',
    sizeMb: 142,
    expectedSizeBytes: 148_000_000,
    recommended: true,
  }),
  small: whisper('small', 'ggml-small.bin', {
    name: 'Small',
    description: 'Better quality, slower',
    size: '466MB',
    sizeMb: 466,
    expectedSizeBytes: 488_000_000,
  }),
  medium: whisper('medium', 'ggml-medium.bin', {
    name: 'Medium',
    description: 'High quality',
    size: '1.5GB',
    sizeMb: 1500,
    expectedSizeBytes: 1_570_000_000,
  }),
  large: whisper('large', 'ggml-large-v3.bin', {
    name: 'Large',
    description: 'Best quality, slowest',
    size: '3GB',
    sizeMb: 3000,
    expectedSizeBytes: 3_140_000_000,
  }),
  turbo: whisper('turbo', 'ggml-large-v3-turbo.bin', {
    name: 'Turbo',
    description: 'Fast with good quality',
    size: '1.6GB',
    sizeMb: 1600,
    expectedSizeBytes: 1_670_000_000,
  }),
};
