import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { MeetingNotificationData } from '../../../shared/bridge/meetingRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { MeetingPromptCard } from './MeetingPromptCard.tsx';
import { resolveMeetingNotificationContent } from './resolveMeetingNotificationContent.ts';
import { subscribeMeetingNotificationData } from './subscribeMeetingNotificationData.ts';
import { useSwipe } from './useSwipe.ts';

/** The card has nearly left when its window goes. */
const ANSWER_DELAY_MS = 200;

/** The card's time does not run out under the user's hand. */
function useInteractivity(isInteractive: boolean): void {
  const told = useRef(false);
  useEffect(() => {
    if (told.current === isInteractive) return;
    told.current = isInteractive;
    void bridge.setNotificationInteractivity(isInteractive);
  }, [isInteractive]);
}

/** Asks whether to record a meeting. The service closes its window. */
export function MeetingNotificationWindow() {
  const { t } = useTranslation();
  const [data, setData] = useState<MeetingNotificationData | null>(null);
  const [phase, setPhase] = useState<'coming' | 'shown' | 'left' | 'right'>('coming');
  const [isHovered, setHovered] = useState(false);
  useEffect(
    () =>
      subscribeMeetingNotificationData({
        subscribe: bridge.onMeetingNotificationData,
        fetchPending: bridge.getMeetingNotificationData,
        onData: setData,
        onVisible: () => setPhase('shown'),
        onReady: () => void bridge.meetingNotificationReady(),
      }),
    [],
  );

  function answer(action: 'start' | 'join' | 'dismiss', side: 'left' | 'right' = 'right'): void {
    if (!data || phase !== 'shown') return;
    setPhase(side);
    setTimeout(() => void bridge.meetingNotificationRespond(data.detectionId, action), ANSWER_DELAY_MS);
  }
  const swipe = useSwipe((side) => answer('dismiss', side));
  useInteractivity(isHovered || swipe.style !== undefined);

  const content = data && resolveMeetingNotificationContent(data);
  return (
    <main className="meeting-prompt-window">
      {content && (
        <MeetingPromptCard
          title={content.title ?? t(content.titleKey)}
          body={t(content.bodyKey)}
          actionLabel={t(content.actionKey)}
          onAction={() => answer(content.action)}
          onDismiss={() => answer('dismiss')}
          data-phase={phase}
          style={swipe.style}
          onPointerEnter={() => setHovered(true)}
          onPointerLeave={() => setHovered(false)}
          {...swipe.handlers}
        />
      )}
    </main>
  );
}
