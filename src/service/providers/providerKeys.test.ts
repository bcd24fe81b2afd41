import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { savedKeyPlaceholder } from '../../shared/config/secretSlots.ts';
import { startProviders, temporaryUserData } from './testing/providersTestBed.ts';

it('keeps what a window saves or copies while the stored keys are still being opened', async () => {
  const first = startProviders();
  await first.call('saveGroqKey', 'old');
  await first.call('saveCleanupCustomKey', 'own server');
  await first.call('saveCortiClientId', 'old');
  await first.idle();

  const second = startProviders({ userData: first.userData });
  await Promise.all([
    second.call('saveGroqKey', 'new'),
    second.call('saveCortiClientId', 'new'),
    second.call('copySecretKey', 'cleanup-custom', 'dictation-agent-custom'),
  ]);
  await second.idle();
  const { call, providers } = startProviders({ userData: first.userData });
  const { keys } = providers;
  expect([
    await keys.read('groq'),
    await call('getCortiClientId'),
    await keys.read('dictation-agent-custom'),
  ]).toEqual(['new', 'new', 'own server']);
});

it.each([
  ['http://one.local:8080/v1', 'secret'],
  ['https://one.local/other', 'secret'],
  ['https://two.local/v1', null],
  ['https://one.local.example', null],
])('gives %s, of a key that was entered for one.local, %s', async (address, key) => {
  const { call, providers } = startProviders();
  await call('saveCleanupCustomKey', 'secret', 'one.local/v1');
  expect(await providers.keys.customKeyFor('cleanup-custom', address)).toBe(key);
  expect(await call('getSecretKeyHosts')).toEqual({ 'cleanup-custom': 'one.local' });
});

it('never sends a key in the clear that was entered for a public server', async () => {
  const { call, providers } = startProviders();
  await call('saveCleanupCustomKey', 'secret', 'https://one.example');
  expect(await providers.keys.customKeyFor('cleanup-custom', 'http://one.example')).toBeNull();
});

it('ties a custom key that came without an address to its first server, until it is entered again', async () => {
  const first = startProviders();
  await first.call('saveCleanupCustomKey', 'secret');
  await first.providers.keys.customKeyFor('cleanup-custom', 'https://one.example/v1');
  await first.idle();

  const { call, providers } = startProviders({ userData: first.userData });
  const forOther = () => providers.keys.customKeyFor('cleanup-custom', 'https://two.example/v1');
  expect(await forOther()).toBeNull();
  await call('saveCleanupCustomKey', savedKeyPlaceholder('cleanup-custom'));
  expect(await forOther()).toBeNull();
  await call('saveCleanupCustomKey', 'secret');
  expect(await forOther()).toBe('secret');
});

it('starts unbound when the file of bindings is broken', async () => {
  const userData = temporaryUserData();
  writeFileSync(join(userData, 'custom-key-bindings.json'), '{"cleanup-');
  const { call, providers } = startProviders({ userData });
  await call('saveCleanupCustomKey', 'secret');
  expect(await providers.keys.customKeyFor('cleanup-custom', 'https://one.example')).toBe('secret');
});

it('copies a key only to where it would go anyway', async () => {
  const { call, providers } = startProviders();
  await call('saveCleanupCustomKey', 'secret');
  await providers.keys.customKeyFor('cleanup-custom', 'https://api.groq.com/openai/v1');
  const outcomes = [];
  for (const [from, to] of [
    ['cleanup-custom', 'groq'],
    ['cleanup-custom', 'translation-custom'],
    ['cleanup-custom', 'openai'],
    ['cleanup-custom', 'deepgram'],
    ['groq', 'chat-agent-custom'],
    ['groq', 'groq'],
  ]) {
    outcomes.push(Object(await call('copySecretKey', from, to)).code ?? 'copied');
  }
  expect(outcomes).toEqual([
    'copied',
    'copied',
    'COPY_NOT_ALLOWED',
    'COPY_NOT_ALLOWED',
    'COPY_NOT_ALLOWED',
    'INVALID_SLOT',
  ]);
  expect(await providers.keys.customKeyFor('translation-custom', 'https://two.example')).toBeNull();
});

it('leaves out what a copied key brings along unseen', async () => {
  const { call, providers } = startProviders();
  await call('saveGroqKey', '\ufeffgsk-1\u200b2\n');
  expect(await providers.keys.read('groq')).toBe('gsk-12');
});
