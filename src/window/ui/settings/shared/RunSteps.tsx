/*
 * Draws the strip of cells that shows how a feature runs. `laneRunStep` builds the cell of a step
 * that a model takes, `runStep` that of a step that a hotkey takes, and `RunSteps` lays them out
 * in order. The builders are plain functions that cannot call hooks, so the caller passes the
 * translator in. Nothing is stored here: a press on a cell's link goes out through the step's
 * `onChange`.
 */
import type { TFunction } from 'i18next';
import type { ReactNode } from 'react';
import {
  type JobLane,
  lacksModel,
  laneWarningText,
  shortModelLabel,
} from '../../../settings/jobs/jobLanes.ts';
import { Card } from '../../kit/cards/index.ts';
import { ArrowRightIcon, type Icon } from '../../kit/icons/index.ts';
import { ProviderLogo } from '../../kit/providers/ProviderLogo.tsx';
import { HotkeyCaps } from '../../kit/texts/HotkeyCaps.tsx';
import { WarningText } from '../../kit/texts/index.ts';
import { ChangeLink, whereLabel } from './lanes.tsx';
import { SettingsEyebrow } from './layout.tsx';

/** One cell of the strip that shows how a feature runs. */
export interface RunStep {
  /**
   * Also the React key of the cell and the name of the step for screen readers, so it must be
   * unique within a strip.
   */
  label: string;
  title: ReactNode;
  detail?: { icon?: Icon | null; text: string };
  warning?: string;
  /** No model is there to run it. */
  isMissing?: boolean;
  onChange(): void;
}

const Placeholder = ({ text }: { text: string }) => (
  <span className="truncate font-normal text-muted-foreground">{text}</span>
);

/** The title says so, and no warning repeats it. */
const isUnnamed = ({ model, warning }: JobLane): boolean => !model && warning?.code === 'noModel';

/**
 * Off is asked first, so a lane that is off reads as off even if it still has a model. A missing
 * model takes the warning colour only when the lane's warning is `noModel`; otherwise it is a
 * muted placeholder.
 */
function laneTitle(lane: JobLane, t: TFunction): ReactNode {
  if (lane.where.kind === 'off') return <Placeholder text={t('settingsView.where.off')} />;
  if (!lane.model) {
    const text = t('settingsView.runs.noModel');
    return isUnnamed(lane) ? (
      <span className="truncate font-normal text-warning">{text}</span>
    ) : (
      <Placeholder text={text} />
    );
  }
  return (
    <>
      {lane.logo && <ProviderLogo id={lane.logo} />}
      <bdi className="truncate" title={lane.model}>
        {shortModelLabel(lane)}
      </bdi>
    </>
  );
}

/**
 * An off lane gets no detail, because `whereLabel` would repeat the very text of the title. For
 * example, a lane that is on, without a model and with the warning `noModel`, says so in its title
 * and leaves `warning` undefined, while any other warning is written out under the title.
 */
export const laneRunStep = (label: string, lane: JobLane, t: TFunction, onChange: () => void): RunStep => ({
  label,
  title: laneTitle(lane, t),
  detail: lane.where.kind === 'off' || lacksModel(lane.warning) ? undefined : whereLabel(lane, t),
  warning: lane.warning && !isUnnamed(lane) ? laneWarningText(lane.warning, t) : undefined,
  isMissing: lacksModel(lane.warning),
  onChange,
});

/** A step that a hotkey takes. */
export const runStep = (
  label: string,
  hotkey: string | undefined,
  detail: string,
  t: TFunction,
  onChange: () => void,
): RunStep => ({
  label,
  title: hotkey ? (
    <HotkeyCaps compact hotkey={hotkey} />
  ) : (
    <Placeholder text={t('settingsView.runs.noShortcut')} />
  ),
  detail: { text: detail },
  onChange,
});

/**
 * The link's `mt-auto` pushes it to the bottom, so the links of neighbouring cells line up when
 * one has a longer detail or a warning. The arrow points to the next cell, so the last cell hides
 * it, as do narrow screens, where the cells stack.
 */
const Step = ({ label, title, detail, warning, isMissing, onChange }: RunStep) => (
  <li className="group relative flex min-w-0 flex-col items-start gap-1 py-3.5 ps-4 pe-7 last:pe-4">
    <SettingsEyebrow>{label}</SettingsEyebrow>
    <div className="flex h-7 max-w-full items-center gap-2 font-medium text-sm">{title}</div>
    {detail && (
      <p className="kit-note wrap-anywhere flex gap-1.5">
        {detail.icon && <detail.icon size={13} className="mt-0.5 flex-none" />}
        {detail.text}
      </p>
    )}
    {warning && <WarningText>{warning}</WarningText>}
    <ChangeLink step={label} isMissing={isMissing} onClick={onChange} className="mt-auto pt-1.5" />
    <ArrowRightIcon
      size={14}
      className="absolute end-1 top-[41px] text-faint group-last:hidden max-sm:hidden rtl:rotate-180"
    />
  </li>
);

export const RunSteps = ({ steps }: { steps: readonly RunStep[] }) => (
  <Card>
    <ol className="grid sm:grid-cols-3">
      {steps.map((step) => (
        <Step key={step.label} {...step} />
      ))}
    </ol>
  </Card>
);
