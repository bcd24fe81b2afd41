interface Facts {
  code?: string;
  /** The user cancelled it. */
  isAbort?: true;
  /** The server answered with a status that brings no file. */
  isHttpError?: true;
  statusCode?: number;
  /** The connection failed on the server's certificate. */
  isTlsError?: true;
  url?: string;
  details?: { model: string; activeModel: string };
}

/** Why a download failed. */
export class DownloadError extends Error implements Facts {
  declare readonly code?: string;
  declare readonly isAbort?: true;
  declare readonly isHttpError?: true;
  declare readonly statusCode?: number;
  declare readonly isTlsError?: true;
  declare readonly url?: string;
  declare readonly details?: { model: string; activeModel: string };

  constructor(message: string, facts: Facts = {}) {
    super(message);
    Object.assign(this, facts);
  }
}

/** Raised by whoever allows one download at a time. */
export const createDownloadInProgressError = (model: string, activeModel: string): DownloadError =>
  new DownloadError('A model is already being downloaded', {
    code: 'DOWNLOAD_IN_PROGRESS',
    details: { model, activeModel },
  });

const TLS_ERROR_CODES = new Set([
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'CERT_HAS_EXPIRED',
  'ERR_TLS_CERT_ALTNAME_INVALID',
  'CERT_UNTRUSTED',
]);
const RETRYABLE_CODES = new Set([
  ...['ECONNRESET', 'ETIMEDOUT', 'EPIPE', 'EAI_AGAIN', 'ECONNREFUSED', 'ENOTFOUND'],
  ...['ENETUNREACH', 'EHOSTUNREACH', 'ENETDOWN'],
  ...['ERR_STREAM_PREMATURE_CLOSE', 'ERR_DOWNLOAD_INCOMPLETE'],
]);
/** The network layer's own names for conditions that the tables above know. */
const SAME_CONDITION: Readonly<Record<string, string>> = {
  UND_ERR_SOCKET: 'ECONNRESET',
  UND_ERR_CONNECT_TIMEOUT: 'ETIMEDOUT',
  UND_ERR_HEADERS_TIMEOUT: 'ETIMEDOUT',
  UND_ERR_BODY_TIMEOUT: 'ETIMEDOUT',
};

export const isRetryable = ({ isAbort, isHttpError, isTlsError, code = '' }: DownloadError): boolean =>
  !isAbort && !isHttpError && !isTlsError && RETRYABLE_CODES.has(code);

/** Nothing is wrong with the file, so what is there can be used later. A host may be overloaded for hours. */
export const isPassing = (error: DownloadError): boolean =>
  isRetryable(error) || error.statusCode === 429 || (error.statusCode ?? 0) >= 500;

/** A fetch wraps the failure that says what happened, sometimes twice. */
export function asDownloadError(failure: unknown): DownloadError {
  if (failure instanceof DownloadError) return failure;
  const error = failure as NodeJS.ErrnoException;
  if (!error.code && error.cause) return asDownloadError(error.cause);
  const code = SAME_CONDITION[error.code ?? ''] ?? error.code;
  if (TLS_ERROR_CODES.has(code ?? '') || /unable to get local issuer certificate/.test(error.message)) {
    return new DownloadError(`Certificate error: ${error.message}`, { code: 'TLS_ERROR', isTlsError: true });
  }
  // When every address of a host fails, the error has a code and no text.
  return new DownloadError(error.message || (code ?? ''), code ? { code } : {});
}
