import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useDraft } from '../../drafts.ts';
import type { AgentState } from '../../reasoning/chat/chatTurns.ts';
import { useVoiceDraftRecorder } from '../../recording/voiceDraft/useVoiceDraftRecorder.ts';
import { AudioLevelBars } from '../kit/AudioLevelBars.tsx';
import { classNames } from '../kit/classNames.ts';
import { IconButton } from '../kit/controls/IconButton.tsx';
import { CloseIcon, MicrophoneIcon } from '../kit/icons/index.ts';
import { isFocusFree } from '../kit/keys/freeFocus.ts';
import { formatMmSs } from '../kit/texts/amounts.ts';
import { useToast } from '../kit/toasts/index.ts';
import { MessageField } from './MessageField.tsx';
import { SendButton, StopButton } from './SendButton.tsx';
import './composer.css';

interface AssistantInputProps {
  agentState: AgentState;
  /** Names the conversation, whose question must not turn up in another one. */
  place: string;
  /** Gets the text back into the field with false. */
  onTextSubmit(text: string): unknown;
  /** Stops the answer that is being written. */
  onCancel?: (() => void) | undefined;
  autoFocus?: boolean;
  placeholder?: string;
  className?: string;
  /** Offers the microphone while the field is empty. */
  voiceDraft?: boolean;
}

type VoiceDraft = ReturnType<typeof useVoiceDraftRecorder>;

function RecordingRow({ voice }: { voice: VoiceDraft }) {
  const { t } = useTranslation();
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    const clock = setInterval(() => setSeconds((passed) => passed + 1), 1000);
    return () => clearInterval(clock);
  }, []);
  return (
    <>
      <AudioLevelBars readLevel={voice.readLevel} bars="auto" className="min-w-0 flex-1" />
      <span className="text-muted-foreground text-xs tabular-nums">{formatMmSs(seconds)}</span>
      <IconButton label={t('common.cancel')} className="rounded-full" onClick={voice.cancel}>
        <CloseIcon size={15} />
      </IconButton>
      <StopButton autoFocus label={t('notes.editor.stop')} onClick={voice.stop} />
    </>
  );
}

function TranscribingRow() {
  const { t } = useTranslation();
  return (
    <p role="status" className="flex items-center gap-2 text-muted-foreground">
      <span className="composer-typing">
        <i />
        <i />
        <i />
        <i />
      </span>
      {t('agentMode.input.transcribing')}
    </p>
  );
}

function MicrophoneButton({ voice }: { voice: VoiceDraft }) {
  const { t } = useTranslation();
  const isUseless = voice.streamingOnlyProvider;
  // A disabled button shows no tooltip of its own
  return (
    <span className="flex" title={isUseless ? t('agentMode.input.voiceDraftStreamingOnly') : undefined}>
      <IconButton
        label={t('notes.editor.transcribe')}
        className="rounded-full"
        disabled={isUseless}
        onClick={voice.start}
      >
        <MicrophoneIcon size={16} />
      </IconButton>
    </span>
  );
}

/** The field gets the focus back after each answer and each draft, unless the user has gone on elsewhere. */
function useFieldFocus(isUsable: boolean, autoFocus: boolean) {
  const field = useRef<HTMLTextAreaElement>(null);
  const wasAway = useRef(false);
  useEffect(() => {
    const isFree = isFocusFree();
    if (isUsable && (wasAway.current ? isFree : autoFocus)) field.current?.focus({ preventScroll: true });
    wasAway.current = !isUsable;
  }, [isUsable, autoFocus]);
  return field;
}

/** The field under a conversation, in which the next message is typed or spoken. */
export function AssistantInput(props: AssistantInputProps) {
  const { agentState, onTextSubmit, onCancel, autoFocus = false, voiceDraft = false } = props;
  const { t } = useTranslation();
  const { toast } = useToast();
  const [{ question = '' }, keepDraft, latestDraft] = useDraft(`chat.${props.place}`);
  const type = (typed: string) => keepDraft(typed ? { question: typed } : {});
  const voice = useVoiceDraftRecorder({
    onTranscript: (text) => type(`${latestDraft().question?.trim() ?? ''} ${text}`.trim()),
    onError: (message) =>
      toast({
        title: t('notes.upload.transcriptionFailed'),
        description: message || undefined,
        variant: 'destructive',
      }),
  });
  const isIdle = agentState === 'idle';
  const field = useFieldFocus(isIdle && voice.status === 'idle', autoFocus);
  const text = question.trim();

  function send(): void {
    if (!text) return;
    const sending = onTextSubmit(text);
    type('');
    void Promise.resolve(sending).then((isTaken) => {
      if (isTaken === false && !latestDraft().question) type(text);
    });
    field.current?.focus();
  }
  function button() {
    if (!isIdle) return onCancel && <StopButton key="stop" label={t('common.cancel')} onClick={onCancel} />;
    if (voiceDraft && !text) return <MicrophoneButton voice={voice} />;
    return <SendButton label={t('agentMode.input.send')} disabled={!text} onClick={send} />;
  }

  return (
    <div className={classNames('composer', props.className)}>
      {voice.status === 'recording' && <RecordingRow voice={voice} />}
      {voice.status === 'transcribing' && <TranscribingRow />}
      {voice.status === 'idle' && (
        <>
          <MessageField
            ref={field}
            value={question}
            disabled={!isIdle}
            placeholder={props.placeholder ?? t('agentMode.input.typeMessage')}
            onChange={({ target }) => type(target.value)}
            onSend={send}
          />
          {button()}
        </>
      )}
    </div>
  );
}
