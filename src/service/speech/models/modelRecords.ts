const MEBIBYTE = 1_048_576;

export const mebibytes = (bytes: number): number => Math.round(bytes / MEBIBYTE);

/** For the log. */
export const describeProgram = (path: string | null): string => (path ? `✓ ${path}` : '✗ Not found');

export const missingModel = (model: string) => ({ model, downloaded: false, success: true });

export const installedModel = (model: string, path: string, size: number) => ({
  model,
  downloaded: true,
  path,
  size_bytes: size,
  size_mb: mebibytes(size),
  success: true,
});

export const freedSpace = (bytes: number) => ({ freed_bytes: bytes, freed_mb: mebibytes(bytes) });
