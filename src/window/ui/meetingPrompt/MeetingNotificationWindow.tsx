import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { MeetingNotificationData } from '../../../shared/bridge/meetingRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { AppLogoMark } from '../kit/brand/AppLogoMark.tsx';
import { Button } from '../kit/controls/Button.tsx';
import { CloseIcon } from '../kit/icons/index.ts';
import { useSwipe } from './useSwipe.ts';
import './meetingPrompt.css';

/** The card is drawn before its window shows. */
const READY_DELAY_MS = 50;
/** And has nearly left when its window goes. */
const ANSWER_DELAY_MS = 200;

const BODIES = {
  detected: 'meetingNotification.body.detected',
  starting: 'meetingNotification.body.starting',
  underway: 'meetingNotification.body.underway',
} as const;

/** The service answers it, or sends it to a page that was too slow to ask. The first one counts. */
function usePromptData(): MeetingNotificationData | null {
  const [data, setData] = useState<MeetingNotificationData | null>(null);
  useEffect(() => {
    const take = (arrived: MeetingNotificationData | null) => setData((first) => first ?? arrived);
    bridge.getMeetingNotificationData().then(take, () => undefined);
    return bridge.onMeetingNotificationData(take);
  }, []);
  return data;
}

function MeetingPromptCard({ detectionId, variant, event, joinUrl }: MeetingNotificationData) {
  const { t } = useTranslation();
  const [phase, setPhase] = useState<'coming' | 'shown' | 'left' | 'right'>('coming');
  const [isHovered, setHovered] = useState(false);
  const answer = (action: 'start' | 'join' | 'dismiss', side: 'left' | 'right' = 'right') => {
    if (phase !== 'shown') return;
    setPhase(side);
    setTimeout(() => void bridge.meetingNotificationRespond(detectionId, action), ANSWER_DELAY_MS);
  };
  const swipe = useSwipe((side) => answer('dismiss', side));

  useEffect(() => {
    const timer = setTimeout(() => {
      setPhase('shown');
      void bridge.meetingNotificationReady();
    }, READY_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);

  const isInteractive = isHovered || swipe.style !== undefined;
  useEffect(() => void bridge.setNotificationInteractivity(isInteractive), [isInteractive]);

  const title = (variant !== 'detected' && event?.summary) || t('meetingNotification.title');
  return (
    <section
      className="meeting-prompt"
      aria-label={title}
      data-phase={phase}
      style={swipe.style}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      {...swipe.handlers}
    >
      <AppLogoMark className="size-9 shrink-0" />
      <div className="min-w-0 flex-1">
        <h1 className="w-fit max-w-full truncate font-semibold text-[13px] leading-[18px]" dir="auto">
          {title}
        </h1>
        <p className="line-clamp-3 text-[12px] text-muted-foreground leading-[15px]">{t(BODIES[variant])}</p>
      </div>
      <Button size="sm" onClick={() => answer(joinUrl ? 'join' : 'start')}>
        {joinUrl ? t('meetingNotification.join') : t('meetingNotification.start')}
      </Button>
      <button
        type="button"
        className="meeting-prompt-close"
        aria-label={t('common.close')}
        onClick={() => answer('dismiss')}
      >
        <CloseIcon size={11} />
      </button>
    </section>
  );
}

/** Asks whether to record a meeting. The service closes its window. */
export function MeetingNotificationWindow() {
  const data = usePromptData();
  return <main className="meeting-prompt-window">{data && <MeetingPromptCard {...data} />}</main>;
}
