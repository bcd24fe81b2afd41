// Refuses circles of imports, and imports that run upwards.
import { readdirSync, readFileSync } from 'node:fs';
import { posix } from 'node:path';
import { findCircles, type ImportGraph, whyRefused } from './imports/importRules.ts';

/**
 * Takes only relative paths in single quotes that end in .ts or .tsx, so packages drop out, while
 * type imports count.
 */
const IMPORT = /(?:\bfrom|\bimport)\s*\(?\s*'(\.[^'?]*\.tsx?)'/g;

/**
 * Resolves against the importing file: '../core/b.ts' in service/io/a.ts becomes
 * service/core/b.ts. A path that leaves src keeps its leading '..', which whyRefused looks for.
 */
const importsOf = (file: string) =>
  [...readFileSync(`src/${file}`, 'utf8').matchAll(IMPORT)].map(([, path = '']) =>
    posix.join(posix.dirname(file), path),
  );

const graph: ImportGraph = new Map(
  readdirSync('src', { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$|\/(testing|gallery)\//.test(file))
    .map((file) => [file, importsOf(file)]),
);

const faults = [
  ...[...graph].flatMap(([file, targets]) =>
    targets.flatMap((target) => {
      const reason = whyRefused(file, target);
      return reason ? [`${file} imports ${target}: ${reason}`] : [];
    }),
  ),
  ...findCircles(graph).map((circle) => `A circle: ${circle.join(' → ')}`),
];
for (const fault of faults) console.error(fault);
// Setting the code instead of exiting lets all faults be printed first.
process.exitCode = faults.length === 0 ? 0 : 1;
