/*
 * Checks the scrubber at three levels: single texts through scrubString, messages through
 * scrubEvent, and one whole report with known and unknown fields mixed. Two scrubbers with made-up
 * users are shared by the tests, one with a POSIX home directory and one with a Windows one.
 * Expected values are written out in full, so a change of a placeholder or of an allowed field
 * shows up here.
 */
import { readFileSync } from 'node:fs';
import { describe, expect, it, test } from 'vitest';
import { TelemetryScrubber } from './telemetryScrubber.ts';

/**
 * The home directory ends in 'ab' and not in the user name, so the two replacements can be told
 * apart. Parts of the name count as well, whatever their case: 'Anna' and 'BERG' go, while the
 * short 'li' and the longer word 'Bergen' stay.
 */
const mac = new TelemetryScrubber({ homeDir: '/Users/ab', username: 'anna.li_Berg' });
/**
 * Has a space, a letter outside ASCII and a trailing backslash, each of which changes how the path
 * looks once it is escaped or encoded.
 */
const windows = new TelemetryScrubber({ homeDir: 'C:\\Users\\Zoë B\\', username: 'Zoë B' });

test.each([
  ['/Users/ab/Notes/x', '~/Notes/x'],
  ['/Users/cd/x and /home/eve/x', '/Users/[user]/x and /home/[user]/x'],
  ['/Users/Shared/x', '/Users/Shared/x'],
  [
    'anna.li_Berg, Anna and BERG, but not Bergen, li or Annas',
    '[user], [user] and [user], but not Bergen, li or Annas',
  ],
  ['write to bob+x@mail.example.org.', 'write to [email].'],
  ['Authorization: bearer  abcd.123', 'Authorization: bearer [redacted]'],
  ['Bearer abc.123', 'Bearer abc.123'],
  ['Incorrect key: sk-proj_0123456789ab', 'Incorrect key: [secret]'],
  ['GET https://api.example.org/v1/x?key=a#b failed', 'GET https://api.example.org/v1/x?[redacted] failed'],
  ['x'.repeat(501), `${'x'.repeat(500)}…[truncated]`],
])('the text %s leaves as %s', (text, clean) => {
  // Called without options, so quoted passages would stay; their removal is tested through
  // scrubEvent further down.
  expect(mac.scrubString(text)).toBe(clean);
});

test.each([
  'C:\\Users\\Zoë B\\notes.db',
  'c:/users/zoë b/notes.db',
  JSON.stringify('C:\\Users\\Zoë B\\notes.db'),
  `file:///${encodeURI('C:/Users/Zoë B/notes.db')}`,
  encodeURIComponent('C:/Users/Zoë B/notes.db'),
])('a home directory is known in the form %s', (text) => {
  // The separator after the tilde keeps the form of the input: a backslash, the doubled one of
  // JSON, a slash or %2F.
  expect(windows.scrubString(text)).toMatch(/^"?(file:\/\/\/)?~(\\|\\\\|\/|%2F)notes\.db"?$/);
});

/** What really throws in this application, with a title, a transcript or a file's name in it. */
describe('a real message', () => {
  // Answers the message of what the work throws, or undefined if it throws nothing. The wording
  // comes from the runtime, so an update of Node.js can change the inputs of these cases.
  const messageOf = (work: () => unknown) => {
    try {
      work();
    } catch (error) {
      return (error as Error).message;
    }
  };
  // JSON.parse cites its input in the error, whole when it is short and otherwise as an excerpt
  // with dots, which is how spoken or written text gets into a message.
  const parse = (text: string) => messageOf(() => JSON.parse(text));

  it.each([
    [
      messageOf(() => readFileSync("/Users/ab/Documents/Anna's review (final).md")),
      "ENOENT: no such file or directory, open '[redacted]'",
    ],
    [parse('See you\nat the office'), `Unexpected token '[redacted]', "[redacted]" is not valid JSON`],
    [
      parse('{"title": Anna’s "big" plan'),
      `Unexpected token '[redacted]', ..."[redacted]" is not valid JSON`,
    ],
    [
      'JSON parsing failed: Text: Bob leaves\nin May.\nError message: no JSON',
      'JSON parsing failed: Text: [redacted]',
    ],
    [
      'Nothing could open /Users/ab/Notes/Bob leaves.md (xdg-open ended with 4)',
      'Nothing could open ~/[redacted]',
    ],
    [
      'ffmpeg exited with code 1: D:\\Interviews\\Bob.wav: Invalid data',
      'ffmpeg exited with code 1: D:\\[redacted]',
    ],
    ['ffmpeg exited 1: /data/Divorce.mp3', 'ffmpeg exited 1: /[redacted]'],
    [
      'No answer from https://api.example.org/v1/x and/or n/a',
      'No answer from https://api.example.org/v1/x and/or n/a',
    ],
    ['Whisper model "base" can’t load', 'Whisper model "[redacted]" can’t load'],
    ["'GPU' process exited with 'crashed'", "'GPU' process exited with 'crashed'"],
  ])('%s leaves as %s', (message, clean) => {
    expect(mac.scrubEvent({ message })).toEqual({ message: clean });
  });

  it('that cites a whole text goes, and holds up nothing', () => {
    // Measures processor time rather than elapsed time, so a busy machine doesn't fail the test.
    const before = process.cpuUsage();
    // The text has 150,000 characters and 50,000 quotation marks that could each open a quote, the
    // worst case for a search that tries again from each of them.
    expect(mac.scrubEvent({ message: `Cannot store: ${"'a ".repeat(50_000)}` })).toEqual({
      message: '[redacted]',
    });
    // cpuUsage counts in microseconds, so the division gives milliseconds.
    expect(process.cpuUsage(before).user / 1000).toBeLessThan(500);
  });
});

