import { useEffect, useRef, useState } from 'react';
import { readFlag, writePreference } from '../preferences.ts';

const COLLAPSED = 'sidebarCollapsed';
/** Time enough for the pointer to get from the toggle onto the sidebar. */
const SIDEBAR_PEEK_HIDE_DELAY_MS = 120;

/** A collapsed sidebar peeks out while the pointer is on it or on its toggle. */
export function useSidebarCollapse() {
  const [collapsed, setCollapsed] = useState(() => readFlag(COLLAPSED));
  const [peek, setPeek] = useState(false);
  /** The pointer still rests on the toggle that has just collapsed it. */
  const isPeekSuppressed = useRef(false);
  const hiding = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(hiding.current), []);

  const hidePeek = () => {
    clearTimeout(hiding.current);
    hiding.current = setTimeout(setPeek, SIDEBAR_PEEK_HIDE_DELAY_MS, false);
  };
  return {
    collapsed,
    peek: collapsed && peek,
    hidePeek,
    toggle() {
      clearTimeout(hiding.current);
      setPeek(false);
      setCollapsed(!collapsed);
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
