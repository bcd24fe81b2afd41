/** A file as its own authors publish it. */
export interface PublishedFile {
  /** Null for a model that nobody publishes: a copy on the disk works, but no download is offered. */
  readonly downloadUrl: string | null;
  /** Checked before the file is used. */
  readonly sha256?: string;
  /** The record of the release that tells the digest, where none is pinned. */
  readonly releaseUrl?: string;
}

export const MODEL_HUB = 'https://huggingface.co';
export const RELEASE_RECORDS = 'https://api.github.com/repos';
const SHERPA = 'k2-fsa/sherpa-onnx';

export const onModelHub = (repository: string, path: string, sha256: string): PublishedFile => ({
  downloadUrl: `${MODEL_HUB}/${repository}/resolve/main/${path}`,
  sha256,
});

export const inSherpaRelease = (tag: string, name: string, sha256?: string): PublishedFile => ({
  downloadUrl: `https://github.com/${SHERPA}/releases/download/${tag}/${name}`,
  ...(sha256 ? { sha256 } : { releaseUrl: `${RELEASE_RECORDS}/${SHERPA}/releases/tags/${tag}` }),
});

export const isOfferedForDownload = (file: PublishedFile): boolean => file.downloadUrl !== null;

/** `silero_vad.onnx`, which tells speech from silence for the voices of a meeting. */
export const voiceActivityModel = inSherpaRelease(
  'asr-models',
  'silero_vad.onnx',
  '9e2449e1087496d8d4caba907f23e0bd3f78d91fa552479bb9c23ac09cbb1fd6',
);

const TEXT_MODEL = 'sentence-transformers/all-MiniLM-L6-v2';

/** The model behind search by meaning, by each file's name in its folder. */
export const textEmbeddingFiles: Readonly<Record<string, PublishedFile>> = {
  'model.onnx': onModelHub(
    TEXT_MODEL,
    'onnx/model.onnx',
    '6fd5d72fe4589f189f8ebc006442dbb529bb7ce38f8082112682524616046452',
  ),
  'tokenizer.json': onModelHub(
    TEXT_MODEL,
    'tokenizer.json',
    'be50c3628f2bf5bb5e3a7f17b1f74611b2561a3a27eeab05e5aa30f411572037',
  ),
};
