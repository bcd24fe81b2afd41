/*
 * Shows the bar above the active page, which also serves as the window's drag zone. It has two
 * forms: normally the sidebar toggle, search and the create menu, and with the side panel on just
 * a button that leads back to the notes. The state comes from the parent's hooks, so the toggle
 * here and the sidebar there act on the same object.
 */
import { useTranslation } from 'react-i18next';
import { bridge } from '../../bridge/index.ts';
import { commandKeyCap } from '../../hotkeys/keyNames.ts';
import { setCommandSearchOpen } from '../../panel/panelNavigation.ts';
import type { useSidebarCollapse } from '../../panel/useSidebarCollapse.ts';
import type { useSidePanelLayout } from '../../panel/useSidePanelLayout.ts';
import { Button, IconButton } from '../kit/controls/index.ts';
import { ArrowLeftIcon, FindIcon, SidebarIcon } from '../kit/icons/index.ts';
import { KbdChip } from '../kit/page/index.ts';
import { CreateMenu } from './CreateMenu.tsx';
import { WindowControls } from './WindowControls.tsx';

interface ControlPanelHeaderProps {
  /**
   * Carries the ref of the toggle button too. The parent focuses that button on Escape, so the ref
   * must stay attached to it.
   */
  sidebar: ReturnType<typeof useSidebarCollapse>;
  sidePanel: ReturnType<typeof useSidePanelLayout>;
}

export function ControlPanelHeader({ sidebar, sidePanel }: ControlPanelHeaderProps) {
  const { t } = useTranslation();
  // Chooses the shortcut shown in the search button, '⌘K' on a Mac and the command key's name with
  // K elsewhere, and whether the app draws its own window controls, which it does not on a Mac.
  const platform = bridge.getPlatform();
  // The right-hand group is pinned to the third column, so it keeps its place when one button
  // replaces the two on the left.
  return (
    <header className="panel-header" data-platform={platform} data-window-drag-zone>
      {sidePanel.isOn ? (
        <Button variant="outline" size="sm" className="justify-self-start" onClick={sidePanel.exit}>
          <ArrowLeftIcon size={14} className="rtl:rotate-180" />
          {t('controlPanel.backToNotes')}
        </Button>
      ) : (
        <>
          <IconButton
            ref={sidebar.toggleButton}
            label={sidebar.collapsed ? t('sidebar.expand') : t('sidebar.collapse')}
            // Above the sidebar that peeks out, which would otherwise cover the way to bring it back
            className="relative z-40 [anchor-name:--panel-sidebar-toggle]"
            onClick={sidebar.toggle}
            onPointerEnter={sidebar.showPeek}
            onPointerLeave={sidebar.leaveToggle}
          >
            <SidebarIcon size={17} className="rtl:-scale-x-100" />
          </IconButton>
          <Button
            variant="outline"
            className="h-8.5 justify-start [anchor-name:--panel-search] overflow-hidden ps-3 pe-1.5 font-normal text-muted-foreground shadow-none"
            onClick={() => setCommandSearchOpen(true)}
          >
            <FindIcon size={15} className="flex-none" />
            <span className="flex-1 truncate text-start">{t('commandSearch.placeholder')}</span>
            <span className="flex @max-xl:hidden">
              <KbdChip variant="ghost">{platform === 'darwin' ? '⌘K' : `${commandKeyCap()} K`}</KbdChip>
            </span>
          </Button>
        </>
      )}
      <div className="col-start-3 flex items-center justify-end gap-3">
        {!sidePanel.isOn && <CreateMenu />}
        {platform !== 'darwin' && <WindowControls />}
      </div>
    </header>
  );
}
