/*
 * Describes the speech models that run on the user's machine: recognisers that arrive as archives,
 * a pair that tells speakers apart, and Whisper models that are single files. Each entry joins
 * display data written by hand with download data spread in from a helper, so address and digest
 * are formed in one way for each kind of source. An entry has either an `extractDir` or a
 * `fileName`, which is how an archive is told from a plain file. Selvara uses no helper: it has a
 * folder name and a null `downloadUrl`, so it is listed but not offered for download.
 */
import {
  type DiarizationModelEntry,
  descriptionKeyOf,
  type ParakeetModelInfo,
  type WhisperModelInfo,
} from './modelEntries.ts';
import { inSherpaRelease, onModelHub } from './publishedFiles.ts';

/**
 * Derives the archive's name from the folder it unpacks to, so both must be spelt alike:
 * `sherpa-onnx-pyannote-segmentation-3-0` is fetched as that name plus `.tar.bz2`. With a digest
 * the entry gets `sha256`; without one it gets `releaseUrl`, the record in which the digest can be
 * looked up, and never both. The tag comes last because nearly all archives share the default; an
 * entry that needs another tag passes its digest before it.
 */
const archive = (extractDir: string, sha256?: string, tag = 'asr-models') => ({
  extractDir,
  ...inSherpaRelease(tag, `${extractDir}.tar.bz2`, sha256),
});
/**
 * Serves as the name on disk and as the last part of the download address, so the two can't drift
 * apart. It is a bare `.onnx` file, which is why its entry has a `fileName` and doesn't go through
 * `archive`.
 */
const VOICE_MODEL = '3dspeaker_speech_campplus_sv_zh_en_16k-common_advanced.onnx';

/**
 * 25 codes, shared by `parakeet-tdt-0.6b-v3` and `selvara-v0.1.0`, so a change here alters what
 * both claim to support. The codes carry no region: `pt-BR` matches only once it is cut to `pt`,
 * as `getBaseLanguageCode` does.
 */
const EUROPEAN = [
  ...['bg', 'hr', 'cs', 'da', 'nl', 'en', 'et', 'fi', 'fr', 'de', 'el', 'hu', 'it'],
  ...['lv', 'lt', 'mt', 'pl', 'pt', 'ro', 'sk', 'sl', 'es', 'sv', 'ru', 'uk'],
];

/** Local speech models that run on the Sherpa servers, in the order the pickers show them. */
export const parakeetModels: Readonly<Record<string, ParakeetModelInfo>> = {
  'parakeet-tdt-0.6b-v3': {
    name: 'Parakeet TDT 0.6B',
    description: 'Fast multilingual ASR with auto language detection',
    descriptionKey: descriptionKeyOf('parakeet', 'parakeet-tdt-0.6b-v3'),
    size: '680MB',
    sizeMb: 680,
    language: 'multilingual',
    supportedLanguages: EUROPEAN,
    sherpaModelType: 'nemo_transducer',
    recommended: true,
    ...archive(
      'sherpa-onnx-nemo-parakeet-tdt-0.6b-v3-int8',
      '5793d0fd397c5778d2cf2126994d58e9d56b1be7c04d13c7a15bb1b4eafb16bf',
    ),
  },
  'parakeet-unified-en-0.6b': {
    name: 'Parakeet Unified EN 0.6B',
    description: 'English-only ASR with state-of-the-art accuracy (5.91% avg WER)',
    descriptionKey: descriptionKeyOf('parakeet', 'parakeet-unified-en-0.6b'),
    size: '631MB',
    sizeMb: 631,
    language: 'en',
    supportedLanguages: ['en'],
    ...archive('sherpa-onnx-nemo-parakeet-unified-en-0.6b-int8-non-streaming'),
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
    ...archive('sherpa-onnx-nemotron-speech-streaming-en-0.6b-560ms-int8-2026-04-25'),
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
    ...archive('sherpa-onnx-nemotron-3.5-asr-streaming-0.6b-560ms-int8-2026-06-11'),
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
    ...archive('sherpa-onnx-cohere-transcribe-14-lang-int8-2026-04-01'),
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
    extractDir: 'sherpa-onnx-selvara-v0.1.0-int8',
    downloadUrl: null,
  },
};

