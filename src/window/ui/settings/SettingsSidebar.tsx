/*
 * Draws the side column of the settings view: a search entry, the grouped list of pages and, at
 * the bottom, the version with the state of an update. The query belongs to the parent and goes
 * through useSettingsSearch, whose one result object serves the search box, the result list and
 * the focus call. While a search is active in the full sidebar, its results take the place of the
 * page list inside the same nav element. In compact form a button stands in for the box, page
 * names stay only for screen readers, and the footer is left out.
 */
import { useTranslation } from 'react-i18next';
import type { UpdateStatus } from '../../../shared/bridge/applicationRecords.ts';
import { useUpdateState } from '../../updates/index.ts';
import { classNames } from '../kit/classNames.ts';
import { FindIcon } from '../kit/icons/index.ts';
import { SettingsSearchBox, SettingsSearchResults, useSettingsSearch } from './search/SettingsSearch.tsx';
import type { SettingsPageId, SettingsTarget } from './settingsNavigation.ts';
import { SETTINGS_PAGES } from './settingsPages.ts';
import { SETTINGS_GROUPS } from './settingsTargets.ts';
import { SettingsButton, SettingsEyebrow } from './shared/index.ts';

/**
 * Partial on purpose: a status without an entry here gives undefined, and the footer then shows
 * the version alone.
 */
const UPDATE_LINES: Partial<Record<UpdateStatus, string>> = {
  checking: 'settingsView.sidebar.checking',
  available: 'settingsView.sidebar.available',
  downloading: 'settingsView.sidebar.downloading',
  ready: 'settingsView.sidebar.ready',
  error: 'settingsView.sidebar.error',
  'up-to-date': 'settingsView.sidebar.upToDate',
};

function VersionFooter() {
  const { t } = useTranslation();
  const { currentVersion, supported, status, version, percent } = useUpdateState();
  // Ends up false or undefined when updates are unsupported or the status has no text, and React
  // renders nothing for either.
  const line = supported && UPDATE_LINES[status];
  // Must stay below the hooks, since React needs the same hooks to run on every render.
  if (!currentVersion) return null;
  return (
    <p className="kit-note px-2.5 text-[11px]">
      <bdi dir="ltr">{t('settingsView.sidebar.version', { version: currentVersion })}</bdi>
      {line && <span className="block">{t(line, { version, percent: percent ?? 0 })}</span>}
    </p>
  );
}

interface PageListProps {
  current: SettingsPageId;
  compact: boolean;
  onNavigate(target: SettingsTarget): void;
}

function PageList({ current, compact, onNavigate }: PageListProps) {
  const { t } = useTranslation();
  // Groups appear in the order in which SETTINGS_GROUPS declares them. The group 'app' gets no
  // separator at all; the others get a rule when compact and a heading when there is room for
  // text.
  return Object.entries(SETTINGS_GROUPS).map(([group, pages]) => (
    <div key={group} className="flex flex-col gap-px">
      {group !== 'app' && compact && <hr className="mx-2 my-2 border-border-hover/60" />}
      {group !== 'app' && !compact && (
        <SettingsEyebrow className="px-2.5 pt-4 pb-1">{t(`settingsView.groups.${group}`)}</SettingsEyebrow>
      )}
      {pages.map((page) => {
        // Renamed with a capital because JSX takes a lowercase tag for an HTML element instead of
        // a component.
        const { icon: PageIcon } = SETTINGS_PAGES[page];
        const name = t(`settingsView.pages.${page}`);
        return (
          <button
            key={page}
            type="button"
            data-section-id={page}
            aria-current={page === current ? 'page' : undefined}
            title={compact ? name : undefined}
            className="settings-choice kit-focusable flex h-8 items-center gap-2.5 rounded-lg px-2.5 text-start font-medium"
            onClick={() => onNavigate({ page })}
          >
            <PageIcon size={16} strokeWidth={1.8} className="flex-none" />
            <span className={compact ? 'sr-only' : 'truncate'}>{name}</span>
          </button>
        );
      })}
    </div>
  ));
}

interface SettingsSidebarProps extends PageListProps {
  query: string;
  onQueryChange(query: string): void;
  /** Brings back the full sidebar, which has the search box. */
  onExpand(): void;
}

export function SettingsSidebar({ query, onQueryChange, onExpand, ...pages }: SettingsSidebarProps) {
  const { t } = useTranslation();
  // The rest object still holds all that PageList needs, so it is spread there whole; these two
  // are also needed here.
  const { compact, onNavigate } = pages;
  const search = useSettingsSearch(query, onQueryChange, onNavigate);
  return (
    <div
      className={classNames(
        'flex min-h-0 flex-col gap-3 border-border-subtle border-e bg-(--settings-side) py-3.5',
        compact ? 'px-2' : 'px-3',
      )}
    >
      {compact ? (
        <SettingsButton
          variant="ghost"
          className="px-0"
          aria-label={t('settingsView.search.placeholder')}
          onClick={() => {
            // The search box is not mounted while the sidebar is compact. Expanding comes first,
            // and the focus waits for the next frame so that React has had a chance to put the box
            // in place.
            onExpand();
            requestAnimationFrame(search.focus);
          }}
        >
          <FindIcon size={16} />
        </SettingsButton>
      ) : (
        <SettingsSearchBox search={search} />
      )}
      <nav
        aria-label={t('settingsModal.title')}
        className={classNames(
          '-mx-1 min-h-0 flex-1 overflow-y-auto overflow-x-clip px-1 py-px',
          // Beside a scroll bar the symbols would be cut off
          compact && '[scrollbar-width:none]',
        )}
      >
        {search.isActive && !compact ? <SettingsSearchResults search={search} /> : <PageList {...pages} />}
      </nav>
      {!compact && <VersionFooter />}
    </div>
  );
}
