/*
 * Shows a sheet with three tabs on the instructions of one kind of dictation: read what is in
 * force, edit it, and try it on a sample. The dialog holds the unsaved draft and the studio turns
 * it into the current text, which feeds both the editor and the test. Saved text lives in the
 * settings store, where an empty string stands for the default prompt. A test therefore runs with
 * what the editor shows, saved or not, while the first tab keeps showing the saved state.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { copyText } from '../../../copyText.ts';
import { getDefaultPromptText } from '../../../reasoning/prompts.ts';
import { getSettings, useSettingsStore } from '../../../settings/index.ts';
import { useAgentName } from '../../../settings/useAgentName.ts';
import { getLanguageLabel } from '../../../text/index.ts';
import { useCopyFeedback } from '../../kit/clipboard/useCopyFeedback.ts';
import { Field, Tabs, TabsContent, TabsList, TabsTrigger } from '../../kit/controls/index.ts';
import {
  CheckIcon,
  CopyIcon,
  CustomizeIcon,
  PlayIcon,
  PreviewIcon,
  TestTubeIcon,
} from '../../kit/icons/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { Badge, WarningText } from '../../kit/texts/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  PreformattedText,
  SettingsButton,
  SettingsEyebrow,
  SettingsSheet,
  type SettingsSheetProps,
  SettingsTextarea,
  SheetActions,
} from '../shared/index.ts';
import { describeTestRoute, runPromptTest, type StudioKind } from './promptTest.ts';

/**
 * Stored prompts and the editor keep this placeholder as it is. Only the reading tab swaps it for
 * the name on screen.
 */
const AGENT_NAME = '{{agentName}}';
const COPIED_MS = 2000;

interface TabProps {
  kind: StudioKind;
  agentName: string;
}

/**
 * An empty override means that nothing custom is saved: the default text is shown and the badge
 * stays away.
 */
