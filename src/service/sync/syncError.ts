import { detailsOf } from '../../shared/codedError.ts';

export interface ErrorInfo {
  code: string;
  message: string;
}

/** A refusal of this device's own, as opposed to one of the cloud. */
export class SyncError extends Error {
  readonly code: string;

  constructor(code: string, message = code) {
    super(message);
    this.code = code;
  }
}

/** The form in which every failure is stored and answered. */
export const errorInfo = (error: unknown): ErrorInfo => ({
  code: detailsOf(error).code ?? 'unknown',
  message: (error instanceof Error && error.message) || 'Sync failed.',
});

export const hasCode = (error: unknown, code: string): boolean => detailsOf(error).code === code;
