import { useEffect, useRef, useState } from 'react';
import { readFlag, writePreference } from '../preferences.ts';
import { usePanelStore } from './panelNavigation.ts';
import { useIsNarrowWindow } from './useNarrowWindow.ts';

/** Below this the sidebar would leave the header no room for the window's buttons. */
const CRAMPED_BELOW_PX = 720;
/** The notes have a tree of their own beside the page. */
const CRAMPED_NOTES_BELOW_PX = 1000;
const COLLAPSED = 'sidebarCollapsed';
/** Time enough for the pointer to get from the toggle onto the sidebar. */
const SIDEBAR_PEEK_HIDE_DELAY_MS = 120;

/**
 * A collapsed sidebar peeks out while the pointer is on it or on its toggle, or until the keys have left it. A cramped
 * window has no other kind.
 */
export function useSidebarCollapse() {
  const [isPutAway, setPutAway] = useState(() => readFlag(COLLAPSED));
  const hasTree = usePanelStore((panel) => panel.activeView === 'personal-notes');
  const isCramped = useIsNarrowWindow(hasTree ? CRAMPED_NOTES_BELOW_PX : CRAMPED_BELOW_PX);
  const collapsed = isPutAway || isCramped;
  const [peek, setPeek] = useState(false);
  /** The pointer still rests on the toggle that has just collapsed it. */
  const isPeekSuppressed = useRef(false);
  const element = useRef<HTMLElement>(null);
  const toggleButton = useRef<HTMLButtonElement>(null);
  const hiding = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(hiding.current), []);

  const hidePeek = () => {
    clearTimeout(hiding.current);
    hiding.current = setTimeout(setPeek, SIDEBAR_PEEK_HIDE_DELAY_MS, false);
  };
  return {
    element,
    toggleButton,
    collapsed,
    peek: collapsed && peek,
    hidePeek,
    toggle({ detail: clicks } = { detail: 0 }) {
      clearTimeout(hiding.current);
      // The pointer on the toggle has made it peek already, and a click must not take that back
      if (isCramped) {
        setPeek(!peek || clicks > 0);
        // Whoever opens it by keys goes on in it. While it is away it takes no focus
        if (clicks === 0) requestAnimationFrame(() => element.current?.querySelector('button')?.focus());
        return;
      }
      setPeek(false);
      setPutAway(!collapsed);
      isPeekSuppressed.current = !collapsed;
      writePreference(COLLAPSED, !collapsed);
    },
    showPeek() {
      if (isPeekSuppressed.current) return;
      clearTimeout(hiding.current);
      setPeek(true);
    },
    leaveToggle() {
      isPeekSuppressed.current = false;
      hidePeek();
    },
  };
}
