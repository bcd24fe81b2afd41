import type { KeyboardEvent as ReactKeyboardEvent } from 'react';
import { useCallback, useEffect, useId, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { clamp } from '../../../../shared/clamp.ts';
import { useAccountState } from '../../../account/accountStore.ts';
import { useTelemetryState } from '../../../telemetry/index.ts';
import { useUpdateState } from '../../../updates/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { CloseIcon, FindIcon } from '../../kit/icons/index.ts';
import type { SettingsTarget } from '../settingsNavigation.ts';
import { forMachine, SettingsButton, SettingsInput } from '../shared/index.ts';
import { SETTINGS_SEARCH_INDEX, type SettingsSearchEntry } from './searchIndex.ts';
import { hitKey, type SettingsSearchHit, searchSettings } from './searchSettings.ts';

export type SettingsSearch = ReturnType<typeof useSettingsSearch>;

/** The settings that this build and this account have. */
function useOfferedSettings(): readonly SettingsSearchEntry[] {
  const { available: cloud, signedIn: account } = useAccountState();
  const telemetry = useTelemetryState();
  const { supported: updates } = useUpdateState();
  const { crashReportsAvailable: crashReports, usageStatisticsAvailable: usageStatistics } = telemetry;
  return useMemo(() => {
    const has = { cloud, account, crashReports, usageStatistics, updates };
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
  const listId = useId();
  const box = useRef<HTMLInputElement>(null);
  const [highlight, setHighlight] = useState(0);
  const offered = useOfferedSettings();
  const hits = useMemo(() => searchSettings(query, offered, t), [query, offered, t]);
  const isActive = query.trim() !== '';

  const focus = useCallback(() => {
    box.current?.focus();
    box.current?.select();
  }, []);

  useEffect(() => {
    const find = (event: KeyboardEvent) => {
      if (!(event.metaKey || event.ctrlKey) || event.key.toLowerCase() !== 'f') return;
      if (document.querySelector('[data-capturing]')) return;
      // The view under the dialog has a search of its own on this key.
      event.preventDefault();
      event.stopPropagation();
      focus();
    };
    window.addEventListener('keydown', find, true);
    return () => window.removeEventListener('keydown', find, true);
  }, [focus]);

  function change(text: string): void {
    onQueryChange(text);
    setHighlight(0);
  }

  const pick = ({ entry: { page, anchor } }: SettingsSearchHit) => onPick({ page, anchor });

  function moveTo(index: number): void {
    const next = clamp(index, 0, Math.max(hits.length - 1, 0));
    setHighlight(next);
    document.getElementById(`${listId}-${next}`)?.scrollIntoView({ block: 'nearest' });
  }

  function steer(event: ReactKeyboardEvent): void {
    const highlighted = hits[highlight];
    const actions: Record<string, () => void> = {
      ArrowDown: () => moveTo(highlight + 1),
      ArrowUp: () => moveTo(highlight - 1),
      Enter: () => highlighted && pick(highlighted),
      Escape: () => change(''),
    };
    const action = actions[event.key];
    if (!action || !isActive || event.nativeEvent.isComposing) return;
    event.preventDefault();
    action();
  }

  return { query, isActive, hits, highlight, listId, box, focus, change, pick, steer };
}

export function SettingsSearchBox({ search }: { search: SettingsSearch }) {
  const { t } = useTranslation();
  const hasHits = search.hits.length > 0;
  return (
    <div className="relative flex items-center text-muted-foreground">
      <FindIcon size={14} className="pointer-events-none absolute start-2.5" />
      <SettingsInput
        ref={search.box}
        dir={search.query ? 'auto' : undefined}
        role="combobox"
        aria-expanded={hasHits}
        aria-controls={hasHits ? search.listId : undefined}
        aria-activedescendant={hasHits ? `${search.listId}-${search.highlight}` : undefined}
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

export function SettingsSearchResults({
  search: { hits, highlight, listId, pick },
}: {
  search: SettingsSearch;
}) {
  const { t } = useTranslation();
  if (hits.length === 0) {
    return (
      <p role="status" className="settings-note px-2.5 py-2">
        {t('settingsView.search.empty')}
      </p>
    );
  }
  return (
    <div
      id={listId}
      role="listbox"
      aria-label={t('settingsView.search.results')}
      className="flex flex-col gap-px"
    >
      {hits.map((hit, index) => (
        <button
          key={hitKey(hit)}
          id={`${listId}-${index}`}
          type="button"
          role="option"
          aria-selected={index === highlight}
          className="settings-choice settings-focus-inside rounded-lg px-2.5 py-1.5 text-start hover:not-aria-selected:bg-foreground/5"
          onClick={() => pick(hit)}
        >
          <span className="block font-medium text-foreground leading-[18px]">{hit.title}</span>
          <span className="settings-note block text-[11px]">{t(`settingsView.pages.${hit.entry.page}`)}</span>
        </button>
      ))}
    </div>
  );
}
