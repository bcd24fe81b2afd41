/*
 * Measures two ways in and out of the application: a notes search from the shell, and the upload
 * of a two-hour recording. Both use one running Orvane, with a filled database and with made voice
 * models in folders that are handed to it through its environment. The search is timed as a whole
 * process against a bare Node, while the upload is judged by the peak memory that the kernel
 * records for the service.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { RARE_WORD } from '../../tests/data/madeText.ts';
import { uploadOf } from '../../tests/data/uploads.ts';
import { launchOrvane, type Orvane, userDataOf } from '../../tests/desktop/orvane.ts';
import { startVirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';
import { installVoiceModels, makeConversation } from '../../tests/servers/models/madeVoices.ts';
import { writeTransducerModel } from '../../tests/servers/models/transducerModel.ts';
import { type Figure, median } from './figure.ts';
import { quietMoment } from './quietMoment.ts';
import { fillDatabase } from './storage.ts';

const RUNS = 41;
const LAUNCHER = join(import.meta.dirname, '../../resources/cli/orvane');
const SENTENCE =
  'we will open one window and read the first page of this book before they go out into our garden';

/** Its aim is twice the time of a Node that does nothing. */
async function searchFromShell({ desktop }: Orvane): Promise<Figure> {
  const timeOf = (program: string, ...args: string[]) => {
    const startedAt = performance.now();
    // spawnSync returns only when the program has ended, so starting and ending it are both in the
    // time. A failed search must throw, or its early end would pass for a fast one.
    if (spawnSync(program, args, { env: desktop.env }).status !== 0) throw new Error(`${program} failed`);
    return performance.now() - startedAt;
  };
  await quietMoment();
  // The two take turns, so that a slow spell of the machine falls on both and the aim moves along
  // with the measurement.
  const runs = Array.from({ length: RUNS }, () => ({
    bare: timeOf(process.execPath, '-e', '0'),
    search: timeOf(LAUNCHER, 'notes', 'search', RARE_WORD),
  }));
  // If the bare Node takes 40 ms at the median, the search may take 80.
  const aim = Math.round(2 * median(runs.map(({ bare }) => bare)));
  return {
    name: '"orvane notes search", the whole process',
    unit: 'ms',
    aim,
    values: runs.map(({ search }) => search),
  };
}

/** The most that the service holds meanwhile, beyond what it held before. */
async function memoryOfLongUpload({ desktop, bridge, process: service }: Orvane): Promise<Figure> {
  const [turns, file] = [join(desktop.home, 'turns.pcm'), join(desktop.home, 'tmp', 'long.wav')];
  writeFileSync(
    turns,
    makeConversation([
      ['low', SENTENCE],
      ['high', SENTENCE],
    ]).pcm,
  );
  // Repeats the two sentences without end, and `-t` cuts the result at 7200 seconds. Raw samples
  // have no header, so their format and rate have to be named ahead of the input.
  await desktop.run('ffmpeg', [
    '-stream_loop',
    '-1',
    '-f',
    's16le',
    '-ar',
    '24000',
    '-i',
    turns,
    '-t',
    '7200',
    file,
  ]);
  // Reads the file anew at each call. The kernel gives these fields in kB, hence the division.
  const megabytes = (field: string) =>
    Number(new RegExp(`${field}:\\s+(\\d+)`).exec(readFileSync(`/proc/${service.pid}/status`, 'utf8'))?.[1]) /
    1024;
  const upload = uploadOf(file);
  const transcription = { ...upload.transcription, localTranscriptionProvider: 'nvidia' };
  // The kernel then counts the peak anew.
  writeFileSync(`/proc/${service.pid}/clear_refs`, '5');
  // Read after the peak was set back and before the upload starts. 120 MB here and a peak of 190
  // MB later make 70 MB added.
  const before = megabytes('VmRSS');
  const { error } = await bridge.processUpload({
    ...upload,
    transcription,
    diarization: { enabled: true, numSpeakers: 2 },
  });
  if (error) throw new Error(error);
  return {
    name: 'Memory added by a two-hour upload',
    unit: 'MB',
    aim: 100,
    values: [megabytes('VmHWM') - before],
  };
}

export async function inAndOutFigures(): Promise<Figure[]> {
  const desktop = await startVirtualDesktop();
  const [resources, models] = [join(desktop.home, 'resources'), join(desktop.home, 'models')];
  try {
    mkdirSync(userDataOf(desktop), { recursive: true });
    fillDatabase(userDataOf(desktop));
    installVoiceModels(resources);
    // The folder's name comes from the same settings that the upload will send, so the service
    // finds the model under the name it is asked for. The path of the file plays no part in that,
    // so none is given.
    writeTransducerModel(join(models, 'parakeet-models', uploadOf('').transcription.parakeetModel), SENTENCE);
    const orvane = await launchOrvane(desktop, {
      env: { ORVANE_RESOURCES: resources, ORVANE_CACHE_ROOT: models },
    });
    // The search from the shell has to wait until the running application reports its bridge as
    // started.
    await orvane.waitFor('CLI bridge started');
    const figures = [await searchFromShell(orvane), await memoryOfLongUpload(orvane)];
    await orvane.quit();
    return figures;
  } finally {
    await desktop.stop();
  }
}
