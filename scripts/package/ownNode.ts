import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';

/** The newest with long support, as it speaks to the network for the user. Each release of Orvane looks for a newer one. */
const VERSION = '26.15.1';
const DIGESTS: Readonly<Record<string, string>> = {
  x64: '82fwYN3CqtVzekJVN9X42nvUc15qwR7kfgT0+njmxH/edUbwyqicOE+8pZ0CMxFqb1lZRi6kUjpoN7JQ5fkmLQ==',
  arm64: 'NK7EaNKQmgpHGI3bk48eZsXdgLUlg5Bj3kFw0xZqdDcNnZqlIZzcmUeR9NmMTIanFSIpVzrcTi9zOzfdFoyxFQ==',
};

/** Answers a folder with a Node.js that runs wherever it lies, and with its headers. */
export function fetchNode(folder: string): string {
  const digest = DIGESTS[process.arch];
  if (!digest) throw new Error(`There is no Node.js to pack for ${process.arch}`);
  mkdirSync(folder, { recursive: true });
  const name = `node-linux-${process.arch}`;
  execFileSync('npm', ['pack', `${name}@${VERSION}`, '--silent', '--pack-destination', folder]);
  const archive = join(folder, `${name}-${VERSION}.tgz`);
  if (createHash('sha512').update(readFileSync(archive)).digest('base64') !== digest)
    throw new Error(`${archive} isn't what it should be`);
  execFileSync('tar', ['-xzf', archive, '-C', folder, 'package/bin/node', 'package/include']);
  return join(folder, 'package');
}

/** Answers the database's driver for the Node.js in `node`. The installed one fits only the Node.js that installed it. */
export function buildDriver(installed: string, node: string): string {
  const sources = `${node}.driver`;
  rmSync(sources, { recursive: true, force: true });
  cpSync(installed, sources, { recursive: true });
  execFileSync('npm', ['run', '--silent', 'build-release'], {
    cwd: sources,
    stdio: 'pipe',
    env: {
      ...process.env,
      // What was compiled before comes from a cache
      PATH: `${node}/bin:/usr/lib/ccache:${process.env.PATH}`,
      npm_config_nodedir: node,
    },
  });
  return join(sources, 'build/Release/better_sqlite3.node');
}
