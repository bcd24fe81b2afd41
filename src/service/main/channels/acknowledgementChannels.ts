import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { acknowledgementMembers } from '../../../shared/bridge/application.ts';
import type { AcknowledgementsResult } from '../../../shared/bridge/applicationRecords.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { applicationFolders } from '../../core/processes/applicationFolders.ts';

const CHROMIUM_LICENSES = 'LICENSES.chromium.html';

interface NoticePlaces {
  notices: readonly string[];
  chromiumLicenses: readonly string[];
}

/** An installation's own files first. The system's Chromium has no such page, but its package names the same licences. */
function usualPlaces(): NoticePlaces {
  const { resources, source } = applicationFolders();
  const folders = [...(resources ? [resources] : []), join(source, 'resources')].map((folder) =>
    join(folder, 'notices'),
  );
  return {
    notices: folders.map((folder) => join(folder, 'third-party-notices.json')),
    chromiumLicenses: [
      ...[...folders, dirname(process.execPath)].map((folder) => join(folder, CHROMIUM_LICENSES)),
      '/usr/share/doc/chromium/copyright',
    ],
  };
}

const firstExisting = (paths: readonly string[]): string | undefined =>
  paths.find((path) => existsSync(path));

interface AcknowledgementNeeds {
  openPath(path: string): Promise<boolean>;
  places?(): NoticePlaces;
}

/** Whose work the application is built on. A missing notices file is looked for again at the next request. */
export function registerAcknowledgementChannels(
  hub: Hub,
  { openPath, places = usualPlaces }: AcknowledgementNeeds,
): void {
  let notices: Omit<AcknowledgementsResult, 'available'> | undefined;

  hub.handle(acknowledgementMembers, {
    getAcknowledgements: async () => {
      const file = firstExisting(places().notices);
      if (file) notices ??= JSON.parse(await readFile(file, 'utf8'));
      if (!notices) return { available: false };
      return {
        ...notices,
        available: true,
        chromiumLicenseAvailable: firstExisting(places().chromiumLicenses) !== undefined,
      };
    },
    openChromiumLicenses: async () => {
      const page = firstExisting(places().chromiumLicenses);
      return { success: page !== undefined && (await openPath(page)) };
    },
  });
}
