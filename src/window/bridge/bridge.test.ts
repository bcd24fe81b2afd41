/*
 * Runs the service's hub and the page's bridge in one process, joined by a window object that
 * hands texts over as document events one way and as emitter messages the other. The tests share
 * one hub, so a channel that is handled once stays handled for the tests after it. They cover
 * calls and their failures, the forms of pushes, held pushes, answers across a reload and the
 * paths of dropped files.
 */
import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import { IPCHandlers } from '../../service/core/hub/ipcHandlers.ts';
import { bridgeTable } from '../../shared/bridge/index.ts';
import { only } from '../../shared/bridge/member.ts';
import { toPageEvent, toServiceEvent } from '../../shared/bridge/port.ts';
import { silentLogger } from '../../shared/logger.ts';
import type { ShellWindow } from '../../shell/index.ts';
import { createBridge } from './createBridge.ts';
import { bridge } from './index.ts';
import { PagePort } from './pagePort.ts';

/** The real hub behind the real page, with a window in between that only carries texts. */
function startService() {
  const approveAudioPath = vi.fn();
  const events = new EventEmitter();
  const window = Object.assign(new EventEmitter(), {
    destroyed: false,
    post: (detail: string) => document.dispatchEvent(new CustomEvent(toPageEvent, { detail })),
    filePath: async (expression: string) => {
      // The function body runs in the global scope, so the expression can reach the parked files
      // that createFilePath has put on globalThis.
      const { name } = new Function(`return ${expression}`)() as File;
      return name === 'drawn.png' ? '' : `/home/ada/${name}`;
    },
  });
  // Every PagePort dispatches on this same document, which is why several ports in the tests below
  // can talk to the one hub.
  document.addEventListener(toServiceEvent, (event) =>
    window.emit('message', (event as CustomEvent<string>).detail),
  );
  const shell = { windows: [] as ShellWindow[], on: events.on.bind(events) };
  const hub = new IPCHandlers({
    logger: silentLogger,
    shell: shell as never,
    audioPaths: { approveAudioPath },
    databasePath: '/home/ada/transcriptions.db',
  });
  shell.windows.push(window as unknown as ShellWindow);
  // Emitted after the hub is built, because an emitter keeps nothing for listeners that are added
  // later.
  events.emit('opened', window);
  return { hub, window, approveAudioPath };
}

const { hub, window: serviceWindow, approveAudioPath } = startService();
const members = only(
  bridgeTable,
  'getNote',
  'saveNote',
  'mergeAudioSegments',
  'mergeSpeakerText',
  'telemetryTrack',
  'openExternal',
);
const telemetry = vi.fn();
hub.handle(members, {
  getNote: async () => null,
  // Succeeds only if the trailing undefined still counts as the third value after the trip through
  // text.
  saveNote: (_from, ...fields) => ({ success: fields.length === 3 && fields[2] === undefined }),
  mergeAudioSegments: (_from, segments) => ({
    success: true,
    buffer: Buffer.concat(segments.map((segment) => segment.buffer)),
    mimeType: 'audio/webm',
  }),
  mergeSpeakerText: (_from, segments, text, duration) => ({
    success: true,
    text: `${segments.length} ${text} ${duration}`,
  }),
  telemetryTrack: (_from, ...event) => telemetry(...event),
  // Throws at once instead of rejecting, so the hub has to turn a plain throw into a failed answer
  // too.
  openExternal: () => {
    throw Object.assign(new Error('No browser'), { code: 'LOST' });
  },
});

test('a call arrives as it was made, and its answer comes back', async () => {
  // In base64 these three million bytes become four million characters, so a long text has to come
  // through whole in both directions. The merged buffer then holds 2 + 3,000,000 bytes.
  const long = new Uint8Array(3_000_000).fill(7);
  const merged = await bridge.mergeAudioSegments([
    { buffer: new Uint8Array([1, 2]), mimeType: 'audio/webm' },
    { buffer: long, mimeType: 'audio/webm' },
  ]);
  expect(merged.success && merged.buffer.length).toBe(3_000_002);
  expect(await bridge.getNote(1)).toBeNull();
  expect(await bridge.saveNote('title', 'body', undefined)).toEqual({ success: true });
  expect(await bridge.mergeSpeakerText([], 'hello', 2.5)).toEqual({ success: true, text: '0 hello 2.5' });
  bridge.telemetryTrack('dictation', { long: true });
  // No await is needed after a send, as dispatchEvent and emit call their listeners before they
  // return.
  expect(telemetry).toHaveBeenCalledExactlyOnceWith('dictation', { long: true });
});

test('a failing handler fails the call with its message, and so does a missing one', async () => {
  await expect(bridge.openExternal('https://example.org')).rejects.toThrow('No browser');
  // The failure names the channel, db-get-folders, while unhandled() lists the member, getFolders.
  await expect(bridge.getFolders()).rejects.toThrow('Nothing handles db-get-folders');
  expect(hub.unhandled()).toContain('getFolders');
  expect(hub.unhandled()).not.toContain('getNote');
});

