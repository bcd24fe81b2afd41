/*
 * Drives the dictionary and the snippets through their channels, as a window would, and checks the
 * answers as well as the rows that are left. Before each test the channels are registered on a new
 * fake hub, whose `call` the tests use. Raw SQL comes in where a channel can't help: to plant rows
 * such as earlier versions left, to set times back, and to read columns that no channel returns.
 * Learned words are added on the dictionary itself, as the channel passes no source.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { registerDictionaryChannels } from './dictionaryChannels.ts';

const bed = storageTestBed();
let call: ReturnType<typeof fakeHub>['call'];

beforeEach(() => {
  const { hub, call: callHub } = fakeHub();
  registerDictionaryChannels(hub, bed.database);
  call = callHub;
});

const exec = (sql: string) => bed.database.db?.exec(sql);
const words = () => call('getDictionary');
/**
 * Takes all columns, so a comparison of two results also covers the ids and `updated_at`.
 */
const table = (name: string) => bed.database.sql(`SELECT * FROM ${name}`).all();
/** Puts the times back, so that a row that was written shows. */
const age = (name: string) => exec(`UPDATE ${name} SET updated_at = '2020-01-01 00:00:00'`);

describe('the dictionary', () => {
  it('knows a word by any spelling, and keeps the latest one', () => {
    const change = (changes: unknown) => call('applyDictionaryChanges', changes);
    // Trimmed and in lower case, the first two are both `ada`, so only two words are counted as
    // added.
    expect(change({ add: [' Ada ', 'ada', 'Émile'] })).toEqual({ success: true, added: 2, removed: 0 });
    // A word in both lists is kept: `ada` is dropped from the removals because `ADA` is wanted.
    // That word has a live row already, so it is respelled and not counted, and `nobody` has no
    // row to remove.
    expect(change({ add: ['ADA'], remove: ['ada', 'nobody'] })).toEqual({
      success: true,
      added: 0,
      removed: 0,
    });
    expect(words()).toEqual(['ADA', 'Émile']);
    // The key is made in JavaScript, where `É` has a lower case too. SQLite's built-in folding
    // covers ASCII only and would miss this match.
    expect(change({ remove: ['éMILE'] })).toEqual({ success: true, added: 0, removed: 1 });
    expect(words()).toEqual(['ADA']);
  });

  it('turns a learned word into one of the user, and never back', () => {
    const { dictionary } = bed.database;
    const sources = () => bed.database.sql('SELECT word, source FROM custom_dictionary').raw().all();
    dictionary.applyDictionaryChanges({ add: ['Ada', 'Bob'] }, 'learned');
    call('applyDictionaryChanges', { add: ['Ada'] });
    // Changes the spelling alone: a learned word takes over the source of the row that it finds,
    // here `manual`.
    dictionary.applyDictionaryChanges({ add: ['ADA'] }, 'learned');
    expect(sources()).toEqual([
      ['ADA', 'manual'],
      ['Bob', 'learned'],
    ]);
  });

  it('is replaced whole, where words that stay keep their place and an unchanged row is not written', () => {
    call('setDictionary', ['one', 'two', 'three']);
    // `CURRENT_TIMESTAMP` counts whole seconds, so without this a row written again within the
    // same second would look untouched.
    age('custom_dictionary');
    const before = table('custom_dictionary');
    // The ids decide the order, not the list: `one` and `three` keep their rows, `two` goes, and
    // `four` gets a new row at the end.
    call('setDictionary', ['four', 'three', 'one']);
    expect(words()).toEqual(['one', 'three', 'four']);
    expect(table('custom_dictionary').slice(0, 2)).toEqual([before[0], before[2]]);
    call('setDictionary', []);
    expect(words()).toEqual([]);
  });

  it('heals doubles and delete marks that earlier versions left', () => {
    exec(`
      INSERT INTO custom_dictionary (word, deleted_at) VALUES ('Foo', NULL), ('foo', NULL), ('Bar', 'then'), ('bar', NULL),
        ('Old', 'then');`);
    // `Foo` is live, so its row is respelled and its double deleted without counting. `old` finds
    // only a marked row, whose return counts as the one addition.
    expect(call('applyDictionaryChanges', { add: ['foo', 'old'] })).toMatchObject({ added: 1 });
    expect(words()).toEqual(['foo', 'bar', 'old']);
    // The live `bar` sorts before the marked `Bar`, so the word counts as present, and both rows
    // go.
    expect(call('applyDictionaryChanges', { remove: ['BAR'] })).toMatchObject({ removed: 1 });
    expect(words()).toEqual(['foo', 'old']);
  });

  it.each([
    ['setDictionary', 'word', 'words must be an array'],
    ['applyDictionaryChanges', { add: 'word' }, 'add must be an array'],
    ['applyDictionaryChanges', { add: ['new'], remove: 'word' }, 'remove must be an array'],
    ['applyDictionaryChanges', { add: Array(5001).fill('new') }, 'Import at most 5000 terms at a time'],
    ['setSnippets', { trigger: 'a', replacement: 'b' }, 'snippets must be an array'],
  ])('%s refuses %j and changes nothing', (member, value, reason) => {
    // Something must be there to lose. In the case with a valid `add` and a wrong `remove`, it
    // also shows that both lists are checked before either is applied.
    call('setDictionary', ['kept']);
    expect(() => call(member, value)).toThrow(reason);
    expect(words()).toEqual(['kept']);
  });
});

describe('the snippets', () => {
  it('are cleaned, and replaced whole', () => {
    // Two of the seven entries survive. The second has the key of the first, the third is one unit
    // too long, and the others lack a usable text or are no object at all.
    call('setSnippets', [
      { trigger: ' my mail ', replacement: ' ada@example.org ' },
      { trigger: 'My Mail', replacement: 'another' },
      { trigger: 'x'.repeat(101), replacement: 'too long' },
      { trigger: 'empty', replacement: ' ' },
      { trigger: 5, replacement: 'no text' },
      null,
      { trigger: 'sig', replacement: 'Ada' },
    ]);
    expect(call('getSnippets')).toEqual([
      { trigger: 'my mail', replacement: 'ada@example.org' },
      { trigger: 'sig', replacement: 'Ada' },
    ]);
    call('setSnippets', [{ trigger: 'SIG', replacement: 'Ada' }]);
    expect(call('getSnippets')).toEqual([{ trigger: 'SIG', replacement: 'Ada' }]);
  });

  it('that did not change are not written', () => {
    const list = [{ trigger: 'sig', replacement: 'Ada' }];
    call('setSnippets', list);
    age('snippets');
    const before = table('snippets');
    call('setSnippets', list);
    expect(table('snippets')).toEqual(before);
  });

  it('come back in place of one with a delete mark, and outlive doubles of an earlier version', () => {
    exec(`
      INSERT INTO snippets (trigger, replacement, deleted_at) VALUES ('sig', 'old', 'then'), ('É', 'a', NULL),
        ('é', 'b', NULL);`);
    // `Sig` takes over the marked row 1. `É` and `é` share a key, so row 2 stays with the new
    // spelling and row 3 is deleted; the ids below prove that nothing was inserted anew.
    call('setSnippets', [
      { trigger: 'Sig', replacement: 'new' },
      { trigger: 'é', replacement: 'c' },
    ]);
    expect(bed.database.sql('SELECT id, trigger, replacement, deleted_at FROM snippets').raw().all()).toEqual(
      [
        [1, 'Sig', 'new', null],
        [2, 'é', 'c', null],
      ],
    );
  });
});
