import { setImmediate as nextTurn } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import type { ActionItem } from '../../../shared/bridge/noteRecords.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { registerActionChannels } from './actionChannels.ts';

const bed = storageTestBed();
let fake: ReturnType<typeof fakeHub>;
beforeEach(() => {
  fake = fakeHub();
  registerActionChannels(fake.hub, bed.database.actions);
});

const create = (...values: unknown[]) =>
  (fake.call('createAction', ...values) as { action: ActionItem }).action;
async function news(): Promise<unknown[][]> {
  await nextTurn();
  return fake.pushed.splice(0);
}

test('a new action stands last, and every window hears of it and of its changes after the answer', async () => {
  const builtin = fake.call('getActions') as ActionItem[];
  const action = create(' Summary ', undefined, ' Sum it up ', '');
  expect(action).toMatchObject({
    name: 'Summary',
    description: '',
    prompt: 'Sum it up',
    icon: 'sparkles',
    is_builtin: 0,
    translation_key: null,
  });
  expect(fake.call('getActions')).toEqual([...builtin, action]);
  const answer = fake.call('updateAction', action.id, { name: ' As typed ', sort_order: -1, is_builtin: 1 });
  const changed = { ...action, name: ' As typed ', sort_order: -1, updated_at: expect.any(String) };
  expect(answer).toEqual({ success: true, action: changed });
  expect(fake.call('getActions')).toEqual([changed, ...builtin]);
  expect(fake.pushed).toEqual([]);
  expect(fake.call('deleteAction', action.id)).toEqual({ success: true, id: action.id });
  expect(fake.call('getAction', action.id)).toBeNull();
  expect(await news()).toEqual([
    ['onActionCreated', action],
    ['onActionUpdated', changed],
    ['onActionDeleted', { id: action.id }],
  ]);
});

test('what is refused says why and tells nobody', async () => {
  const [builtin] = fake.call('getActions') as ActionItem[];
  expect([
    fake.call('createAction', '  ', '', ''),
    fake.call('createAction', 'a', '', ' '),
    fake.call('updateAction', builtin?.id, { unknown: 1, name: undefined }),
    fake.call('updateAction', 99, { name: 'a' }),
    fake.call('deleteAction', 99),
    fake.call('deleteAction', builtin?.id),
  ]).toEqual([
    { success: false, error: 'Action name is required' },
    { success: false, error: 'Action prompt is required' },
    { success: false },
    { success: true },
    { success: false, error: 'Action not found' },
    { success: false, error: 'Cannot delete built-in actions' },
  ]);
  expect(() => fake.call('updateAction', builtin?.id, { name: null })).toThrow('NOT NULL');
  expect(await news()).toEqual([]);
  expect(fake.call('updateAction', builtin?.id, { icon: 'star' })).toMatchObject({ success: true });
});
