import { createHash, type KeyObject, sign } from 'node:crypto';

/** What installed AppImages read to learn of a newer one, in the feed's `latest-linux.yml`. */
export function describeRelease(
  { version, path, appImage }: { version: string; path: string; appImage: Uint8Array },
  privateKey: KeyObject,
): string {
  const sha512 = createHash('sha512').update(appImage).digest('hex');
  const description = `version: ${version}\npath: ${path}\nsize: ${appImage.length}\nsha512: ${sha512}\n`;
  return `${description}signature: ${sign(null, Buffer.from(description), privateKey).toString('base64')}\n`;
}
