/*
 * Describes the pictures of the upload page, from a file held over it to a queue at work. Each
 * scene starts with settings for a server of the user's own, drops files made in the desktop's
 * home, and some then start the transcription. For those a small HTTP server runs inside this
 * process and answers a set number of files, which freezes the page in the state wanted. The
 * server lives until the panel loads again, because the picture is taken after the scene has
 * returned.
 */
import { once } from 'node:events';
import { copyFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { HUMAN_SPEECH } from '../data/uploads.ts';
import { dropFiles } from '../desktop/dropFiles.ts';
import type { Orvane } from '../desktop/orvane.ts';
import { goTo, type Scene } from './scene.ts';
import { changeStorage } from './studio.ts';

const HEARD =
  'Welcome back to the workshop. Today we talk about drying oak, why it takes a year for each inch, and what to do when a customer cannot wait that long for a table.';
const TALK = 'Drying oak.wav';
const LONG_NAME =
  'Interview with the landlord about the gate, the roof and the two parking places, second take.wav';
const NO_AUDIO = 'Price list.mp3';
const OWN_SERVER = {
  uploadUseLocalWhisper: 'false',
  uploadTranscriptionMode: 'self-hosted',
  remoteTranscriptionUrl: 'http://127.0.0.1:1',
  remoteTranscriptionModel: 'large-v3',
};

/**
 * `exact` matters here, as `Transcribe` would otherwise match longer names too.
 */
const press = (panel: Page, name: string) => panel.getByRole('button', { name, exact: true }).click();

function drop(panel: Page, { desktop }: Orvane, names: string[], options?: { holdOn: boolean }) {
  const files = names.map((name) => {
    const file = join(desktop.home, name);
    // A `.wav` name gets real speech, whatever it is called, and any other name gets plain text.
    // That is why `Price list.mp3` ends as a file without audio.
    if (name.endsWith('.wav')) copyFileSync(HUMAN_SPEECH.file, file);
    else writeFileSync(file, 'Dear reader');
    return file;
  });
  return dropFiles(panel.getByRole('button', { name: /^Drop an audio/ }), files, options);
}

/** Transcribes with a server of the user's own that answers so many files, and keeps the next one waiting. */
async function transcribe(panel: Page, { bridge, rows }: Orvane, answers: number, until: string) {
  // With 1, the first request finds 1, is answered and leaves 0; the second finds 0 and stays
  // open. With 0 even the first one waits.
  let left = answers;
  // The body must be read to its end, even though nobody looks at it, or `end` would not come.
  const server = createServer((request, response) =>
    request.resume().on('end', () => left-- > 0 && response.end(JSON.stringify({ text: HEARD }))),
  );
  // Port 0 lets the system choose a free one, which is read below. `unref` keeps the server from
  // holding the process open.
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  // Each connection needs this too, since a request left waiting would otherwise hold the process.
  server.on('connection', (socket) => socket.unref());
  // The next scene begins with a reload, and then the waiting request is cut off. Closing any
  // earlier would end the very state that the picture is to show.
  panel.once('load', () => server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  // Replaces the address from `OWN_SERVER` in the page that is already running, since the port is
  // known only now. It must come before the press.
  await changeStorage(panel, 'remoteTranscriptionUrl', `http://127.0.0.1:${port}`);
  await press(panel, 'Transcribe');
  await panel.getByText(until).waitFor();
  // The other scenes find the home as it was
  for (const { id } of rows<{ id: number }>("SELECT id FROM notes WHERE note_type = 'upload'")) {
    await bridge.deleteNote(id);
    await bridge.purgeDeletedNotes([id]);
  }
}

const upload = (name: string, act: Scene['show'], size?: Scene['size']): Scene => ({
  name: `upload-${name}`,
  size,
  storage: OWN_SERVER,
  async show(panel, orvane) {
    await goTo(panel, 'Upload');
    await act(panel, orvane);
  },
});

/**
 * One answer serves the first recording, the price list fails for want of audio, and the long name
 * is left waiting with the last file behind it.
 */
const runningQueue: Scene['show'] = async (panel, orvane) => {
  await drop(panel, orvane, [TALK, NO_AUDIO, LONG_NAME, 'Opening speech.wav']);
  await transcribe(panel, orvane, 1, '1 failed');
};

export const UPLOAD_SCENES: Scene[] = [
  upload('dragging', (panel, orvane) => drop(panel, orvane, [TALK], { holdOn: true })),
  upload('selected', async (panel, orvane) => {
    await drop(panel, orvane, [LONG_NAME, 'Floor plan.pdf']);
    await panel.getByText('Skipped Floor plan.pdf').waitFor();
  }),
  upload('working', async (panel, orvane) => {
    await drop(panel, orvane, [TALK]);
    // No answer at all, so the page stays at work.
    await transcribe(panel, orvane, 0, 'Transcribing via');
  }),
  upload('complete', async (panel, orvane) => {
    await drop(panel, orvane, [TALK]);
    await transcribe(panel, orvane, 1, 'Transcription complete');
  }),
  upload('failed', async (panel, orvane) => {
    await drop(panel, orvane, [NO_AUDIO]);
    // No answer is needed either, since the message is about the file itself.
    await transcribe(panel, orvane, 0, 'This file has no audio');
  }),
  upload('queue', async (panel, orvane) => {
    await drop(panel, orvane, [TALK, LONG_NAME]);
    // The link is added only once both files are counted in the queue.
    await panel.getByText('0/2 completed').waitFor();
    await panel.getByRole('textbox').fill('https://radio.example/shows/wood.mp3');
    await press(panel, 'Add link');
  }),
  upload('queue-running', runningQueue),
  upload('queue-narrow', runningQueue, [460, 800]),
];
