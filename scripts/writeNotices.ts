// Writes what the acknowledgements show: every package that reaches a user, with its licence as its authors ship it.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type {
  AcknowledgedComponent,
  AcknowledgementsResult,
} from '../src/shared/bridge/applicationRecords.ts';

/** Installed for the build, but their fonts and styles are part of the page. */
const IN_THE_PAGE = /^node_modules\/(@fontsource|tailwindcss$)/;

const MODELS = [
  { model: 'Whisper', authors: 'OpenAI', license: 'MIT' },
  { model: 'Parakeet TDT', authors: 'NVIDIA', license: 'CC-BY-4.0' },
  { model: 'Parakeet Unified, Nemotron', authors: 'NVIDIA', license: null },
  { model: 'Cohere Transcribe', authors: 'Cohere', license: null },
  { model: 'Selvara', authors: 'Zavrel', license: 'CC-BY-SA-4.0' },
  { model: 'Silero VAD', authors: 'Silero Team', license: 'MIT' },
  { model: 'Segmentation 3.0', authors: 'pyannote', license: 'MIT' },
  { model: 'CAM++', authors: '3D-Speaker', license: 'Apache-2.0' },
  { model: 'all-MiniLM-L6-v2', authors: 'Sentence Transformers', license: 'Apache-2.0' },
];

const BUNDLED: AcknowledgedComponent[] = ['llama.cpp', 'whisper.cpp'].map((name) => ({
  name,
  version: null,
  license: 'MIT',
  url: `https://github.com/ggml-org/${name}`,
  textId: null,
}));

interface Manifest {
  name: string;
  version: string;
  license?: string | { type: string };
  /** As older packages say it. */
  licenses?: { type: string }[];
  homepage?: string;
  repository?: string | { url?: string };
}

const readJson = (...path: string[]) => JSON.parse(readFileSync(join(...path), 'utf8'));

function sourceUrlOf({ repository }: Manifest): string | undefined {
  const address = typeof repository === 'string' ? repository : repository?.url;
  return /https:\/\/.*?(?=(\.git)?$)/.exec(address ?? '')?.[0];
}

export function collectNotices(root: string): Omit<AcknowledgementsResult, 'available'> {
  const texts: Record<string, string> = {};

  /** Equal texts are kept once. */
  const keepTexts = (folder: string, fileName: RegExp): string[] =>
    readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isFile() && fileName.test(entry.name))
      .map((entry) => {
        const text = readFileSync(join(folder, entry.name), 'utf8').trim();
        const id = createHash('sha256').update(text).digest('hex').slice(0, 12);
        texts[id] = text;
        return id;
      });

  function describe(folder: string): AcknowledgedComponent {
    const manifest: Manifest = readJson(folder, 'package.json');
    const { name, version, homepage = null } = manifest;
    const license = manifest.license ?? manifest.licenses?.[0] ?? 'Unknown';
    const [textId = null, ...noticeTextIds] = [
      ...keepTexts(folder, /^(licen[cs]e|copying)/i),
      ...keepTexts(folder, /^notice/i),
    ];
    return {
      name,
      version,
      license: typeof license === 'string' ? license : license.type,
      url: homepage,
      sourceUrl: sourceUrlOf(manifest),
      textId,
      noticeTextIds,
    };
  }

  const locked: Record<string, { dev?: boolean }> = readJson(root, 'package-lock.json').packages;
  const shipped = Object.entries(locked)
    .filter(
      ([path, { dev }]) =>
        path !== '' && (!dev || IN_THE_PAGE.test(path)) && existsSync(join(root, path, 'package.json')),
    )
    .map(([path]) => describe(join(root, path)));
  const packages = [...new Map(shipped.map((one) => [`${one.name}@${one.version}`, one])).values()];

  return {
    license: texts[keepTexts(root, /^licen[cs]e/i)[0] ?? ''],
    models: {
      rows: MODELS,
      text: MODELS.map(
        ({ model, authors, license }) =>
          `${model}, by ${authors}. License: ${license ?? 'as its model card says'}.`,
      ).join('\n'),
    },
    bundled: BUNDLED,
    packages: packages.sort((one, other) => one.name.localeCompare(other.name)),
    texts,
  };
}

if (import.meta.filename === process.argv[1]) {
  mkdirSync('resources/notices', { recursive: true });
  writeFileSync('resources/notices/third-party-notices.json', JSON.stringify(collectNotices('.')));
}
