// How files and addresses reach the upload page.
import { isSupportedUploadFile } from '../../shared/speech/uploadFormats.ts';
import { isVideoSiteUrl } from '../../shared/speech/videoSite.ts';
import { bridge } from '../bridge/index.ts';

export interface UploadFile {
  name: string;
  path: string;
  /** 0 when it is not known. */
  sizeBytes: number;
}

const MOST_ADDRESSES = 50;

/** The video site is always asked over an encrypted connection, whatever its link says. */
export function isDownloadable(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol } = new URL(address);
  return protocol === 'https:' || (protocol === 'http:' && isVideoSiteUrl(address));
}

export function parseUrlList(text: string): { urls: string[]; skipped: number } {
  const lines = text.split(/[\r\n]+/).flatMap((line) => line.trim() || []);
  const urls = [...new Set(lines.filter(isDownloadable))].slice(0, MOST_ADDRESSES);
  return { urls, skipped: lines.length - urls.length };
}

export async function readDroppedFiles(
  dropped: readonly File[],
): Promise<{ files: UploadFile[]; skippedNames: string[] }> {
  const supported = dropped.filter(({ name }) => isSupportedUploadFile(name));
  const files: UploadFile[] = [];
  for (const file of supported) {
    const path = await bridge.getPathForFile(file);
    if (path) files.push({ name: file.name, path, sizeBytes: file.size });
  }
  return { files, skippedNames: dropped.filter((file) => !supported.includes(file)).map(({ name }) => name) };
}

export async function pickFiles(): Promise<UploadFile[]> {
  const { canceled, filePath, filePaths } = await bridge.selectAudioFile({ multiple: true });
  const paths = canceled ? [] : (filePaths ?? (filePath ? [filePath] : []));
  return Promise.all(
    paths.map(async (path) => ({
      name: path.split(/[/\\]/).at(-1) || 'audio',
      path,
      sizeBytes: await bridge.getFileSize(path).catch(() => 0),
    })),
  );
}
