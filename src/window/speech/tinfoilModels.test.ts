/*
 * Drives the live model list through the picker hook, with a fake service in place of the bridge
 * and the real settings and storage behind it. A fresh stored list is shown without a request;
 * otherwise one fetch updates the registry, the storage and any settings that name a withdrawn
 * model. The registry belongs to the module and outlives each test, while the storage is cleared.
 */
import { renderHook, waitFor } from '@testing-library/react';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { TinfoilCatalogModel } from '../../shared/bridge/reasoningRecords.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { getSettings, setStringSetting, takeWithdrawals } from '../settings/index.ts';
import { getTinfoilModels } from './tinfoilModels.ts';
import { useTinfoilModels } from './useTinfoilModels.ts';

const MINUTE = 60_000;
/**
 * Names differ from ids by their capitals, so an expectation shows which of the two was used.
 */
const catalogue = (...ids: string[]): TinfoilCatalogModel[] =>
  ids.map((id) => ({ id, name: id.toUpperCase(), description: '', supportsThinking: true }));

const cacheList = (ids: string[], fetchedAt: number) =>
  localStorage.setItem('tinfoilModels', JSON.stringify({ models: catalogue(...ids), fetchedAt }));

function openPicker(answer: () => TinfoilCatalogModel[]) {
  const service = fakeService({ getTinfoilChatModels: answer });
  onTestFinished(service.stop);
  // Two pickers mount together, so their refreshes overlap and must share one request.
  const { result } = renderHook(() => [useTinfoilModels(true), useTinfoilModels(true)] as const);
  const asked = () => service.calls.filter(([member]) => member === 'getTinfoilChatModels').length;
  const shown = () => result.current.map(({ models }) => models.map(({ id }) => id).join());
  return { result, asked, shown };
}

beforeEach(() => localStorage.clear());

// The limit is 3,600,000 ms: 59 minutes is 3,540,000 and still fresh, 61 is 3,660,000 and not. An
// empty list is never fresh, whatever its time, and `models` that is no array reads as no list at
// all.
test.each([
  ['a list of 59 minutes ago', () => cacheList(['kept'], Date.now() - 59 * MINUTE), 'kept', 0],
  ['an older list', () => cacheList(['kept'], Date.now() - 61 * MINUTE), 'new', 1],
  ['an empty list', () => cacheList([], Date.now()), 'new', 1],
  ['an unreadable list', () => localStorage.setItem('tinfoilModels', '{"models":{}}'), 'new', 1],
])('with %s in the storage, all pickers show it or one fetch', async (_case, store, ids, requests) => {
  store();
  const { asked, shown } = openPicker(() => catalogue('new'));
  await waitFor(() => expect(shown()).toEqual([ids, ids]));
  expect(asked()).toBe(requests);
});

test('choices of a withdrawn model move to the default one, and each model is told of once', async () => {
  for (const scope of ['cleanup', 'translation', 'noteFormatting'] as const) {
    // Only scopes set to Tinfoil may be moved; note formatting names the same model at another
    // provider and must keep it.
    setStringSetting(`${scope}Provider`, scope === 'noteFormatting' ? 'openai' : 'tinfoil');
    setStringSetting(`${scope}Model`, 'gone');
  }
  const { shown } = openPicker(() => catalogue('first', 'glm-5-3'));
  await waitFor(() => expect(shown()[0]).toBe('first,glm-5-3'));
  expect(getSettings()).toMatchObject({
    cleanupModel: 'glm-5-3',
    translationModel: 'glm-5-3',
    noteFormattingModel: 'gone',
  });
  // Two scopes lost the same model, yet one notice is recorded. `gone` was not in the previous
  // list either, so its id stands in for a name.
  expect(takeWithdrawals()).toEqual([{ provider: 'Tinfoil', from: 'gone', to: 'GLM-5-3' }]);
});

test.each([
  ['Tinfoil returned no chat models', () => []],
  [
    'No network',
    () => {
      throw new Error('No network');
    },
  ],
])('after "%s" the known list stays', async (message, answer) => {
  // Read before the picker opens, since earlier tests may have replaced the registry's list.
  const known = getTinfoilModels().map(({ id }) => id);
  setStringSetting('cleanupModel', 'unlisted');
  const { result, shown } = openPicker(answer);
  await waitFor(() => expect(result.current[0]).toMatchObject({ loading: false, error: message }));
  expect(shown()[0]).toBe(known.join());
  expect(getSettings().cleanupModel).toBe('unlisted');
  // Nothing is written after a failure, so the next refresh asks again instead of taking an empty
  // list for a fresh one.
  expect(localStorage.getItem('tinfoilModels')).toBeNull();
});
