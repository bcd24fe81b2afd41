// Runs Orvane from its sources: a changed page shows by itself, and a changed service starts anew.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { watch } from 'rolldown';
import { createServer } from 'vite';
import service from '../rolldown.config.ts';

let orvane: ChildProcess | undefined;
let starts = Promise.resolve();

async function startAnew(): Promise<void> {
  const former = orvane;
  orvane = undefined;
  if (former?.exitCode === null) {
    former.kill();
    await once(former, 'exit');
  }
  const env = { ...process.env, NODE_ENV: 'development' };
  const started = spawn(process.execPath, ['dist/service/main.mjs', ...process.argv.slice(2)], {
    stdio: 'inherit',
    env,
  });
  orvane = started;
  // Whoever quits Orvane is done. After a crash the next change is awaited.
  started.once('exit', (code) => orvane === started && code === 0 && process.exit());
}

await (await createServer()).listen();
// What runs may still load a file of its own build
watch({ ...service, output: { ...service.output, cleanDir: false } }).on('event', async (event) => {
  if (event.code === 'ERROR') console.error(event.error.message);
  if (event.code === 'BUNDLE_END') await event.result.close();
  if (event.code === 'END') starts = starts.then(startAnew);
});
