import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useStoodInModels } from '../../settings/models/smallRecogniser.ts';
import { ErrorBoundary } from '../ErrorBoundary.tsx';
import { AlertDialog, ConfirmDialog, useDialogs } from '../kit/dialogs/index.ts';
import { ModelPickerDialog, type SettingsPickerRequest } from './pickers/ModelPickerDialog.tsx';
import {
  type SettingsAlertRequest,
  type SettingsNavigation,
  SettingsNavigationContext,
  type SettingsPageId,
  type SettingsTarget,
} from './settingsNavigation.ts';
import { SETTINGS_PAGES } from './settingsPages.ts';
import { SETTINGS_PAGE_IDS } from './settingsTargets.ts';
import { useSettingsShellEffects } from './useSettingsShellEffects.ts';

const USER_TAKES_OVER = ['wheel', 'pointerdown', 'focusin'];

function flash(place: Element): void {
  place.classList.remove('settings-search-hit');
  // Without a layout in between, the flash would not play a second time.
  place.getBoundingClientRect();
  place.classList.add('settings-search-hit');
  place.addEventListener('animationend', () => place.classList.remove('settings-search-hit'), { once: true });
}

/** Scrolls to the target's place and makes it flash, at every new target. Answers the ref of the box that scrolls. */
function useScrollToTarget(target: SettingsTarget) {
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const scroller = box.current;
    if (!scroller) return;
    scroller.scrollTop = 0;
    if (!target.anchor) return;
    let shown: Element | null = null;
    const look = () => {
      const place = scroller.querySelector(
        `[data-settings-page="${target.page}"] [data-settings-anchor="${target.anchor}"]`,
      );
      place?.scrollIntoView({ block: 'start' });
      if (place && place !== shown) flash(place);
      shown = place;
    };
    // Rows that wait for an answer of the service come after their page: the place itself, or rows that push it down.
    const arrivals = new MutationObserver(look);
    const watching = new AbortController();
    const stop = () => {
      arrivals.disconnect();
      watching.abort();
    };
    arrivals.observe(scroller, { childList: true, subtree: true });
    for (const event of USER_TAKES_OVER) scroller.addEventListener(event, stop, { signal: watching.signal });
    look();
    return stop;
  }, [target]);
  return box;
}

interface SettingsPageHostProps {
  target: SettingsTarget;
  onNavigate(target: SettingsTarget): void;
  compact: boolean;
}

/** The page area, and the picker, the question and the message that its pages can ask for. */
export function SettingsPageHost({ target, onNavigate, compact }: SettingsPageHostProps) {
  const box = useScrollToTarget(target);
  const [visited, setVisited] = useState<readonly SettingsPageId[]>([target.page]);
  const [picker, setPicker] = useState<SettingsPickerRequest | null>(null);
  const { confirmDialog, showConfirmDialog, hideConfirmDialog } = useDialogs();
  const [message, alert] = useState<SettingsAlertRequest | null>(null);
  useSettingsShellEffects();
  // Known before the first page names a model.
  useStoodInModels();
  if (!visited.includes(target.page)) setVisited([...visited, target.page]);

  const navigation = useMemo<SettingsNavigation>(
    () => ({
      navigate: onNavigate,
      openPicker: (job, eyebrow, tag) => setPicker({ job, eyebrow, tag }),
      confirm: showConfirmDialog,
      alert,
    }),
    [onNavigate, showConfirmDialog],
  );

  return (
    <SettingsNavigationContext value={navigation}>
      <div ref={box} className="relative min-w-0 overflow-y-auto [scrollbar-gutter:stable]">
        {SETTINGS_PAGE_IDS.map((id) => {
          const { Page, isKept } = SETTINGS_PAGES[id];
          const active = id === target.page;
          if (!active && !(isKept && visited.includes(id))) return null;
          return (
            <div
              key={id}
              data-settings-page={id}
              hidden={!active}
              className={compact ? 'px-5 pt-9 pb-8' : 'ps-10 pe-8 pt-9 pb-12'}
            >
              <ErrorBoundary>
                <Page active={active} />
              </ErrorBoundary>
            </div>
          );
        })}
      </div>
      <ModelPickerDialog
        request={picker}
        onClose={() => setPicker(null)}
        onOpenLibrary={() => {
          setPicker(null);
          onNavigate({ page: 'models' });
        }}
      />
      <ConfirmDialog {...confirmDialog} onOpenChange={hideConfirmDialog} />
      <AlertDialog
        title=""
        {...message}
        open={message !== null}
        onOpenChange={() => {
          message?.onClose?.();
          alert(null);
        }}
        onOk={() => undefined}
      />
    </SettingsNavigationContext>
  );
}