test.each([
  ['“a”, „b“, ‘c’, «d», ‹e›, 「f」, 『g』, `h`', '“*”, „*“, ‘*’, «*», ‹*›, 「*」, 『*』, `*`'],
  [`Don't move "" to 'Anna's notes', it isn't there`, `Don't move "*" to '*', it isn't there`],
])('what is quoted in %s goes', (message, clean) => {
  // The asterisk in the expected texts is short for the placeholder. Apostrophes inside words, as
  // in 'Anna's notes' or isn't, neither end a quote nor open one, and an empty quote is filled
  // like the others.
  expect(mac.scrubEvent({ message })).toEqual({ message: clean.replaceAll('*', '[redacted]') });
});

it('builds a report anew from what it knows', () => {
  // The line of source code and the local variables must vanish; the other three fields come back
  // in cleanFrame.
  const frame = {
    filename: '/Users/ab/orvane/main.mjs',
    lineno: 3,
    in_app: true,
    context_line: 'const title = "Bob";',
    vars: { title: 'Bob' },
  };
  // Puts something to drop beside nearly everything that is kept. Some cases are subtle: 7 is no
  // text and leaves the fingerprint, 'exit.path' fails because its scrubbed value has a tilde,
  // 'exit.reason' fails for its spaces, gpu_123 has a digit too many, and 'constructor' must not
  // be found on a prototype.
  const event = {
    event_id: 'e1',
    timestamp: 1.5,
    level: 'error',
    server_name: 'annas-laptop',
    user: { ip_address: '{{auto}}' },
    request: { url: 'https://x' },
    extra: { note: 'Bob' },
    modules: { a: '1' },
    fingerprint: ['helper-exit', 7],
    sdk: { name: 'client', version: '1', packages: [] },
    message: { message: 'Lost "Bob"', params: ['Bob'] },
    logentry: { message: 'Lost', params: ['Bob'] },
    exception: {
      values: [
        {
          type: 'Error',
          value: 'No “Bob”',
          mechanism: { type: 'x', handled: false, data: { note: 'Bob' } },
          stacktrace: { frames: [null, ...Array(250).fill(frame)], registers: {} },
        },
        'Bob',
      ],
    },
    threads: { values: [{ id: 1, name: 'Bob', crashed: true }] },
    tags: {
      'helper.signal': 'SIGSEGV',
      'event.count': 2,
      'exit.path': '/Users/ab/x',
      'exit.reason': 'out of memory',
      'user.name': 'Bob',
    },
    contexts: {
      os: { name: 'Linux', hostname: 'annas-laptop' },
      gpu_2: { name: 'A', memory_size: Number.NaN },
      gpu_123: { name: 'B' },
      culture: { timezone: 'Europe/Berlin' },
      constructor: { name: 'C' },
    },
    debug_meta: { images: [{ code_file: '/Users/ab/lib.so', type: 'elf' }, { other: 1 }] },
    breadcrumbs: [
      { category: 'shell', message: 'window.opened', timestamp: 1, level: 'info', data: { title: 'Bob' } },
      { category: 'shell', message: 'opened Bob' },
      { category: 'console', message: 'Bob' },
    ],
  };
  const cleanFrame = { filename: '~/orvane/main.mjs', lineno: 3, in_app: true };
  // The trace has 251 entries and the last 250 are kept, so the null in front falls away. The
  // image and the breadcrumbs without anything allowed are gone rather than left as empty objects.
  expect(mac.scrubEvent(event)).toEqual({
    event_id: 'e1',
    timestamp: 1.5,
    level: 'error',
    fingerprint: ['helper-exit'],
    sdk: { name: 'client', version: '1' },
    message: 'Lost "[redacted]"',
    logentry: { message: 'Lost' },
    exception: {
      values: [
        {
          type: 'Error',
          value: 'No “[redacted]”',
          mechanism: { type: 'x', handled: false },
          stacktrace: { frames: Array(250).fill(cleanFrame) },
        },
      ],
    },
    threads: { values: [{ id: 1, crashed: true }] },
    tags: { 'helper.signal': 'SIGSEGV', 'event.count': 2 },
    contexts: { os: { name: 'Linux' }, gpu_2: { name: 'A' } },
    debug_meta: { images: [{ code_file: '~/lib.so', type: 'elf' }] },
    breadcrumbs: [{ category: 'shell', message: 'window.opened', timestamp: 1, level: 'info' }],
  });
});

// A type of null is refused too, because just a missing type marks an error.
it.each([{ type: 'transaction' }, { type: null }, [], null, 'text'])('never sends %j', (event) => {
  expect(mac.scrubEvent(event)).toBeNull();
});
