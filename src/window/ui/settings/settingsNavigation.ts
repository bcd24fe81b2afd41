import { createContext, useContext } from 'react';
import type { JobTag, ModelJob } from '../../settings/jobs/jobs.ts';
import type { ShowConfirmDialog } from '../kit/dialogs/index.ts';

export type SettingsPageId =
  | 'general'
  | 'shortcuts'
  | 'dictation'
  | 'meetings'
  | 'assistant'
  | 'notes'
  | 'models'
  | 'account'
  | 'privacy'
  | 'advanced';

export interface SettingsTarget {
  page: SettingsPageId;
  /** A place on the page; its top without one. */
  anchor?: string;
}

export interface SettingsAlertRequest {
  title: string;
  description?: string;
  /** Once it has been read. */
  onClose?(): void;
}

/** What a settings page asks of the dialog that it is shown in. */
export interface SettingsNavigation {
  navigate(target: SettingsTarget): void;
  /** The eyebrow stands above the picker's title; the tag names the step that it was opened from. */
  openPicker(job: ModelJob, eyebrow: string, tag?: JobTag): void;
  confirm: ShowConfirmDialog;
  alert(alert: SettingsAlertRequest): void;
}

const nothing = () => undefined;

/** Outside the dialog nothing answers. */
export const SettingsNavigationContext = createContext<SettingsNavigation>({
  navigate: nothing,
  openPicker: nothing,
  confirm: nothing,
  alert: nothing,
});

export const useSettingsNavigation = (): SettingsNavigation => useContext(SettingsNavigationContext);

/** A page sends this event to the window, which then shows the review of one label, or of all. */
export const OPEN_LABEL_REVIEW = 'orvane:open-label-review';

/** A page sends this event to the window, which then shows the saved voices. */
export const OPEN_VOICES_EVENT = 'orvane:open-voices';
export const openVoices = (): void => void dispatchEvent(new Event(OPEN_VOICES_EVENT));

declare global {
  interface WindowEventMap {
    [OPEN_LABEL_REVIEW]: CustomEvent<{ labelId: number | null }>;
  }
}
