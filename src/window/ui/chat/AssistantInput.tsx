import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { addToDraft, hasDraft, takeDraft, useDraft } from '../../drafts.ts';
import { ownWordsOf } from '../../reasoning/chat/chatRecords.ts';
import { useVoiceDraftRecorder } from '../../recording/voiceDraft/useVoiceDraftRecorder.ts';
import { AudioLevelBars } from '../kit/AudioLevelBars.tsx';
import { classNames } from '../kit/classNames.ts';
import { IconButton } from '../kit/controls/IconButton.tsx';
import { CloseIcon, MicrophoneIcon } from '../kit/icons/index.ts';
import { isFocusFree } from '../kit/keys/freeFocus.ts';
import { formatMmSs } from '../kit/texts/amounts.ts';
import { useToast } from '../kit/toasts/index.ts';
import { MessageField } from './MessageField.tsx';
import { pastedText } from './pastedText.ts';
import { SendButton, StopButton } from './SendButton.tsx';
import './composer.css';

interface AssistantInputProps {
  /** From a question to the end of its answer. */
  isSending: boolean;
  /** Names the conversation, whose question must not turn up in another one. */
  place: string;
  /** The page has opened it by itself, and what is typed meanwhile belongs there. */
  isResumed?: boolean;
  /** Gets the text back into the field with false. `pasted` is what of it somebody else may have written. */
  onTextSubmit(text: string, pasted?: string): unknown;
  /** Stops the answer that is being written. */
  onCancel?: (() => void) | undefined;
  autoFocus?: boolean;
  /** With another number the field takes the focus again. */
  focusTurn?: number;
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
function useFieldFocus(isAtRest: boolean, autoFocus: boolean, focusTurn = 0) {
  const field = useRef<HTMLTextAreaElement>(null);
  const wasAtRest = useRef<boolean>(null);
  const fieldBefore = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    const isWanted = wasAtRest.current === false ? isFocusFree() : autoFocus;
    if (isWanted && (isAtRest || wasAtRest.current === null)) field.current?.focus({ preventScroll: true });
    // Whoever comes back to a question, or has spoken it, goes on with it
    const end = field.current?.value.length ?? 0;
    if (field.current !== fieldBefore.current) field.current?.setSelectionRange(end, end);
    fieldBefore.current = field.current;
    wasAtRest.current = isAtRest;
  }, [isAtRest, autoFocus]);
  useEffect(() => {
    if (focusTurn > 0) field.current?.focus({ preventScroll: true });
  }, [focusTurn]);
  return field;
}

/** What is typed, until it is sent. It waits while another question is answered. */
function useQuestion({ place, isResumed = false, isSending, onTextSubmit }: AssistantInputProps) {
  const [{ question = '', pasted = '' }, keepDraft, latestDraft] = useDraft(`chat.${place}`);
  const keep = (typed: string, foreign: string) =>
    keepDraft(typed ? { question: typed, ...(foreign && { pasted: foreign }) } : {});
  /** The last question was asked there, and the last key pressed. */
  const [asked, typedAt] = [useRef(''), useRef('')];
  function type(typed: string): void {
    typedAt.current = place;
    keep(typed, latestDraft().pasted ?? '');
  }

  function send(): void {
    const text = question.trim();
    if (!text || isSending) return;
    asked.current = place;
    const isPasted = ownWordsOf({ content: text, pasted }) !== text;
    const sending = isPasted ? onTextSubmit(text, pasted) : onTextSubmit(text);
    type('');
    void Promise.resolve(sending).then((isTaken) => {
      if (isTaken !== false) return;
      asked.current = '';
      // Before what was typed there meanwhile
      const { question: typedOn = '' } = takeDraft(`chat.${place}`);
      keep(`${text}\n${typedOn}`.trim(), pasted);
    });
  }

  const followPlace = useEffectEvent(() => {
    // A conversation gets its name with its first question, and takes along what is typed meanwhile
    const before = isResumed ? typedAt.current : asked.current;
    const isSame = before !== place && before.endsWith('new');
    const typed = isSame ? takeDraft(`chat.${before}`) : {};
    asked.current = '';
    typedAt.current = '';
    if (!typed.question) return;
    const both = (one: string, other = '') => [one, other].filter(Boolean).join('\n');
    keep(both(question, typed.question), both(pasted, typed.pasted));
  });
  // Before the next key: in an empty field, Enter would send nothing, and a letter replace what was typed
  // biome-ignore lint/correctness/useExhaustiveDependencies: another place may be another conversation
  useLayoutEffect(() => followPlace(), [place]);

  return {
    question,
    send,
    type,
    /** Comes before the text itself. */
    expectPasted(data: DataTransfer) {
      const { question: typed = '', pasted: before } = latestDraft();
      const foreign = pastedText(data);
      if (foreign) keepDraft({ question: typed, pasted: [before, foreign].filter(Boolean).join('\n') });
    },
  };
}

/** The field under a conversation, in which the next message is typed or spoken. */
export function AssistantInput(props: AssistantInputProps) {
  const { isSending, onCancel, autoFocus = false, voiceDraft = false } = props;
  const { t } = useTranslation();
  const { toast } = useToast();
  const { question, type, expectPasted, send } = useQuestion(props);
  const voice = useVoiceDraftRecorder(`chat.${props.place}`, {
    onTranscript: (text, place) => addToDraft(place, 'question', hasDraft(place) ? ` ${text}` : text),
    onError: (message) =>
      toast({
        title: t('notes.upload.transcriptionFailed'),
        description: message || undefined,
        variant: 'destructive',
      }),
  });
  const field = useFieldFocus(!isSending && voice.status === 'idle', autoFocus, props.focusTurn);
  const isBlank = question.trim() === '';

  function sendTyped(): void {
    send();
    field.current?.focus();
  }
  function button() {
    if (isSending) return onCancel && <StopButton key="stop" label={t('common.cancel')} onClick={onCancel} />;
    if (voiceDraft && isBlank) return <MicrophoneButton voice={voice} />;
    return <SendButton label={t('agentMode.input.send')} disabled={isBlank} onClick={sendTyped} />;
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
            placeholder={props.placeholder ?? t('agentMode.input.typeMessage')}
            onChange={({ target }) => type(target.value)}
            onPaste={({ clipboardData }) => expectPasted(clipboardData)}
            onDrop={({ dataTransfer }) => expectPasted(dataTransfer)}
            onSend={sendTyped}
          />
          {button()}
        </>
      )}
    </div>
  );
}
