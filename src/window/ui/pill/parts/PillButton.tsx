/*
 * Connects the pill's drawing to mouse and keyboard. A press goes to the drag first, and the click
 * after it reads hasDragged to tell a real click from the end of a move. Clicks and keys meet in
 * one function, which lets the view choose between reopening the transcript and toggling
 * listening. While a panel is mounted, the tooltip and the pill's own menu are off.
 */
import { type RefObject, useRef } from 'react';
import { VoicePillControl } from '../drawing/VoicePillControl.tsx';
import type { useWindowDrag } from '../pointer/useWindowDrag.ts';
import { isVoicePillActivationKey, shouldActivateVoicePill } from '../presentation/pillInteraction.ts';
import type { PillWindow } from '../usePillWindow.ts';
import { type PillAlignment, PillTooltip } from './PillTooltip.tsx';
import { usePillLabel } from './usePillLabel.ts';

interface PillButtonProps {
  pill: RefObject<HTMLDivElement | null>;
  pillWindow: PillWindow;
  drag: ReturnType<typeof useWindowDrag>;
  side: PillAlignment;
  /** The cancel control draws the pill's outline together with its own. */
  fused: boolean;
  onToggleListening(): void;
}

/** The pill with what a press on it does: drag the window, open the menu, listen or show the transcript again. */
export function PillButton({ pill, pillWindow, drag, side, fused, onToggleListening }: PillButtonProps) {
  const { session, assistant, liveTranscript, view, panelMounted, isMeetingRecorded } = pillWindow;
  const { label, name } = usePillLabel(
    { ...view, isPreparing: session.isPreparing, isMeetingRecorded },
    { assistant, liveTranscript },
  );
  const panelOpen = assistant.open || liveTranscript.open;
  // A ref, because it has to last from one click to the next without causing a render.
  const hasClicked = useRef(false);

  function activate(): void {
    // A pill that isn't interactive has the role of a status and no tab stop, so a click on it
    // must do nothing either.
    if (!view.pillInteractive) return;
    const isAllowed = shouldActivateVoicePill({
      hasDragged: drag.hasDragged.current,
      liveTranscriptMounted: liveTranscript.mounted,
      isAgentThinking: view.isAgentThinking,
    });
    // Reopening goes before listening and is held back by a drag alone; isAllowed counts only for
    // the other branch.
    if (view.canReopenLiveTranscript) {
      if (!drag.hasDragged.current) liveTranscript.reopen();
    } else if (isAllowed) onToggleListening();
  }

  return (
    <PillTooltip content={label} align={side} disabled={panelMounted || pillWindow.menuOpen}>
      <VoicePillControl
        ref={pill}
        variant={panelOpen ? 'panel' : 'floating'}
        state={view.controlState}
        getAudioLevel={session.getAudioLevel}
        expanded={!panelOpen && view.isCompact}
        collapseToLogo={view.collapseToLogo}
        waveformVisible={view.waveformVisible}
        waveformOnlyWhileRecording={panelMounted}
        integratedWithPanel={liveTranscript.open}
        liquidFused={fused}
        agentMode={view.agentMode}
        isMeetingRecorded={isMeetingRecorded}
        showExpandChevron={view.canReopenLiveTranscript && pillWindow.hovered}
        isDragging={drag.isDragging}
        role={view.pillInteractive ? 'button' : 'status'}
        tabIndex={view.pillInteractive ? 0 : undefined}
        aria-label={name}
        onMouseDown={(event) => {
          if (!panelMounted) pillWindow.closeMenu();
          drag.handlePress(event, !panelMounted);
        }}
        onContextMenu={(event) => {
          if (panelMounted) return;
          event.preventDefault();
          if (!drag.hasDragged.current) pillWindow.setMenuOpen(true);
        }}
        onClick={(event) => {
          event.preventDefault();
          // The second of two would end what the first has just begun. One right behind a drag is a first
          if (event.detail > 1 && hasClicked.current) return;
          // In a plain double click the first has detail 1 and sets this to true, so the second,
          // with detail 2, returns above. After a drag it is false, and a click with detail 2
          // still gets through.
          hasClicked.current = !drag.hasDragged.current;
          activate();
        }}
        onKeyDown={(event) => {
          // A held key repeats its keydown, which would switch listening on and off again and
          // again.
          if (event.repeat || !isVoicePillActivationKey(event.key)) return;
          event.preventDefault();
          activate();
        }}
      />
    </PillTooltip>
  );
}
