import type { TFunction } from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { forMachine } from '../../../machine.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import type { JobLane } from '../../../settings/jobs/jobLanes.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { PromptStudioDialog } from '../prompts/PromptStudio.tsx';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  LaneRow,
  SettingsButton,
  SettingsCardSection,
  SettingsSheet,
  type SettingsSheetProps,
  SettingsTextarea,
  SheetActions,
  sheetCaption,
} from '../shared/index.ts';

function chatLaneDescription({ where, logo }: JobLane, t: TFunction): string {
  if (logo === 'orvane') return t('settingsView.assistant.chat.cloud');
  switch (where.kind) {
    case 'local':
      return t(
        forMachine('settingsView.assistant.chat.localMac', 'settingsView.assistant.chat.localComputer'),
      );
    case 'selfHosted':
      return t('settingsView.assistant.chat.server');
    case 'provider':
      return t('settingsView.assistant.chat.provider', { provider: where.providerName });
    case 'off':
      return t('settingsView.assistant.chat.pick');
  }
}

function ChatInstructionsSheet(sheet: Pick<SettingsSheetProps, 'open' | 'onOpenChange' | 'eyebrow'>) {
  const { t } = useTranslation();
  const { customPrompts, setCustomPrompt } = useSettingsStore();
  return (
    <SettingsSheet
      {...sheet}
      title={t('settingsView.instructions.title')}
      description={t('settingsView.instructions.chat')}
      footer={
        <>
          <p className="kit-note">{t('settingsView.instructions.savesAsYouType')}</p>
          <SheetActions>
            <Button onClick={() => sheet.onOpenChange(false)}>{t('settingsView.picker.done')}</Button>
          </SheetActions>
        </>
      }
    >
      <SettingsTextarea
        rows={8}
        aria-label={t('settingsView.instructions.title')}
        placeholder={t('agentMode.settings.systemPromptPlaceholder')}
        value={customPrompts.chatAgent}
        onChange={(event) => setCustomPrompt('chatAgent', event.target.value)}
      />
    </SettingsSheet>
  );
}

export function ChatSection({ lane }: { lane: JobLane }) {
  const { t } = useTranslation();
  const { openPicker } = useSettingsNavigation();
  const [sheet, setSheet] = useState<'assistant' | 'chat' | null>(null);
  const chat = t('settingsView.assistant.chat.title');
  const instructions = t('settingsView.instructions.lower');

  return (
    <SettingsCardSection id="chat" label={chat} meta={t('settingsView.assistant.chat.meta')}>
      <LaneRow
        id="chat-model"
        lane={lane}
        title={
          lane.model
            ? t('settingsView.assistant.chat.answersWith', { model: lane.model })
            : t('settingsView.assistant.chat.noModel')
        }
        description={chatLaneDescription(lane, t)}
        step={chat}
        onChange={() =>
          openPicker('chatIntelligence', sheetCaption(chat, t('settingsView.assistant.chat.lower')), 'chat')
        }
      />
      <CardRow
        id="instructions"
        title={t('settingsView.instructions.title')}
        description={t('settingsView.assistant.instructionsDescription')}
      >
        <div className="flex flex-wrap justify-end gap-2">
          <SettingsButton onClick={() => setSheet('assistant')}>
            {t('settingsView.assistant.editAssistant')}
          </SettingsButton>
          <SettingsButton onClick={() => setSheet('chat')}>
            {t('settingsView.assistant.editChat')}
          </SettingsButton>
        </div>
      </CardRow>
      <PromptStudioDialog
        kind="dictationAgent"
        open={sheet === 'assistant'}
        onOpenChange={() => setSheet(null)}
        eyebrow={sheetCaption(t('settingsView.pages.assistant'), instructions)}
        description={t('settingsView.instructions.assistant')}
      />
      <ChatInstructionsSheet
        open={sheet === 'chat'}
        onOpenChange={() => setSheet(null)}
        eyebrow={sheetCaption(chat, instructions)}
      />
    </SettingsCardSection>
  );
}
