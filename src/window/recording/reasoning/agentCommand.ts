/*
 * Decides what becomes of a spoken command: a rewrite of the selected text, a changed version of
 * what was dictated before it, or a command for the assistant's panel. `processAgentCommand` takes
 * what was captured from the other program and branches on its status; `rewrite` and
 * `changeDictated` ask the model. The outcome travels on two ways: the returned string, and a
 * directive banked on the dictation that tells how that string is to be used. Cancellation is
 * checked again after the capture and after the rewrite, so a cancelled command banks nothing from
 * there on.
 */
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { SelectionCapture } from '../../../shared/bridge/textInsertion.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import {
  EMPTY_OUTPUT_MESSAGE_KEY,
  failureTextOf,
  TRUNCATED_OUTPUT_MESSAGE_KEY,
} from '../../../shared/reasoning/replyErrors.ts';
import {
  buildDictationChangePrompt,
  buildSelectionEditSystemPrompt,
  buildSelectionEditUserPrompt,
  completionMarkerFor,
  getSelectionCaptureDisposition,
  readChangedDictation,
  readSelectionReply,
  type SelectionReply,
  withEndsOf,
  withoutFence,
} from '../../../shared/reasoning/selectionEditing.ts';
import { withoutRemark } from '../../../shared/reasoning/withoutRemark.ts';
import { appendScreenContextSuffix } from '../../reasoning/prompts.ts';
import type { SettingsFields } from '../../settings/index.ts';
import type { Dictation } from '../engine/dictation.ts';
import type { AssistantConversationDirective } from '../types.ts';
import type { AssistantRoute, ModelCall } from './reasoningRoute.ts';

/**
 * Spread after the route's own config, so these values win over it.
 */
const EDIT_LIMITS = { maxTokens: 8192, contextSize: 16_384, temperature: 0.2, requireCompleteOutput: true };

/** What was dictated before a command must not wait for ever to be written. */
const CHANGE_WITHIN_MS = 6000;

const EDIT_NOT_APPLIED = 'hooks.audioRecording.selectionEditing.notAppliedTitle';
/**
 * Error code and message key for each kind. "unavailable" and "changed" share their code and
 * differ in the message alone.
 */
const EDIT_FAILURES = {
  unavailable: ['SELECTION_EDIT_CAPTURE_FAILED', 'hooks.audioRecording.selectionEditing.unavailable'],
  changed: ['SELECTION_EDIT_CAPTURE_FAILED', 'hooks.audioRecording.selectionEditing.changed'],
  tooLarge: ['SELECTION_EDIT_TOO_LARGE', 'hooks.audioRecording.selectionEditing.tooLarge'],
  reasoningFailed: [
    'SELECTION_EDIT_REASONING_FAILED',
    'hooks.audioRecording.selectionEditing.reasoningFailed',
  ],
} as const;

/**
 * Failures with these keys keep the message of the selection edit, as their own texts do not fit a
 * command.
 */
const ABOUT_DICTATIONS: ReadonlySet<string> = new Set([
  EMPTY_OUTPUT_MESSAGE_KEY,
  TRUNCATED_OUTPUT_MESSAGE_KEY,
]);

/** Fatal: were the spoken words pasted instead, they would replace what the user has selected. */
function selectionEditError(kind: keyof typeof EDIT_FAILURES, text: string, cause?: unknown): Error {
  const [code, messageKey] = EDIT_FAILURES[kind];
  const message = cause === undefined ? text : `${text}: ${messageOf(cause)}`;
  return Object.assign(new Error(message, { cause }), { code, messageKey, selectionEditFatal: true });
}

interface AssistantCommandNeeds {
  dictation: Dictation;
  getSettings(): Pick<SettingsFields, 'autoPasteEnabled' | 'uiLanguage'>;
  ask(text: string, call: ModelCall): Promise<string>;
  /** Makes a finished text of what was dictated before the command. */
  refine(spoken: string): Promise<string>;
  onScreenshotSkipped(): void;
}

