import { useCallback, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { classNames } from '../kit/classNames.ts';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../kit/dialogs/index.ts';
import { SettingsPageHost } from './SettingsPageHost.tsx';
import { SettingsSidebar } from './SettingsSidebar.tsx';
import type { SettingsTarget } from './settingsNavigation.ts';
import { resolveSettingsTarget } from './settingsTargets.ts';
import { focusTitle, isEscapeTaken } from './shared/index.ts';

const COMPACT_BELOW_PX = 760;

function SettingsWindow({ initialSection }: { initialSection?: string | null }) {
  const [target, setTarget] = useState(() => resolveSettingsTarget(initialSection));
  const [query, setQuery] = useState('');
  const [compact, setCompact] = useState(false);

  // A fresh copy, so that going to the place already shown makes it flash again.
  const navigate = useCallback((to: SettingsTarget) => {
    setTarget({ ...to });
    setQuery('');
  }, []);

  const watchWidth = useCallback((grid: HTMLDivElement) => {
    let width = 0;
    const observer = new ResizeObserver(() => {
      // A window made higher must not take back the sidebar that the user has unfolded.
      if (grid.offsetWidth === width) return;
      width = grid.offsetWidth;
      setCompact(width > 0 && width < COMPACT_BELOW_PX);
    });
    observer.observe(grid);
    return () => observer.disconnect();
  }, []);

  return (
    <div
      ref={watchWidth}
      className={classNames(
        'grid h-full grid-rows-1',
        compact ? 'grid-cols-[52px_1fr]' : 'grid-cols-[220px_1fr]',
      )}
    >
      <SettingsSidebar
        current={target.page}
        compact={compact}
        query={query}
        onQueryChange={setQuery}
        onNavigate={navigate}
        onExpand={() => setCompact(false)}
      />
      <SettingsPageHost target={target} compact={compact} onNavigate={navigate} />
    </div>
  );
}

interface SettingsModalProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  /** The id of a page, or of a section that `resolveSettingsTarget` knows. */
  initialSection?: string | null;
}

/** Everything that the user can set, over whatever the control panel shows. */
export function SettingsModal({ open, onOpenChange, initialSection }: SettingsModalProps) {
  const { t } = useTranslation();
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        data-settings-window
        isLong
        className="settings-surface block h-[85vh] max-w-[940px] overflow-clip p-0 [&>.kit-dialog-close]:end-3.5 [&>.kit-dialog-close]:top-2"
        onOpenAutoFocus={focusTitle}
        onEscapeKeyDown={(event) => isEscapeTaken(event) && event.preventDefault()}
      >
        <DialogTitle className="sr-only">{t('settingsModal.title')}</DialogTitle>
        <DialogDescription className="sr-only">{t('settingsView.description')}</DialogDescription>
        <SettingsWindow initialSection={initialSection} />
      </DialogContent>
    </Dialog>
  );
}
