import { readBrandEnv } from '../../../../shared/brand.ts';
import { DOWNLOAD_HOST } from '../../../../shared/config/modelRegistry/speechModels.ts';

/** Another host may serve the same files: `ORVANE_DOWNLOAD_URL` names it. Digests hold for it as well. */
export const onDownloadHost = (url: string): string =>
  url.replace(DOWNLOAD_HOST, readBrandEnv('DOWNLOAD_URL', process.env) ?? DOWNLOAD_HOST);
