/*
 * Searches the settings by text and leads to the one picked. The hook ties it together: the caller
 * owns the query, the hook derives the hits from it and keeps the highlighted position, and the
 * key handlers change both. Entries that this build or account does not have are filtered out
 * before the search. The box and the result list are separate components that must get the same
 * search object, since it carries the ids and the highlight that link the field to its options.
 */
import type { KeyboardEvent as ReactKeyboardEvent } from 'react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAccountState } from '../../../account/accountStore.ts';
import { forMachine } from '../../../machine.ts';
import { useTelemetryState } from '../../../telemetry/index.ts';
import { useUpdateState } from '../../../updates/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { CloseIcon, FindIcon } from '../../kit/icons/index.ts';
import { isEscape } from '../../kit/keys/composedKeys.ts';
import { stepWithin, useOptionKeys } from '../../kit/keys/useOptionKeys.ts';
import type { SettingsTarget } from '../settingsNavigation.ts';
import { SettingsButton, SettingsInput } from '../shared/index.ts';
import { SETTINGS_SEARCH_INDEX, type SettingsSearchEntry } from './searchIndex.ts';
import { hitKey, type SettingsSearchHit, searchSettings } from './searchSettings.ts';

type SettingsSearch = ReturnType<typeof useSettingsSearch>;

/** The settings that this build and this account have. */
function useOfferedSettings(): readonly SettingsSearchEntry[] {
  const { available: cloud, signedIn: account } = useAccountState();
  const telemetry = useTelemetryState();
  const { supported: updates } = useUpdateState();
  const { crashReportsAvailable: crashReports, usageStatisticsAvailable: usageStatistics } = telemetry;
  // Depends on the five flags and not on the store objects, so the list keeps its identity until a
  // flag changes. The memo of the hits relies on that.
  return useMemo(() => {
    const has = { cloud, account, crashReports, usageStatistics, updates };
    // An entry without needs is offered to everyone; one with needs: 'updates' only where updates
    // are supported.
    return SETTINGS_SEARCH_INDEX.filter(({ needs }) => !needs || has[needs]);
  }, [cloud, account, crashReports, usageStatistics, updates]);
}

/** The hits of a query, the one that Enter would pick, and the keys that steer both. */
export function useSettingsSearch(
  query: string,
  onQueryChange: (query: string) => void,
  onPick: (target: SettingsTarget) => void,
) {
  const { t } = useTranslation();
  const box = useRef<HTMLInputElement>(null);
  const [highlight, setHighlight] = useState(0);
  const offered = useOfferedSettings();
  const hits = useMemo(() => searchSettings(query, offered, t), [query, offered, t]);
  // A query of spaces alone counts as no search.
  const isActive = query.trim() !== '';

  // Selects what is there as well, so that typing replaces an old query.
  const focus = useCallback(() => {
    box.current?.focus();
    box.current?.select();
  }, []);

  // Listens on window in the capture phase, which comes before handlers further down the page, so
  // stopPropagation can keep the key from them. The cleanup has to pass true again, or the
  // listener would stay registered.
  useEffect(() => {
    const find = (event: KeyboardEvent) => {
      if (!(event.metaKey || event.ctrlKey) || event.key.toLowerCase() !== 'f') return;
      // While an element with this attribute is in the document, the key combination is left to
      // it.
      if (document.querySelector('[data-capturing]')) return;
      // The view under the dialog has a search of its own on this key.
      event.preventDefault();
      event.stopPropagation();
      focus();
    };
    window.addEventListener('keydown', find, true);
    return () => window.removeEventListener('keydown', find, true);
  }, [focus]);

  // New text means new hits, so the highlight goes back to the top. Left at position 4 with only
  // two hits, it would mark nothing and Enter would pick nothing.
  function change(text: string): void {
    onQueryChange(text);
    setHighlight(0);
  }

  // Only page and anchor are handed on. Two hits that share both, such as the two entries at
  // 'tidy-up', lead to the same spot.
  const pick = ({ entry: { page, anchor } }: SettingsSearchHit) => onPick({ page, anchor });

  const keys = useOptionKeys({
    count: hits.length,
    active: highlight,
    next: (key) => stepWithin(key, highlight, hits.length),
    onMove: setHighlight,
    onChoose(index) {
      const hit = hits[index];
      // The index may lie outside the hits, for instance when Enter is pressed on an empty list.
      if (hit) pick(hit);
    },
  });

  // Without a query the keys are left alone, so Escape keeps its usual effect. With one, Escape
  // clears the query and is marked as handled; the other keys go on to the option keys.
  function steer(event: ReactKeyboardEvent): void {
    if (!isActive) return;
    if (isEscape(event)) {
      event.preventDefault();
      change('');
    } else keys.field.onKeyDown(event);
  }

  return { query, isActive, hits, highlight, keys, box, focus, change, pick, steer };
}