/** `markdown` where a note keeps more of it than its words. */
type MarkedText = Pick<Extract<SelectionCapture, { status: 'selected' }>, 'text' | 'markdown'>;

async function rewrite(
  instruction: string,
  { text: plain, markdown }: MarkedText,
  route: AssistantRoute,
  needs: AssistantCommandNeeds,
): Promise<SelectionReply> {
  // Markdown goes first, so that the model sees the formatting it is to keep. The clean-up below
  // must compare with this same form.
  const selected = markdown ?? plain;
  // Made once for each rewrite, so both attempts, with and without the picture, carry the same
  // marker.
  const marker = completionMarkerFor(crypto.randomUUID());
  const ask = (prompt: string, screenContext?: AssistantRoute['config']['screenContext']) =>
    needs.ask(buildSelectionEditUserPrompt(instruction, selected), {
      model: route.model,
      config: {
        ...route.config,
        ...EDIT_LIMITS,
        systemPrompt: buildSelectionEditSystemPrompt(prompt, marker, instruction, markdown !== undefined),
        ...(screenContext && { screenContext }),
      },
    });
  const { systemPrompt } = route.config;

  /** A picture that the model refuses must not cost the command. */
  async function askWithoutPicture(failure: unknown): Promise<string> {
    // A cancelled command is not worth a second call to the model, so the first failure is passed
    // on.
    if (needs.dictation.isCancelled) throw failure;
    const reply = await ask(systemPrompt);
    // Reached once the second attempt has succeeded. If that fails as well, the picture was hardly
    // the cause and its loss is not reported.
    if (!needs.dictation.isCancelled) needs.onScreenshotSkipped();
    return reply;
  }
  // Any failure of the attempt with the picture leads to one without it; an error that has nothing
  // to do with the picture then comes up again there and is thrown.
  const reply =
    route.attachScreenshot && route.rawScreenContext
      ? ask(
          appendScreenContextSuffix(systemPrompt, needs.getSettings().uiLanguage),
          route.rawScreenContext,
        ).catch(askWithoutPicture)
      : ask(systemPrompt);
  const { text, ...kind } = readSelectionReply(await reply, instruction);
  // An answer goes to the panel and not into the document, so it keeps its remarks and fences.
  if (kind.isAnswer) return { text, ...kind };
  const written = withoutRemark(text, { from: selected });
  return { text: markdown === undefined ? written : withoutFence(written), ...kind };
}

/** What was dictated before the command, as that wants it. Null where the command asks for something else. */
async function changeDictated(route: AssistantRoute, needs: AssistantCommandNeeds): Promise<string | null> {
  const { model, config, dictated, order } = route;
  if (!dictated || !route.selectionEditReachable) return null;
  const systemPrompt = buildDictationChangePrompt(config.systemPrompt);
  // As JSON the two texts stay apart, even where the dictated one contains quotes or line breaks
  // or sounds like a command.
  const asked = JSON.stringify({ dictated, command: order });
  const reply = needs.ask(asked, { model, config: { ...config, ...EDIT_LIMITS, systemPrompt } });
  // Without an answer the text is written as it is, and the panel tells what is wrong
  return readChangedDictation(await answerWithin(reply, CHANGE_WITHIN_MS, '').catch(() => ''));
}

function refusalOf(capture: SelectionCapture): Error {
  if (capture.status === 'too_large')
    return selectionEditError(
      'tooLarge',
      `Selected text exceeds the ${capture.maxCharacters} character limit`,
    );
  // A changed target gets its own message; the other statuses that end up here share the general
  // one.
  const kind = capture.status === 'target_changed' ? 'changed' : 'unavailable';
  return selectionEditError(kind, 'Selection edit could not safely verify the selected text');
}

/**
 * Rewrites the text that is selected in another program and answers the rewrite. Every other command is left for the
 * assistant's panel, also a question about that text, and the answer is what was spoken.
 */
