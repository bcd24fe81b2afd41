import { blobOf } from '../../../core/network/proxyFetch.ts';

export interface Audio {
  bytes: Uint8Array;
  fileName: string;
  contentType: string;
}

/** A list repeats its field; what is absent or empty is left out. */
export type FormFields = Record<string, string | readonly string[] | null | undefined>;

/** A file on the disk comes as a blob, which is read while it is sent. */
export type FormAudio = Omit<Audio, 'bytes'> & { bytes: Uint8Array | Blob };

/** The sound comes last: xAI reads nothing that follows it. */
export function buildMultipartBody(
  { bytes, fileName, contentType }: FormAudio,
  fields: FormFields,
): FormData {
  const form = new FormData();
  for (const [name, values] of Object.entries(fields)) {
    for (const value of [values].flat()) if (value) form.append(name, value);
  }
  form.append('file', bytes instanceof Blob ? bytes : blobOf(bytes, contentType), fileName);
  return form;
}
