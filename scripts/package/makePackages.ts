// Packs the built application as programs that need neither Node.js nor a browser on the machine.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import manifest from '../../package.json' with { type: 'json' };
import { collectTree } from './collectTree.ts';
import { buildDebianPackage } from './debianPackage.ts';

const folder = 'build/package';
mkdirSync(folder, { recursive: true });
const tree = join(folder, 'tree');
const { packages } = collectTree('.', tree);
const maintainer = process.env.ORVANE_MAINTAINER ?? 'Orvane <packages@orvane.invalid>';
console.log(buildDebianPackage({ version: manifest.version, maintainer, tree, packages, folder }));
