/*
 * Checks which usage events pass validation, in what shape they are sent and for what reason
 * others are refused. Validation is a pure function of name, properties and source, so tables of
 * cases cover it. The last test ties the event definitions to the documentation.
 */
import { readFileSync } from 'node:fs';
import { expect, it, test } from 'vitest';
import { renderEventTable, validateTelemetryEvent } from './telemetryEvents.ts';

const opened = { version: '1.2.3-beta.1', os: 'linux', arch: 'x64' };
const dictated = { engine: 'groq', duration_bucket: '<10s', language_code: 'en-US' };

// An unknown system, an architecture that is no text and an unknown engine all become 'other', so
// free text such as a name is not sent on.
test.each([
  [
    'app_opened',
    { arch: 5, os: 'freebsd', version: '1.2.3' },
    'main',
    { version: '1.2.3', os: 'other', arch: 'other' },
  ],
  ['app_opened', opened, 'main', opened],
  ['dictation_completed', dictated, 'renderer', dictated],
  ['dictation_completed', { ...dictated, engine: 'Anna' }, 'main', { ...dictated, engine: 'other' }],
  ['model_downloaded', { model_id: 'base' }, 'main', { model_id: 'base' }],
  ['model_downloaded', { model_id: 'qwen3-asr-0.6b' }, 'main', { model_id: 'qwen3-asr-0.6b' }],
] as const)('%s with %j from %s is sent as %j', (event, given, source, properties) => {
  expect(validateTelemetryEvent(event, given, source)).toEqual({ ok: true, event, properties });
});

// The name toString exists on every plain object and must not pass for an event. The reasons name
// the property but do not repeat its value.
test.each([
  ['toString', {}, 'unknown-event'],
  [{ event: 'app_opened' }, {}, 'unknown-event'],
  ['app_opened', opened, 'not-a-renderer-event'],
  ['setting_changed', ['useLocalWhisper'], 'invalid-properties'],
  ['setting_changed', { value: 'Anna' }, 'unknown-property:value'],
  ['setting_changed', undefined, 'missing-property:key'],
  ['setting_changed', { key: 'customPrompt' }, 'invalid-value:key'],
  ['dictation_completed', { ...dictated, duration_bucket: '2h' }, 'invalid-value:duration_bucket'],
])('a window may not send %j with %j: %s', (event, properties, reason) => {
  expect(validateTelemetryEvent(event, properties, 'renderer')).toEqual({ ok: false, reason });
});

// Two numbers are too few, build data after a plus sign is refused, and a suffix of 33 characters
// is too long.
test.each(['1.2', '1.2.3+build', `1.2.3-${'x'.repeat(33)}`])(
  '%s is no version of this application',
  (version) => {
    const reason = 'invalid-value:version';
    expect(validateTelemetryEvent('app_opened', { ...opened, version })).toEqual({ ok: false, reason });
  },
);

// The text 'true' is not converted to a boolean.
it('refuses a text in place of a truth value', () => {
  const properties = { duration_bucket: '1-5m', system_audio: 'true' };
  const reason = 'invalid-value:system_audio';
  expect(validateTelemetryEvent('meeting_recording_stopped', properties)).toEqual({ ok: false, reason });
});

it('is what the documentation says', () => {
  const page = new URL('../../../../docs/telemetry.md', import.meta.url);
  // The page must hold the table exactly as it is rendered from the code, after a blank line. A
  // changed event fails here until the page is updated too.
  expect(readFileSync(page, 'utf8')).toContain(`\n\n${renderEventTable()}\n`);
});
