/*
 * Derives the pill's shape and contents from its state and flags, then renders glow, icon, divider
 * and waveform together. The parts stay mounted, apart from the meeting mark; data attributes tell
 * the style sheet which of them apply, and `active` starts or stops the canvas drawings. The size
 * comes from the shared footprint unless the caller's `style` overrides it.
 */
import type { ComponentPropsWithRef } from 'react';
import { VOICE_PILL_FOOTPRINT } from '../../../../shared/windows/pillFootprint.ts';
import { ChevronUpIcon } from '../../kit/icons/index.ts';

import { LiveWaveform, RESTING_BARS } from './LiveWaveform.tsx';
import { ThinkingGlow } from './ThinkingGlow.tsx';
import { VoiceIdentityIcon } from './VoiceIdentityIcon.tsx';
import './pill.css';

export type VoicePillControlState =
  'idle' | 'hover' | 'recording' | 'processing' | 'thinking' | 'unavailable';

interface VoicePillControlProps extends ComponentPropsWithRef<'div'> {
  /** Free on the desktop, or inside an open panel. */
  variant: 'floating' | 'panel';
  state: VoicePillControlState;
  /**
   * Sampled by the live waveform while recording; null is drawn as silence.
   */
  getAudioLevel(): number | null;
  /** A capsule even when nothing records. */
  expanded?: boolean;
  /** A circle, whatever else holds. */
  collapseToLogo?: boolean;
  waveformVisible?: boolean;
  /**
   * Takes away the capsule that the panel variant otherwise keeps; `expanded` can still ask for
   * one.
   */
  waveformOnlyWhileRecording?: boolean;
  /** The panel's outline stands in for the pill's own. */
  integratedWithPanel?: boolean;
  /** The cancel control's outline stands in for the pill's own. */
  liquidFused?: boolean;
  agentMode?: boolean;
  /** The control panel, which shows the recording, may be closed. */
  isMeetingRecorded?: boolean;
  showExpandChevron?: boolean;
  isDragging?: boolean;
}

/**
 * Eleven fixed heights, as many as `RESTING_BARS`, which replaces them when the state is
 * 'unavailable'.
 */
const IDLE_BARS = [6, 12, 5, 9, 7, 22, 18, 5, 20, 12, 17];

/** The pill itself: a circle at rest, a capsule with a waveform while it listens. */
export function VoicePillControl({
  variant,
  state,
  getAudioLevel,
  expanded = false,
  collapseToLogo = false,
  waveformVisible = true,
  waveformOnlyWhileRecording = false,
  integratedWithPanel = false,
  liquidFused = false,
  agentMode = false,
  isMeetingRecorded = false,
  showExpandChevron = false,
  isDragging = false,
  className = '',
  style,
  ...attributes
}: VoicePillControlProps) {
  const isRecording = state === 'recording';
  const isThinking = state === 'thinking';
  const alwaysCapsule = variant === 'panel' && !waveformOnlyWhileRecording;
  // Collapsing and thinking win over every reason for a capsule, even `expanded`, because the glow
  // is drawn for a circle. Without them, one reason is enough.
  const isCapsule = !collapseToLogo && !isThinking && (isRecording || expanded || alwaysCapsule);
  // The still bars and the live waveform exclude each other, as one needs a recording and the
  // other its absence.
  const showsIdleBars = isCapsule && waveformVisible && !isRecording;
  const { width, height } = VOICE_PILL_FOOTPRINT[isCapsule ? 'recording' : 'idle'];

  // A false flag becomes undefined so that React omits the attribute; `data-capsule="false"` would
  // still match a selector that asks only for its presence. The caller's attributes come first, so
  // they cannot replace the ones set here.
  return (
    <div
      {...attributes}
      className={`voice-pill ${className}`}
      style={{ width, height, ...style }}
      data-variant={variant}
      data-state={state}
      data-capsule={isCapsule || undefined}
      data-idle-bars={showsIdleBars || undefined}
      data-bare={integratedWithPanel || liquidFused || undefined}
      data-dragging={isDragging || undefined}
    >
      <ThinkingGlow active={isThinking} agentMode={agentMode} />
      <span className="voice-pill-identity" data-chevron={showExpandChevron || undefined}>
        <VoiceIdentityIcon size={22} agentMode={agentMode} />
        <ChevronUpIcon size={20} />
      </span>
      {isMeetingRecorded && <span className="voice-pill-meeting" />}
      <span className="voice-pill-divider" />
      <span className="voice-pill-waveform" aria-hidden="true">
        <span className="waveform" data-visible={showsIdleBars || undefined}>
          {Object.entries(state === 'unavailable' ? RESTING_BARS : IDLE_BARS).map(([index, barHeight]) => (
            <span key={index} style={{ height: barHeight }} />
          ))}
        </span>
        <span data-visible={(isCapsule && waveformVisible && isRecording) || undefined}>
          <LiveWaveform getLevel={getAudioLevel} active={isRecording} />
        </span>
      </span>
    </div>
  );
}