export async function processAgentCommand(text: string, route: AssistantRoute, needs: AssistantCommandNeeds) {
  const { dictation } = needs;
  // Banks the command for the panel and answers the spoken text unchanged. The directive is spread
  // last, so its fields win over the defaults.
  function bankPanelCommand(directive: Partial<AssistantConversationDirective>): string {
    const assistantConversation = {
      transcript: route.command,
      screenContext: route.rawScreenContext,
      ...directive,
    };
    dictation.bank({ assistantConversation });
    return text;
  }

  // A context that the assistant itself has supplied goes first, and the selection capture is then
  // not consumed.
  const selectedContext = dictation.consumeAssistantSelectionContext();
  if (selectedContext) return bankPanelCommand({ selectedContext });

  const capture = await dictation.consumeSelectionCapture().catch((cause) => {
    throw selectionEditError('unavailable', 'Selection edit could not safely read the selection', cause);
  });
  if (dictation.isCancelled) return text;
  // Serves the cases without selected text. The directive may be `false` from a condition that did
  // not hold, and spreading that adds nothing.
  async function writeBefore(directive: Partial<AssistantConversationDirective> | false): Promise<string> {
    if (!route.dictated) return bankPanelCommand({ ...directive });
    // Both run at once, so that the usual text need not wait for the model's change first. When
    // the change succeeds the refined text is dropped, and nothing is banked for the panel.
    const [changed, dictated] = await Promise.all([
      changeDictated(route, needs),
      needs.refine(route.dictated),
    ]);
    return changed ?? bankPanelCommand({ ...directive, dictated });
  }
  // The session id goes along only with automatic pasting; without it the directive names no place
  // to deliver to.
  if (capture.status === 'editable')
    return writeBefore(needs.getSettings().autoPasteEnabled && { deliverySessionId: capture.sessionId });
  if (capture.status !== 'selected' && capture.status !== 'readable') {
    // Where an edit was possible, an unverified selection ends the command with an error. A
    // capture judged "standalone" goes on as a command without a selection.
    if (route.selectionEditReachable && getSelectionCaptureDisposition(capture) !== 'standalone')
      throw refusalOf(capture);
    // Where no program was in front there is nothing to hide
    const isHidden = capture.status === 'unavailable' && capture.code !== 'target_unavailable';
    return writeBefore(isHidden && { remark: 'assistant.panel.selectionHidden' });
  }
  const command = {
    transcript: route.command,
    selectedContext: { text: capture.text, sourceMessageId: null },
  };
  const canWrite = route.selectionEditReachable && needs.getSettings().autoPasteEnabled;
  // Text that can be read but not written still serves as context, so the panel gets it along with
  // the command.
  if (capture.status === 'readable' || !canWrite) return bankPanelCommand(command);

  const reply = await rewrite(text, capture, route, needs).catch((cause) => {
    const failure = selectionEditError('reasoningFailed', 'Selection edit failed', cause);
    const { messageKey } = failureTextOf(cause);
    // What the user can mend, such as a missing key, helps him more
    const isTold = messageKey && !ABOUT_DICTATIONS.has(messageKey);
    // Only the message is exchanged. The code and the fatal mark stay, so the spoken words still
    // do not replace the selection.
    throw isTold ? Object.assign(failure, { messageKey }) : failure;
  });
  // The user may have cancelled while the model was writing; the reply is then dropped before
  // anything is banked.
  if (dictation.isCancelled) return text;
  if (reply.isAnswer) return bankPanelCommand({ ...command, answer: reply.text });
  // An incomplete rewrite would cut off part of the user's text, so it is shown in the panel with
  // a remark and the selection stays as it was.
  if (!reply.isWhole) return bankPanelCommand({ ...command, answer: reply.text, remark: EDIT_NOT_APPLIED });
  const { sessionId, markdown } = capture;
  // The session id ties the rewrite to the capture it was made from. The command goes along as
  // well, with the original text as its context.
  dictation.bank({ selectionEdit: { sessionId, command, ...(markdown && { isMarkdown: true }) } });
  // Takes the ends from the form that the model was given: Markdown where there was some, else the
  // plain text.
  return withEndsOf(markdown ?? capture.text, reply.text);
}
