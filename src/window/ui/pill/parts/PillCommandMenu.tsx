/*
 * Shows the pill's menu and asks to be closed when a press or the focus goes elsewhere. The
 * entries follow from what is being recorded, and choosing one only calls the parent's callback;
 * closing the menu afterwards is left to the parent.
 */
import { type RefObject, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { PillAlignment } from './PillTooltip.tsx';
import './pillCommandMenu.css';

interface PillCommandMenuProps {
  /** A press on the pill is no press outside: the pill itself decides what it means. */
  buttonRef: RefObject<Element | null>;
  align: PillAlignment;
  isRecording: boolean;
  isMeetingRecorded: boolean;
  isHovered: boolean;
  setWindowInteractivity(capture: boolean): void;
  onToggleListening(): void;
  onAskAssistant(): void;
  onStartMeeting(): void;
  onHide(): void;
  onClose(): void;
}

export function PillCommandMenu(props: PillCommandMenuProps) {
  const { buttonRef, isRecording, isMeetingRecorded, onClose } = props;
  const { t } = useTranslation();
  const menu = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const closeOutside = ({ target }: MouseEvent) => {
      const isInside = [menu, buttonRef].some(({ current }) => current?.contains(target as Node));
      if (!isInside) onClose();
    };
    document.addEventListener('mousedown', closeOutside);
    // A press in another program never reaches this document, but the window loses its focus then.
    window.addEventListener('blur', onClose);
    return () => {
      document.removeEventListener('mousedown', closeOutside);
      window.removeEventListener('blur', onClose);
    };
  }, [buttonRef, onClose]);

  // Only the text changes; the entry calls onStartMeeting in both cases.
  const meeting = isMeetingRecorded
    ? 'notes.meetingPill.returnToNote'
    : 'app.commandMenu.startMeetingRecording';
  // While recording, two entries remain, stop and hide; otherwise there are four. The texts are
  // also the React keys, so no two may be equal.
  const entries = [
    {
      text: isRecording ? 'app.commandMenu.stopListening' : 'app.commandMenu.startListening',
      act: props.onToggleListening,
    },
    ...(isRecording ? [] : [{ text: 'app.commandMenu.askAssistant', act: props.onAskAssistant }]),
    ...(isRecording ? [] : [{ text: meeting, act: props.onStartMeeting }]),
    { text: 'app.commandMenu.hideForNow', act: props.onHide },
  ];
  // Entering the menu turns the window's interactivity on; leaving turns it off only while
  // isHovered is false.
  return (
    <div
      ref={menu}
      role="menu"
      tabIndex={-1}
      className="pill-menu"
      data-align={props.align}
      onMouseEnter={() => props.setWindowInteractivity(true)}
      onMouseLeave={() => props.isHovered || props.setWindowInteractivity(false)}
    >
      {entries.map(({ text, act }) => (
        <button key={text} type="button" role="menuitem" onClick={act}>
          {t(text)}
        </button>
      ))}
    </div>
  );
}