/**
 * The order of the props counts: keys.field brings its own onKeyDown, and the later onKeyDown
 * replaces it, so that steer sees each key first and passes on what it does not use. The
 * data-keeps-escape mark is set under the same condition under which steer consumes Escape.
 */
export function SettingsSearchBox({ search }: { search: SettingsSearch }) {
  const { t } = useTranslation();
  return (
    <div className="relative flex items-center text-muted-foreground">
      <FindIcon size={14} className="pointer-events-none absolute start-2.5" />
      <SettingsInput
        ref={search.box}
        dir={search.query ? 'auto' : undefined}
        {...search.keys.field}
        aria-label={t('settingsView.search.placeholder')}
        placeholder={t('settingsView.search.placeholder')}
        data-keeps-escape={search.isActive || undefined}
        spellCheck={false}
        className={classNames('h-8', search.query ? 'px-8' : 'ps-8 pe-11')}
        value={search.query}
        onChange={(event) => search.change(event.target.value)}
        onKeyDown={search.steer}
      />
      {search.isActive ? (
        <SettingsButton
          variant="ghost"
          className="absolute end-1 size-6 px-0"
          aria-label={t('settingsView.search.clear')}
          onClick={() => {
            search.change('');
            // The clear button disappears together with the query, so focus has to move to the
            // field or it would be lost.
            search.focus();
          }}
        >
          <CloseIcon size={13} />
        </SettingsButton>
      ) : (
        <kbd className="pointer-events-none absolute end-2.5 font-sans text-[11px]">
          <bdi>{forMachine('⌘F', t('settingsView.search.shortcut'))}</bdi>
        </kbd>
      )}
    </div>
  );
}

/**
 * Does not look at isActive, so the caller decides when the results are shown. No hits gives a
 * status line in place of an empty list box.
 */
export function SettingsSearchResults({
  search: { hits, highlight, keys, pick },
}: {
  search: SettingsSearch;
}) {
  const { t } = useTranslation();
  if (hits.length === 0) {
    return (
      <p role="status" className="kit-note px-2.5 py-2">
        {t('settingsView.search.empty')}
      </p>
    );
  }
  return (
    <div
      id={keys.listId}
      role="listbox"
      aria-label={t('settingsView.search.results')}
      className="flex flex-col gap-px"
    >
      {hits.map((hit, index) => (
        <button
          key={hitKey(hit)}
          id={keys.optionId(index)}
          type="button"
          role="option"
          aria-selected={index === highlight}
          className="settings-choice kit-focusable rounded-lg px-2.5 py-1.5 text-start hover:not-aria-selected:bg-foreground/5"
          onClick={() => pick(hit)}
        >
          <span className="block font-medium text-foreground leading-[18px]">{hit.title}</span>
          <span className="kit-note block text-[11px]">{t(`settingsView.pages.${hit.entry.page}`)}</span>
        </button>
      ))}
    </div>
  );
}
