// Packs the built application as programs that need neither Node.js nor a browser on the machine.
import { resolve } from 'node:path';
import manifest from '../../package.json' with { type: 'json' };
import { buildAppImage, describeAppImage } from './appImage.ts';
import { collectTree } from './collectTree.ts';
import { buildDebianPackage } from './debianPackage.ts';

const { version } = manifest;
const { ORVANE_APPIMAGE_RUNTIME: runtime, ORVANE_RELEASE_KEY: key } = process.env;
const folder = resolve('build/package');
const tree = `${folder}/tree`;
const libraries = collectTree('.', tree);
if (runtime) {
  const appImage = buildAppImage({ version, tree, runtime, folder });
  console.log(appImage);
  if (key) console.log(describeAppImage(version, appImage, key));
}
console.log(buildDebianPackage({ version, tree, libraries, folder }));