function ViewTab({
  agentName,
  override,
  defaultText,
}: {
  agentName: string;
  override: string;
  defaultText: string;
}) {
  const { t } = useTranslation();
  const prompt = override || defaultText;
  // Takes the prompt with its placeholder still in place, unlike the text shown below, where the
  // agent's name is filled in.
  const { copied, copy } = useCopyFeedback(prompt, { resetMs: COPIED_MS });
  // The name goes into replaceAll through a function, because a plain replacement string would
  // give a special meaning to signs such as $& inside a name.
  return (
    <>
      <div className="flex items-center gap-2">
        <SettingsEyebrow>
          {override ? t('promptStudio.view.customPrompt') : t('promptStudio.view.defaultPrompt')}
        </SettingsEyebrow>
        {override && <Badge>{t('promptStudio.view.modified')}</Badge>}
        <SettingsButton variant="ghost" className="ms-auto" onClick={copy}>
          {copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
          {copied ? t('common.copied') : t('promptStudio.view.copy')}
        </SettingsButton>
      </div>
      <PreformattedText
        dir="auto"
        className="max-h-[380px]!"
        text={prompt.replaceAll(AGENT_NAME, () => agentName)}
      />
    </>
  );
}

/**
 * Typing goes only to the draft, through onTextChange. The settings change on save and on reset,
 * and each of these confirms itself with an alert.
 */
function CustomizeTab({
  kind,
  agentName,
  defaultText,
  text,
  onTextChange,
}: TabProps & { defaultText: string; text: string; onTextChange(text: string): void }) {
  const { t } = useTranslation();
  const { alert } = useSettingsNavigation();
  const { setCustomPrompt } = getSettings();

  function save(): void {
    // Text that equals the default is saved as an empty string, so the user goes on following the
    // default when it changes, for instance with the interface language. An emptied editor saves
    // the same value and so brings the default back into force.
    setCustomPrompt(kind, text === defaultText ? '' : text);
    alert({
      title: t('promptStudio.dialogs.saved.title'),
      description: t('promptStudio.dialogs.saved.description'),
    });
  }

  // Works at once, without a save: the draft becomes the default text and the stored override is
  // emptied. Both are needed, since a draft left alone would go on hiding the default in the
  // editor.
  function reset(): void {
    onTextChange(defaultText);
    setCustomPrompt(kind, '');
    alert({
      title: t('promptStudio.dialogs.reset.title'),
      description: t('promptStudio.dialogs.reset.description'),
    });
  }

  return (
    <>
      <p className="kit-note">
        <strong className="me-1.5 font-medium text-warning">{t('promptStudio.edit.caution')}</strong>
        <RichTranslation
          text="promptStudio.edit.cautionText"
          nodes={{
            placeholder: (
              <code dir="ltr" className="text-[11px] text-foreground">
                {AGENT_NAME}
              </code>
            ),
          }}
        />
      </p>
      <SettingsTextarea
        rows={16}
        spellCheck={false}
        aria-label={t('settingsView.instructions.title')}
        placeholder={t('promptStudio.edit.placeholder')}
        className="font-mono text-[11.5px]/[17px]"
        value={text}
        onChange={(event) => onTextChange(event.target.value)}
      />
      <div className="flex items-center gap-2">
        <p className="kit-note">{t('promptStudio.edit.agentName', { name: agentName })}</p>
        <SheetActions>
          <SettingsButton onClick={reset}>{t('common.reset')}</SettingsButton>
          <SettingsButton variant="primary" onClick={save}>
            {t('promptStudio.edit.save')}
          </SettingsButton>
        </SheetActions>
      </div>
    </>
  );
}

/** Kept by the studio, so that a test runs on while the user looks at another tab. */
function usePromptTest({ kind, agentName }: TabProps, template: string) {
  const { t } = useTranslation();
  // The initializer runs once per mount, so the sample is worded with the agent name of that
  // moment. A later change of name leaves the sample alone, along with whatever the user has
  // typed.
  const [input, setInput] = useState<string>(() =>
    t(kind === 'translate' ? 'promptStudio.defaultTestInputTranslate' : 'promptStudio.defaultTestInput', {
      agentName,
    }),
  );
  const [output, setOutput] = useState('');
  const [isRunning, setRunning] = useState(false);

  // Empties the old output first, so that an earlier reply is not taken for the new one. Settings
  // are read at the click, and the template is the one of that render: edits made during the run
  // count only for the next. A refusal or a failed call comes back as text too and lands in the
  // same output.
  async function run(): Promise<void> {
    setRunning(true);
    setOutput('');
    setOutput(await runPromptTest({ kind, template, input, agentName, state: getSettings() }, t));
    setRunning(false);
  }

  return { input, setInput, output, isRunning, run };
}

/**
 * Picks the badge that says how the sample will be taken. Case is ignored: with an agent called
 * Pilot, "hey pilot, shorten this" counts as an instruction in a cleanup test, and "shorten this"
 * as text to tidy. The other two kinds do not depend on the name.
 */
function inputKindKey({ kind, agentName }: TabProps, input: string): string {
  if (kind === 'translate') return 'promptStudio.test.translation';
  const isAddressed = kind === 'dictationAgent' || input.toLowerCase().includes(agentName.toLowerCase());
  return isAddressed ? 'promptStudio.test.instruction' : 'promptStudio.test.cleanup';
}

/**
 * Only displays and steers the test; its state comes in from the studio. The whole settings store
 * is subscribed to, so the model and provider shown follow any change made while the tab is open.
 */
function TestTab({ test, ...tab }: TabProps & { test: ReturnType<typeof usePromptTest> }) {
  const { t } = useTranslation();
  const state = useSettingsStore();
  const { kind, agentName } = tab;
  const { model, provider } = describeTestRoute(kind, state, t);
  // Only a cleanup that is switched off blocks the button here. For the other kinds the run itself
  // answers that they are off, as its output.
  const isOff = kind === 'cleanup' && !state.useCleanupModel;
  const language = getLanguageLabel(state.translationTargetLanguage);

  return (
    <>
      {isOff && <WarningText>{t('promptStudio.test.cleanupOff')}</WarningText>}
      <dl className="flex flex-wrap gap-x-2 text-xs [&>dd]:me-4 [&>dd]:font-medium [&>dt]:text-muted-foreground">
        <dt>{t('common.model')}</dt>
        <dd dir="auto">{model}</dd>
        <dt>{t('settingsView.picker.provider')}</dt>
        <dd>{provider}</dd>
      </dl>
      <Field
        label={t('promptStudio.test.input')}
        aside={test.input && <Badge>{t(inputKindKey(tab, test.input))}</Badge>}
      >
        {(id) => (
          <SettingsTextarea
            id={id}
            rows={3}
            placeholder={t('promptStudio.test.inputPlaceholder')}
            value={test.input}
            onChange={(event) => test.setInput(event.target.value)}
          />
        )}
      </Field>
      {kind === 'translate' && language && (
        <p className="kit-note">{t('promptStudio.test.translateHint', { language })}</p>
      )}
      {kind === 'cleanup' && <p className="kit-note">{t('promptStudio.test.addressHint', { agentName })}</p>}
      <SettingsButton
        variant="primary"
        disabled={!test.input.trim() || test.isRunning || isOff}
        onClick={test.run}
      >
        {test.isRunning ? <Spinner /> : <PlayIcon size={13} />}
        {test.isRunning ? t('promptStudio.test.processing') : t('promptStudio.test.run')}
      </SettingsButton>
      {test.output && (
        <Field
          label={t('promptStudio.test.output')}
          aside={
            <SettingsButton
              square
              variant="ghost"
              aria-label={t('promptStudio.view.copy')}
              onClick={() => copyText(test.output)}
            >
              <CopyIcon size={14} />
            </SettingsButton>
          }
        >
          <PreformattedText dir="auto" className="font-sans text-[13px]/5!" text={test.output} />
        </Field>
      )}
    </>
  );
}

/**
 * The part of the state that the dialog owns and lends to the studio.
 */
interface Draft {
  /** Null until the user has typed. */
  draft: string | null;
  onDraftChange(draft: string): void;
}

function PromptStudio({ kind, draft, onDraftChange: setText }: Draft & { kind: StudioKind }) {
  const { t } = useTranslation();
  const { agentName } = useAgentName();
  const { uiLanguage, customPrompts } = useSettingsStore();
  const defaultText = getDefaultPromptText(kind, uiLanguage);
  // The two operators differ on purpose. An empty draft counts, so the user can clear the box
  // without the old text jumping back, whereas an empty saved prompt gives way to the default.
  // Draft null with nothing saved shows the default; draft '' shows an empty box.
  const text = draft ?? (customPrompts[kind] || defaultText);
  const tab = { kind, agentName };
  // Gets the same text as the editor, so a change can be tried before it is saved.
  const test = usePromptTest(tab, text);
  const tabs = [
    {
      id: 'current',
      icon: PreviewIcon,
      name: t('promptStudio.tabs.view'),
      content: <ViewTab agentName={agentName} override={customPrompts[kind]} defaultText={defaultText} />,
    },
    {
      id: 'edit',
      icon: CustomizeIcon,
      name: t('promptStudio.tabs.customize'),
      content: <CustomizeTab {...tab} defaultText={defaultText} text={text} onTextChange={setText} />,
    },
    {
      id: 'test',
      icon: TestTubeIcon,
      name: t('promptStudio.tabs.test'),
      content: <TestTab {...tab} test={test} />,
    },
  ];

  return (
    <Tabs defaultValue="current">
      <TabsList className="flex">
        {tabs.map(({ id, icon: TabIcon, name }) => (
          <TabsTrigger key={id} value={id} className="flex-1 justify-center">
            <TabIcon size={14} />
            {name}
          </TabsTrigger>
        ))}
      </TabsList>
      {tabs.map(({ id, content }) => (
        <TabsContent key={id} value={id} tabIndex={-1} className="flex flex-col gap-3">
          {content}
        </TabsContent>
      ))}
    </Tabs>
  );
}

/** Reads, changes and tries the instructions of one kind of dictation. What is not saved yet outlives the sheet. */
export function PromptStudioDialog({
  kind,
  ...sheet
}: Pick<SettingsSheetProps, 'open' | 'onOpenChange' | 'eyebrow' | 'description'> & { kind: StudioKind }) {
  const { t } = useTranslation();
  // Held above the sheet, so it does not depend on the sheet's content staying mounted. Nothing
  // clears it when kind changes: a mounted dialog has to keep its kind, or one kind's draft would
  // show up under another.
  const [draft, setDraft] = useState<string | null>(null);
  return (
    <SettingsSheet {...sheet} title={t('settingsView.instructions.title')} width={680} className="h-[620px]">
      <PromptStudio kind={kind} draft={draft} onDraftChange={setDraft} />
    </SettingsSheet>
  );
}
