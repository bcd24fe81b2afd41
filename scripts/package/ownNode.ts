import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** By the major version, which the built modules hold on to. */
const RELEASES: Readonly<
  Record<string, readonly [version: string, digests: Readonly<Record<string, string>>]>
> = {
  20: [
    '20.20.2',
    {
      x64: 'PeHQM8wAdmHtZA1mBocygZxs5LiUWtsJezQTkBd0iY987KpGrD1O2tVEydvMZiuXceRanxt7rjTnDEBwOPujoQ==',
      arm64: 'LCXJnNTFiyGuYBw2gZSI5OBFMbkjAPt8sqD/NKrWoE2QmDgSubTqFng6GaNJ9EJ8HpxBMGcWWpbbcs4Vo+CnGg==',
    },
  ],
  22: [
    '22.24.0',
    {
      x64: 'vZYPlB3Ivt4JXaj4/JyQy3FOgL8BrEwEoNMhjDA5NgzfkuuoYq3alI41jqdAMjOXbTp1Uc4mLtkU4YJFeVkKIw==',
      arm64: '+QnrFxw9BR1/ucZqYz0vDhgTJ3twG6NC0w3zzOVRdeJvSGgE09t+FWRzTz2IRL2eNUkYx22WFoA28DKqe9mLHg==',
    },
  ],
  24: [
    '24.24.0',
    {
      x64: 'xYN4A7XAcYxmqIBttSk7fqc+bJzsZoID7vOkRt0Q15P21Sjc9NdoOQWk94YYs8LQNaCUhN7P0Kz0quC7Q6+/TA==',
      arm64: 'pxQg6NSyNSbDkc/kp1M+AiVWL5piml+GwA7qVlho/cwdJ/7EHbxWGlyM4rnaDtsSN6opRIRQb3mt0tzoslDotQ==',
    },
  ],
};

/**
 * A Node.js that runs wherever it lies. That of a Linux distribution may keep parts of itself in the system, and aborts
 * where these are missing.
 */
export function findOwnNode(folder: string): string {
  const { node_shared: isDivided } = process.config.variables as { node_shared?: boolean };
  if (!isDivided) return process.execPath;
  const { arch, versions } = process;
  const [version, digests] = RELEASES[versions.node.split('.')[0] ?? ''] ?? [];
  const digest = digests?.[arch];
  if (!version || !digest)
    throw new Error(`The Node.js of this system can't be packed. Please use version 20, 22 or 24.`);
  mkdirSync(folder, { recursive: true });
  const name = `node-linux-${arch}`;
  execFileSync('npm', ['pack', `${name}@${version}`, '--silent', '--pack-destination', folder]);
  const archive = join(folder, `${name}-${version}.tgz`);
  if (createHash('sha512').update(readFileSync(archive)).digest('base64') !== digest)
    throw new Error(`${archive} isn't what it should be`);
  execFileSync('tar', ['-xzf', archive, '-C', folder, 'package/bin/node']);
  return join(folder, 'package/bin/node');
}
