/*
 * Draws the live transcript: a scrolling log of the words, a footer with copy and collapse, and an
 * unseen copy of the text that gives the panel its size. All state comes from the transcript prop;
 * this view only derives what is visible, busy or shimmering from it and reports the pointer back
 * through holdFinal.
 */
import { useTranslation } from 'react-i18next';
import { useCopyFeedback } from '../../kit/clipboard/useCopyFeedback.ts';
import { IconButton } from '../../kit/controls/IconButton.tsx';
import { CheckIcon, ChevronDownIcon, CopyIcon } from '../../kit/icons/index.ts';
import { useScrollFollow } from '../../kit/scrolling/useScrollFollow.ts';
import { resolveLiveTranscriptEntrancePresentation } from '../presentation/liveTranscriptEntrance.ts';
import { splitTranscriptForShimmer } from './splitTranscriptForShimmer.ts';
import type { LiveTranscriptPanel } from './useLiveTranscriptPanel.ts';
import './liveTranscript.css';

interface LiveTranscriptPanelViewProps {
  transcript: LiveTranscriptPanel;
  /** Its dictation has ended, and the text is still being worked on. */
  processing: boolean;
}

export function LiveTranscriptPanelView({ transcript, processing }: LiveTranscriptPanelViewProps) {
  const { t } = useTranslation();
  // The visible log shows text, while measurementText may be ahead of it and is laid out in the
  // hidden block at the end. That lets the window grow before a new line appears. Both blocks fall
  // back to the same placeholder when empty.
  const { text, measurementText, phase, holdFinal } = transcript;
  const { controlsVisible, contentVisible } = resolveLiveTranscriptEntrancePresentation(
    transcript.entrancePhase,
  );
  const following = useScrollFollow(text, { resetToTop: !text });
  const { copied, copy } = useCopyFeedback(text, { resetMs: 1600 });
  const isBusy = phase === 'live' || phase === 'cleanup' || processing;
  // Undefined lets the split use its default of six words, and 0 leaves nothing active. While
  // busy, 'a b c d e f g' gives 'a ' as settled and 'b c d e f g' as shimmering; once final, all
  // seven are settled.
  const { settled, active } = splitTranscriptForShimmer(text, isBusy ? undefined : 0);
  // Spread on the log and on the footer, so resting on the buttons holds the final text as well.
  // Moving from one to the other restarts the countdown and then stops it again.
  const holding = { onPointerEnter: () => holdFinal(true), onPointerLeave: () => holdFinal(false) };
  const placeholder = t(processing ? 'agentMode.input.transcribing' : 'transcriptionPreview.waitingForInput');

  return (
    <>
      <div
        {...following}
        {...holding}
        data-panel-scroll-region
        role="log"
        aria-label={t('transcriptionPreview.label')}
        aria-hidden={!contentVisible}
        aria-busy={isBusy && text !== ''}
        className="live-transcript-words kit-scroll"
      >
        <p dir="auto" className={text ? undefined : 'text-muted-foreground'}>
          {text ? settled : placeholder}
          {active && <span className="kit-shimmer">{active}</span>}
        </p>
      </div>
      <footer {...holding} className="live-transcript-footer">
        <div inert={!controlsVisible}>
          <IconButton
            label={t(copied ? 'transcriptionPreview.copied' : 'transcriptionPreview.copy')}
            className="rounded-full"
            disabled={!text}
            onClick={copy}
          >
            {copied ? <CheckIcon size={16} /> : <CopyIcon size={16} />}
          </IconButton>
          <IconButton
            label={t('transcriptionPreview.collapse')}
            className="rounded-full"
            onClick={transcript.collapse}
          >
            <ChevronDownIcon size={18} />
          </IconButton>
        </div>
      </footer>
      <div data-panel-size-source aria-hidden="true" className="live-transcript-words">
        <p>{measurementText || placeholder}</p>
      </div>
    </>
  );
}
