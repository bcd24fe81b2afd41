/*
 * Shows the sheet in which one job gets its place to run and its model. A request opens it; the
 * body starts in the job's stored mode and then follows the mode switch, which stores nothing by
 * itself. The pane below depends on the kind of job: post-meeting has an engine list of its own,
 * speech jobs and language scopes each choose a pane by mode. Language scopes share one draft
 * across their panes, and onClose and onOpenLibrary are handed down to whichever pane is shown.
 */
import type { TFunction } from 'i18next';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InferenceScope } from '../../../../shared/config/inferenceScopes.ts';
import { useAccountState } from '../../../account/accountStore.ts';
import { forMachine } from '../../../machine.ts';
import { type SpeechModelJob, useSettingsStore } from '../../../settings/index.ts';
import { isSpeechJob, type JobTag, type ModelJob } from '../../../settings/jobs/jobs.ts';
import { currentPickerMode, type PickerMode, pickerModesForJob } from '../../../settings/jobs/pickerModes.ts';
import { SegmentedControl } from '../../kit/controls/index.ts';
import { Footnote } from '../../kit/texts/index.ts';
import { PICKER_MODE_ICONS, SettingsSheet } from '../shared/index.ts';
import { LocalModelList } from './LocalModelList.tsx';
import type { PickerExits } from './PickerFooter.tsx';
import { PostMeetingEngineList } from './PostMeetingEngineList.tsx';
import type { ScopeDraft } from './ReasoningModelSelector.tsx';
import {
  CloudScopePane,
  CloudSpeechPane,
  OrvaneCloudPane,
  readScopeDraft,
  ScopeServerPane,
  SpeechServerPane,
} from './remotePanes.tsx';

/**
 * Its identity marks one opening of the sheet; null in its place means closed.
 */
export interface SettingsPickerRequest {
  job: ModelJob;
  eyebrow: string;
  /** The step that the picker was opened from. */
  tag?: JobTag;
}

const pickerModeLabel = (mode: PickerMode, t: TFunction): string =>
  t(
    {
      local: forMachine('settingsView.picker.modes.localMac', 'settingsView.picker.modes.localComputer'),
      providers: 'settingsView.picker.modes.providers',
      'self-hosted': 'settingsView.picker.modes.selfHosted',
      orvane: 'orvaneCloud.name',
    }[mode],
  );

/**
 * The job can change the wording within a mode: for self-hosted, "upload" and "liveMeeting" get
 * the upload text and other jobs the general one. Null leaves the caption out.
 */
function pickerCaption(job: ModelJob, mode: PickerMode, t: TFunction): string | null {
  const caption = (name: string) => t(`settingsView.picker.captions.${name}`);
  switch (mode) {
    case 'local':
      return caption(job === 'postMeeting' ? 'postMeeting' : forMachine('localMac', 'localComputer'));
    case 'providers':
      return caption(job === 'dictationAgentVision' ? 'vision' : 'providers');
    case 'self-hosted':
      return caption(job === 'upload' || job === 'liveMeeting' ? 'uploadServer' : 'server');
    case 'orvane':
      return null;
  }
}

interface PickerPaneProps<Job> extends PickerExits {
  job: Job;
  jobTag?: JobTag;
  mode: PickerMode;
  /**
   * True while the mode being looked at is also the stored one, so a pane can tell the job's
   * present place from a mere look around.
   */
  isCurrent: boolean;
}

/**
 * Everything but "local" and "providers" ends at the server pane, so a further mode for speech
 * jobs would need a branch of its own.
 */
function SpeechPane({ mode, ...pane }: PickerPaneProps<SpeechModelJob>) {
  if (mode === 'local') return <LocalModelList {...pane} />;
  return mode === 'providers' ? <CloudSpeechPane {...pane} /> : <SpeechServerPane {...pane} />;
}

