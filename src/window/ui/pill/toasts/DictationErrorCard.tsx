import { useEffect, useRef } from 'react';
import {
  ASSISTANT_PANEL_SIZE_LIMITS,
  widestSurface,
} from '../../../../shared/windows/voiceSurfaceGeometry.ts';
import { RetryIcon, TranscriptIcon } from '../../kit/icons/index.ts';
import { countdownAnimation } from '../../kit/toasts/countdown.ts';
import type { ToastAction } from '../../kit/toasts/toast.ts';
import './dictationErrorCard.css';

const ICONS = { retry: RetryIcon, transcript: TranscriptIcon };

interface DictationErrorCardProps {
  title: string | undefined;
  description: string | undefined;
  actions: readonly ToastAction[] | undefined;
  /** How long the line along its top takes to empty; 0 draws none. */
  progressMs: number;
  ready: boolean;
  onAction(action: ToastAction): void;
  /** Called with the height that the window has to show, as soon as the card is as wide as it is going to be. */
  onHeightChange(height: number): void;
}

/** Narrower, it stands in the window of a pill at rest, which is about to grow. The user gives an open panel its width. */
const leastWidth = () =>
  Math.min(
    ASSISTANT_PANEL_SIZE_LIMITS.minSurfaceWidth,
    widestSurface({ width: screen.availWidth, height: screen.availHeight }),
  );

/** What went wrong with a dictation, and what can be done about it. */
export function DictationErrorCard(props: DictationErrorCardProps) {
  const { title, description, actions = [], progressMs, onHeightChange } = props;
  const card = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const element = card.current;
    // Other toasts may stand around the card, and the window has to hold them too
    const stack = element?.closest<HTMLElement>('.toasts');
    if (!element || !stack) return;
    let reported = 0;
    const observer = new ResizeObserver(() => {
      if (element.offsetWidth < leastWidth()) return;
      const hidden = element.scrollHeight - element.clientHeight;
      const height = Math.ceil(stack.getBoundingClientRect().height) + hidden;
      if (height === reported) return;
      reported = height;
      onHeightChange(height);
    });
    observer.observe(element);
    observer.observe(stack);
    return () => observer.disconnect();
  }, [onHeightChange]);

  return (
    <div
      ref={card}
      role="alert"
      className="error-card"
      data-ready={props.ready || undefined}
      data-actions={actions.length}
    >
      {progressMs > 0 && (
        <svg className="error-progress" viewBox="0 0 442 17" preserveAspectRatio="none" aria-hidden="true">
          <path
            d="M1 16A15 15 0 0 1 16 1H426A15 15 0 0 1 441 16"
            pathLength={1}
            style={countdownAnimation(progressMs)}
          />
        </svg>
      )}
      <div className="error-text">
        <p className="error-title">{title}</p>
        {description && <p>{description}</p>}
      </div>
      {actions.length > 0 && (
        <div className="error-actions">
          {actions.map((action) => {
            const Icon = action.icon && ICONS[action.icon];
            return (
              <button key={action.label} type="button" onClick={() => props.onAction(action)}>
                {Icon && <Icon size={13} />}
                <span>{action.label}</span>
              </button>
            );
          })}
        </div>
      )}
    </div>
  );
}
