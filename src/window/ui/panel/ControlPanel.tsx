/*
 * Lays out the main window: sidebar, header, active page, settings dialog and companions. The
 * panel store decides which page and dialog are shown, while the sidebar and side panel hooks are
 * called once here and shared with the header. On mount, effects run the start-up work and attach
 * the listeners, in the order they are written.
 */
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { followCalendarConnections } from '../../calendar/followCalendarConnections.ts';
import { followNavigationRequests } from '../../panel/navigationRequests.ts';
import { closeSettings, reviewLabels, showView, usePanelStore } from '../../panel/panelNavigation.ts';
import { returnToPlace } from '../../panel/returnToPlace.ts';
import { runStartUpTasks } from '../../panel/startUpTasks.ts';
import { useSidebarCollapse } from '../../panel/useSidebarCollapse.ts';
import { useSidePanelLayout } from '../../panel/useSidePanelLayout.ts';
import { ErrorBoundary } from '../ErrorBoundary.tsx';
import { OPEN_LABEL_REVIEW, OPEN_VOICES_EVENT } from '../settings/settingsNavigation.ts';
import { ControlPanelHeader } from './ControlPanelHeader.tsx';
import { GpuBanner } from './GpuBanner.tsx';
import { Sidebar } from './Sidebar.tsx';
import { PANEL_COMPANIONS, PANEL_VIEWS, SettingsDialog } from './views.ts';
import './panel.css';

/** Pages of the settings lead out of their dialog with these events. */
function followWindowEvents(): () => void {
  // One signal ties both listeners together, so a single abort on unmount removes them.
  const listening = new AbortController();
  const { signal } = listening;
  addEventListener(OPEN_VOICES_EVENT, () => showView('voices'), { signal });
  addEventListener(OPEN_LABEL_REVIEW, ({ detail }) => reviewLabels(detail?.labelId), { signal });
  return () => listening.abort();
}

/**
 * The `key` on `main` remounts everything when the view changes, so a new page starts with a fresh
 * error boundary and its own scroll position.
 */
function ActiveView() {
  const { t } = useTranslation();
  const view = usePanelStore(({ activeView }) => activeView);
  const { page: Page, label } = PANEL_VIEWS[view];
  return (
    <main key={view} className="panel-content kit-scroll" aria-label={t(label)}>
      <ErrorBoundary>
        {view === 'home' && <GpuBanner />}
        <Page />
      </ErrorBoundary>
    </main>
  );
}

function Settings() {
  const isOpen = usePanelStore(({ settingsOpen }) => settingsOpen);
  const section = usePanelStore(({ settingsSection }) => settingsSection);
  if (!isOpen) return null;
  // The dialog is controlled by the store: a change to closed calls `closeSettings`, and a change
  // to open does nothing here.
  return <SettingsDialog open onOpenChange={(open) => open || closeSettings()} initialSection={section} />;
}

/** Their fifty files would hold up home's first picture. */
function Companions() {
  const isHomeDone = usePanelStore((panel) => panel.isHomeDone);
  return isHomeDone && Object.entries(PANEL_COMPANIONS).map(([name, Companion]) => <Companion key={name} />);
}

export function ControlPanel() {
  const sidebar = useSidebarCollapse();
  const sidePanel = useSidePanelLayout();
  useEffect(runStartUpTasks, []);
  useEffect(returnToPlace, []);
  useEffect(followNavigationRequests, []);
  useEffect(followWindowEvents, []);
  useEffect(followCalendarConnections, []);

  const collapsedPlace = sidebar.peek ? 'peeking' : 'away';
  // An open side panel wins over the rest: even a peeking sidebar counts as 'away' and becomes
  // inert. Otherwise collapsed with `peek` gives 'peeking', and not collapsed gives 'docked'.
  const place = sidePanel.isOn ? 'away' : sidebar.collapsed ? collapsedPlace : 'docked';
  return (
    <div className="panel" data-sidebar={place}>
      <Sidebar
        ref={sidebar.element}
        inert={place === 'away'}
        onPointerEnter={sidebar.showPeek}
        onPointerLeave={sidebar.hidePeek}
        // It would cover what the keys reach next
        onBlur={({ relatedTarget }) => relatedTarget?.closest('.panel-card') && sidebar.hidePeek()}
        onKeyDown={({ key, defaultPrevented }) => {
          // Moving the focus is enough to close the peek, because the toggle sits inside
          // `.panel-card` and the blur handler above then hides the sidebar. An Escape already
          // handled inside is left alone.
          if (key === 'Escape' && !defaultPrevented && sidebar.peek) sidebar.toggleButton.current?.focus();
        }}
      />
      <div className="panel-card">
        <ControlPanelHeader sidebar={sidebar} sidePanel={sidePanel} />
        <ActiveView />
      </div>
      <Settings />
      <Companions />
    </div>
  );
}