/** The draft outlives a look at another mode, but for a key that was typed for the address there. */
function ScopePane({ mode, ...pane }: PickerPaneProps<InferenceScope>) {
  // Read once, when the pane is mounted. Later changes to the stored settings do not overwrite
  // what the user has picked here.
  const [draft, setDraft] = useState(() => readScopeDraft(pane.job));
  const [shownMode, setShownMode] = useState(mode);
  // State is set during rendering on purpose: React renders again before showing the children, so
  // no pane appears with the key typed under the former mode. Updating shownMode is what ends the
  // repetition.
  if (mode !== shownMode) {
    setShownMode(mode);
    setDraft({ ...draft, customApiKey: readScopeDraft(pane.job).customApiKey });
  }
  const remote = {
    ...pane,
    scope: pane.job,
    draft,
    // Merges into the newest draft rather than the rendered one, so two changes within one event,
    // such as a model and an address, both survive.
    onChange: (change: Partial<ScopeDraft>) => setDraft((held) => ({ ...held, ...change })),
  };
  switch (mode) {
    case 'local':
      return <LocalModelList {...pane} />;
    case 'providers':
      return <CloudScopePane {...remote} />;
    case 'self-hosted':
      return <ScopeServerPane {...remote} />;
    case 'orvane':
      return <OrvaneCloudPane {...remote} />;
  }
}

function ModelPickerBody({ job, jobTag, ...exits }: PickerExits & { job: ModelJob; jobTag?: JobTag }) {
  const { t } = useTranslation();
  const { available: hasCloud } = useAccountState();
  const currentMode = useSettingsStore((state) => currentPickerMode(state, job));
  // Only the starting point. If the stored mode changes while the sheet is open, the switch stays
  // where it is and isCurrent is worked out anew.
  const [mode, setMode] = useState(currentMode);
  const caption = pickerCaption(job, mode, t);
  const pane = { ...exits, jobTag, mode, isCurrent: mode === currentMode };
  const modes = pickerModesForJob(job);
  // Orvane is blocked without an available account, unless the job is already set to it; then it
  // stays selectable, so the user can look elsewhere and come back.
  const options = modes.map((value) => ({
    value,
    label: pickerModeLabel(value, t),
    // Four names take all the room that there is
    icon: modes.length < 4 ? PICKER_MODE_ICONS[value] : undefined,
    disabled: value === 'orvane' && !hasCloud && currentMode !== 'orvane',
  }));

  return (
    <>
      <div className="flex flex-col gap-2.5">
        {options.length > 1 && (
          <SegmentedControl
            size="sm"
            label={t('settingsView.picker.whereLabel')}
            className="*:h-[30px] *:px-2"
            options={options}
            value={mode}
            onChange={setMode}
          />
        )}
        {caption && <Footnote>{caption}</Footnote>}
      </div>
      {job === 'postMeeting' && <PostMeetingEngineList {...exits} />}
      {job !== 'postMeeting' &&
        (isSpeechJob(job) ? <SpeechPane job={job} {...pane} /> : <ScopePane job={job} {...pane} />)}
    </>
  );
}

/** Where one job runs, and on which model. It keeps its height, so that the switch stays under the pointer. */
export function ModelPickerDialog({
  request,
  ...exits
}: PickerExits & { request: SettingsPickerRequest | null }) {
  const { t } = useTranslation();
  // Every opening starts from what is stored, also one that catches the last sheet still fading.
  const opening = useMemo(() => request && crypto.randomUUID(), [request]);
  // The key remounts the body for each new request and so drops its mode and draft. Rendering
  // again with the same request object keeps them, so the caller must hold that object steady
  // while the sheet is open. With a null request the body is gone at once, even if the sheet is
  // still fading.
  return (
    <SettingsSheet
      open={request !== null}
      onOpenChange={exits.onClose}
      eyebrow={request?.eyebrow}
      title={t('settingsView.picker.title')}
      className="h-[620px]"
    >
      {request && <ModelPickerBody key={opening} job={request.job} jobTag={request.tag} {...exits} />}
    </SettingsSheet>
  );
}