/**
 * Telling speakers apart takes two models: one finds where speech begins and ends, the other makes
 * a fingerprint of each voice. The first is an archive and the second a single file, so code that
 * handles both has to check which of `extractDir` and `fileName` is there. Their description keys
 * end in `segmentation` and `embedding`, not in the model ids, so another model can take over a
 * role without new translations.
 */
export const diarizationModels: Readonly<Record<string, DiarizationModelEntry>> = {
  'sherpa-onnx-pyannote-segmentation-3-0': {
    name: 'Pyannote Segmentation 3.0',
    description: 'Speech boundary detection for speaker diarization',
    descriptionKey: descriptionKeyOf('diarization', 'segmentation'),
    size: '6.6 MB',
    sizeMb: 6.6,
    ...archive(
      'sherpa-onnx-pyannote-segmentation-3-0',
      '24615ee884c897d9d2ba09bb4d30da6bb1b15e685065962db5b02e76e4996488',
      'speaker-segmentation-models',
    ),
  },
  '3dspeaker-campplus-zh-en': {
    name: 'CAM++ Speaker Embedding (Chinese, English)',
    description: 'Speaker voice fingerprinting for identification',
    descriptionKey: descriptionKeyOf('diarization', 'embedding'),
    size: '28.3 MB',
    sizeMb: 28.3,
    fileName: VOICE_MODEL,
    // The publisher spells the tag so.
    ...inSherpaRelease(
      'speaker-recongition-models',
      VOICE_MODEL,
      'aa3cfc16963a10586a9393f5035d6d6b57e98d358b347f80c2a30bf4f00ceba2',
    ),
  },
};

/**
 * The keys of this table are the ids that `whisper` accepts, so a new model doesn't compile until
 * its digest is here. The files are fetched from the repository's `main` branch, not from a fixed
 * revision: if the publisher replaces one, its digest here has to change too.
 */
const WHISPER_DIGESTS = {
  tiny: 'be07e048e1e599ad46341c8d2a135645097a538221678b7acdd1b1919c6e1b21',
  base: '60ed5bc3dd14eea856493d334349b405782ddcaf0028d4b5df4088345fba2efe',
  small: '1be3a9b2063867b937e64e2ec7483364a79917e157fa98c5d94b5c1fffea987b',
  medium: '6c14d5adee5f86394037b4e4e8b59f1673b6cee10e3cf0b11bbdbee79c156208',
  large: '64d182b440b98d5203c4f9bd541544d84c605196c4f7b845dfa11fb23594d1e2',
  turbo: '1fc70f774d38eb169993ac391eea357ef47c88757ef72ee5943879b7e8e2bc69',
};

/**
 * Fills in what follows from the id and the file name, and the type of `row` keeps callers from
 * stating those fields themselves. For `large` the key ends in `whisper.large`, the file is
 * `ggml-large-v3.bin`, and the digest is the one under `large`. The id passed in repeats the key
 * in `whisperModels`; digest and description follow the id, so the two must be the same.
 */
const whisper = (
  id: keyof typeof WHISPER_DIGESTS,
  fileName: string,
  row: Omit<WhisperModelInfo, 'descriptionKey' | 'fileName' | 'sha256' | 'downloadUrl'>,
): WhisperModelInfo => ({
  ...row,
  descriptionKey: descriptionKeyOf('whisper', id),
  fileName,
  ...onModelHub('ggerganov/whisper.cpp', fileName, WHISPER_DIGESTS[id]),
});

/** Each needs its line in all languages: `onboarding.rehaul.local.models.whisperTiny` for `tiny`. */
export const whisperModels: Readonly<Record<string, WhisperModelInfo>> = {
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
