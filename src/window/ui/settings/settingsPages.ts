/*
 * Ties each settings page id to the component that draws it, its icon and whether it is kept once
 * visited. The record settles neither titles nor sidebar order; the order comes from
 * `SETTINGS_GROUPS` in settingsTargets.ts. Pages share one prop, `active`, which tells a page that
 * is kept whether it is on view.
 */
import type { FunctionComponent } from 'react';
import {
  ChipIcon,
  GeneralSettingsIcon,
  type Icon,
  KeyboardIcon,
  MicrophoneIcon,
  NotebookIcon,
  PrivacyIcon,
  SparklesIcon,
  UserIcon,
  VideoIcon,
  WrenchIcon,
} from '../kit/icons/index.ts';
import { AccountPage } from './account/AccountPage.tsx';
import { AdvancedPage } from './advanced/AdvancedPage.tsx';
import { AssistantPage } from './assistant/AssistantPage.tsx';
import { DictationPage } from './dictation/DictationPage.tsx';
import { GeneralPage } from './general/GeneralPage.tsx';
import { MeetingsPage } from './meetings/MeetingsPage.tsx';
import { ModelsPage } from './models/ModelsPage.tsx';
import { NotesLabelsPage } from './notes/NotesLabelsPage.tsx';
import { PrivacyPage } from './privacy/PrivacyPage.tsx';
import type { SettingsPageId } from './settingsNavigation.ts';
import { ShortcutsPage } from './shortcuts/ShortcutsPage.tsx';

interface SettingsPageProps {
  /** False while a page that is kept is hidden. */
  active: boolean;
}

interface SettingsPage {
  Page: FunctionComponent<SettingsPageProps>;
  icon: Icon;
  /** Once visited, it keeps its state while other pages are shown. */
  isKept?: true;
}

/**
 * Typed as a full record, so a new `SettingsPageId` does not compile until it has an entry here. A
 * page without `isKept` is not promised its state after the user moves on, so whatever must last
 * has to live outside it.
 */
export const SETTINGS_PAGES: Readonly<Record<SettingsPageId, SettingsPage>> = {
  general: { Page: GeneralPage, icon: GeneralSettingsIcon },
  shortcuts: { Page: ShortcutsPage, icon: KeyboardIcon },
  dictation: { Page: DictationPage, icon: MicrophoneIcon, isKept: true },
  meetings: { Page: MeetingsPage, icon: VideoIcon, isKept: true },
  assistant: { Page: AssistantPage, icon: SparklesIcon, isKept: true },
  notes: { Page: NotesLabelsPage, icon: NotebookIcon },
  models: { Page: ModelsPage, icon: ChipIcon, isKept: true },
  account: { Page: AccountPage, icon: UserIcon },
  privacy: { Page: PrivacyPage, icon: PrivacyIcon },
  advanced: { Page: AdvancedPage, icon: WrenchIcon },
};
