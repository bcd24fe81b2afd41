import { i18n } from '../i18n.ts';

export interface DownloadFailure {
  error?: string | undefined;
  code?: string | undefined;
}

interface Explanation {
  /** Any of these as the failure's code, or in its text: some failures arrive without their code. */
  codes?: readonly string[];
  /** Any of these in the failure's own text. */
  texts: readonly string[];
  /** Without one the failure's own text says it best. */
  key?: string;
}

/** The first that fits is shown. */
const EXPLANATIONS: readonly Explanation[] = [
  {
    codes: ['EXTRACTION_FAILED'],
    texts: ['installation failed'],
    key: 'hooks.modelDownload.errors.extractionFailed',
  },
  {
    codes: ['TLS_ERROR'],
    texts: ['certificate', 'Certificate error', 'issuer'],
    key: 'hooks.modelDownload.errors.tlsError',
  },
  {
    codes: ['ETIMEDOUT'],
    texts: ['timeout', 'Timeout', 'timed out', 'stalled'],
    key: 'hooks.modelDownload.errors.timeout',
  },
  {
    codes: ['ENOTFOUND', 'EAI_AGAIN', 'ECONNREFUSED', 'ECONNRESET', 'ENETUNREACH', 'EHOSTUNREACH'],
    texts: ['fetch failed', 'other side closed'],
    key: 'hooks.modelDownload.errors.notFound',
  },
  { codes: ['INSUFFICIENT_DISK_SPACE'], texts: ['disk space'] },
  { texts: ['ENOSPC'], key: 'hooks.modelDownload.errors.diskFull' },
  {
    texts: ['corrupted', 'incomplete', 'too small', 'integrity check', 'Premature close'],
    key: 'hooks.modelDownload.errors.corrupted',
  },
  { texts: ['HTTP 429', 'status 429', 'rate limit'], key: 'hooks.modelDownload.errors.rateLimited' },
  { texts: ['HTTP 4', 'HTTP 5', 'status 4', 'status 5'], key: 'hooks.modelDownload.errors.server' },
  { texts: [''], key: 'hooks.modelDownload.errors.generic' },
];

const CANCELLATIONS = ['interrupted by user', 'cancelled by user', 'Download cancelled'];

/** What the user wanted is no failure. */
export const isCancellation = ({ error = '', code }: DownloadFailure): boolean =>
  code === 'DOWNLOAD_CANCELLED' || CANCELLATIONS.some((text) => error.includes(text));

/** Tells the user what went wrong and what helps. */
export function explainFailure({ error: text, code }: DownloadFailure): {
  title: string;
  description: string;
} {
  const error = text || i18n.t('hooks.modelDownload.errors.unknown');
  const key = EXPLANATIONS.find(
    ({ codes = [], texts }) =>
      codes.includes(code ?? '') || [...codes, ...texts].some((part) => error.includes(part)),
  )?.key;
  return {
    title:
      code === 'EXTRACTION_FAILED'
        ? i18n.t('hooks.modelDownload.installationFailed.title')
        : i18n.t('hooks.modelDownload.downloadFailed.title'),
    description: key ? i18n.t(key, { error }) : error,
  };
}
