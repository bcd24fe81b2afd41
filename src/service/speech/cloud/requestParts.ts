/** Undefined where the provider is to find out. */
export const spokenLanguage = (language?: string): string | undefined =>
  language && language !== 'auto' ? language : undefined;

export const base64Of = ({ buffer, byteOffset, byteLength }: Uint8Array): string =>
  Buffer.from(buffer, byteOffset, byteLength).toString('base64');