test('a channel has one handler', () => {
  expect(() => hub.handle(only(bridgeTable, 'getNote'), { getNote: () => null })).toThrow('db-get-note');
});

test('each subscription hears every push until it ends, in the form of its member', () => {
  const heard = vi.fn();
  // The same function is subscribed twice on purpose. Each subscription wraps it in a listener of
  // its own; a set of the bare callbacks would merge the two, and 'one' would be heard once.
  const stops = [bridge.onPreviewText(heard), bridge.onPreviewText(heard)];
  hub.push.broadcastToWindows('onPreviewText', 'one');
  stops[0]?.();
  // Ending a subscription again must not end the other one, which still hears 'two'.
  stops[0]?.();
  hub.push.to(serviceWindow as never, 'onPreviewText', 'two');
  stops[1]?.();
  hub.push.broadcastToWindows('onPreviewText', 'three');
  expect(heard.mock.calls).toEqual([['one'], ['one'], ['two']]);

  const details = { code: 'NETWORK_ERROR' };
  bridge.onDictationRealtimeError(heard);
  heard.mockClear();
  hub.push.broadcastToWindows('onDictationRealtimeError', 'Connection lost', details);
  expect(heard.mock.calls).toEqual([['Connection lost', details]]);

  const progress = { type: 'complete', model: 'base' } as const;
  bridge.onWhisperDownloadProgress(heard);
  bridge.onLabelsChanged(heard);
  bridge.onFoldersChanged(heard);
  heard.mockClear();
  hub.push.broadcastToWindows('onWhisperDownloadProgress', progress);
  hub.push.broadcastToWindows('onLabelsChanged', undefined as never);
  (hub.push.broadcastToWindows as (name: string, ...payload: unknown[]) => void)(
    'onFoldersChanged',
    'ignored',
  );
  // Each entry shows another form: an event object before the payload, the member's emptyPayload
  // in place of undefined, and a signal that calls back with nothing although 'ignored' was sent.
  expect(heard.mock.calls).toEqual([[expect.anything(), progress], [{}], []]);

  // Without a function to call there is still a stop function, which does nothing.
  expect(bridge.onPreviewText(undefined as never)()).toBeUndefined();
});

test('pushes wait in their order for a view that is still to come, and answers do not', async () => {
  const port = new PagePort();
  const page = createBridge(bridgeTable, port, {});
  // Holding concerns this port alone; the shared bridge has a port of its own and is not held up.
  const letPushesThrough = port.holdPushes();
  for (const text of ['one', 'two']) hub.push.broadcastToWindows('onPreviewText', text);
  // Only messages with a channel are held, so this answer passes the two waiting pushes.
  expect(await page.getNote(1)).toBeNull();
  const heard = vi.fn();
  page.onPreviewText(heard);
  expect(heard).not.toHaveBeenCalled();
  // The view has to listen before this call, as a push that is handed over to no listener is gone.
  letPushesThrough();
  hub.push.broadcastToWindows('onPreviewText', 'three');
  expect(heard.mock.calls).toEqual([['one'], ['two'], ['three']]);
});

test('an answer for the document before a reload reaches no request of the new one', async () => {
  let release = () => {};
  hub.handle(only(bridgeTable, 'getTranscriptionById', 'getAudioPath'), {
    getTranscriptionById: () =>
      new Promise((resolve) => {
        release = () => resolve(null);
      }),
    getAudioPath: () => new Promise(() => {}),
  });
  // Both ports count their requests from 1, so only the random document id keeps the two ids
  // apart, as in x.1 and y.1. Both also see each answer, as they listen on the same document.
  const before = createBridge(bridgeTable, new PagePort(), {});
  const after = createBridge(bridgeTable, new PagePort(), {});
  const old = before.getTranscriptionById(1);
  const answered = vi.fn();
  void after.getAudioPath(1).then(answered);
  release();
  await old;
  expect(answered).not.toHaveBeenCalled();
});

test('nothing is sent to a window that is gone', () => {
  const post = vi.spyOn(serviceWindow, 'post');
  serviceWindow.destroyed = true;
  hub.push.broadcastToWindows('onPreviewHide');
  hub.push.to(null, 'onPreviewHide');
  // Set back because the next test uses the same window.
  serviceWindow.destroyed = false;
  expect(post).not.toHaveBeenCalled();
});

test('a dropped file is approved by the path that the browser knows', async () => {
  const file = new File(['x'], 'call.wav');
  expect(await bridge.getPathForFile(file)).toBe('/home/ada/call.wav');
  expect(approveAudioPath).toHaveBeenCalledExactlyOnceWith('/home/ada/call.wav');
  expect(await bridge.getPathForFile(new File(['x'], 'drawn.png'))).toBe('');
});
