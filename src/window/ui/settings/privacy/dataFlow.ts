/*
 * Turns the job lanes of the settings into the rows that tell a user where the words of each
 * feature end up. One helper sums up a group of lanes: it drops those that are off, collects the
 * places that the rest send to, and falls back to local when there are none. The exported builder
 * chooses which lanes share a row and adds the sync row by hand. Nothing is stored; the rows
 * follow from the arguments and the machine's name for itself.
 */
import type { TFunction } from 'i18next';
import { forMachine } from '../../../machine.ts';
import type { JobLane, JobLanes } from '../../../settings/jobs/jobLanes.ts';

export type DataFlowKind = 'off' | 'local' | 'provider' | 'cloud' | 'server' | 'encrypted';

/** Where the words of one feature go. */
export interface DataFlowRow {
  label: string;
  kind: DataFlowKind;
  text: string;
  /** Somebody else's computer can read them. */
  leaves: boolean;
}

/**
 * Expects at least one name. One name has its own sentence; with names A, B and C, first becomes A
 * and B joined by the list separator, and last is C.
 */
function sentToProviders(names: readonly string[], t: TFunction): string {
  if (names.length === 1) return t('settingsView.privacy.flow.provider', { provider: names[0] });
  const providers = t('settingsView.privacy.flow.join', {
    first: names.slice(0, -1).join(t('common.listSeparator')),
    last: names.at(-1),
  });
  return t('settingsView.privacy.flow.providers', { providers });
}

/** Names every place that any of the lanes sends to. */
function summarizeFlow(label: string, lanes: ReadonlyArray<JobLane | undefined>, t: TFunction): DataFlowRow {
  // A lane may be undefined, so both that and a lane that is off drop out here.
  const running = lanes.flatMap((lane) => (lane && lane.where.kind !== 'off' ? lane : []));
  if (running.length === 0) return { label, kind: 'off', text: t('settingsView.where.off'), leaves: false };

  // A failed condition yields an empty array, which flatMap removes; a name passes through whole.
  // Lanes with the cloud logo are kept out because they are counted as cloud below.
  const names = running.flatMap(
    ({ where, logo }) => (where.kind === 'provider' && logo !== 'orvane' && where.providerName) || [],
  );
  // The order of the pushes is the order in the text, and the first place also gives the row its
  // kind. A row with a provider and a server thus has kind 'provider' but names both.
  const places: Array<[DataFlowKind, string]> = [];
  if (names.length > 0) places.push(['provider', sentToProviders([...new Set(names)], t)]);
  if (running.some(({ logo }) => logo === 'orvane'))
    places.push(['cloud', t('settingsView.privacy.flow.cloud')]);
  if (running.some(({ where }) => where.kind === 'selfHosted'))
    places.push(['server', t('settingsView.privacy.flow.server')]);

  const [first] = places;
  if (first) return { label, kind: first[0], text: places.map(([, text]) => text).join(' · '), leaves: true };
  return {
    label,
    kind: 'local',
    text: t(forMachine('settingsView.privacy.flow.localMac', 'settingsView.privacy.flow.localComputer')),
    leaves: false,
  };
}

export function buildDataFlowRows(
  lanes: JobLanes,
  { seesScreen, isSynced }: { seesScreen: boolean; isSynced: boolean },
  t: TFunction,
): DataFlowRow[] {
  // Worked out before the list, because this row is shown only when uploads leave the computer.
  const upload = summarizeFlow(t('settingsView.privacy.flow.upload'), [lanes.upload], t);
  const assistant = seesScreen
    ? t('settingsView.privacy.flow.assistantScreenshot')
    : t('settingsView.privacy.flow.assistant');
  return [
    summarizeFlow(
      t('settingsView.privacy.flow.dictation'),
      [lanes.dictation, lanes.cleanup, lanes.translation],
      t,
    ),
    summarizeFlow(t('settingsView.privacy.flow.meetings'), [lanes.liveMeeting, lanes.postMeeting], t),
    summarizeFlow(t('settingsView.privacy.flow.summaries'), [lanes.summary], t),
    summarizeFlow(assistant, [lanes.agent, lanes.agent.vision], t),
    summarizeFlow(t('settingsView.privacy.flow.chat'), [lanes.chat], t),
    ...(upload.leaves ? [upload] : []),
    {
      label: t('settingsView.privacy.flow.sync'),
      kind: isSynced ? 'encrypted' : 'off',
      text: isSynced ? t('settingsView.privacy.flow.encrypted') : t('settingsView.privacy.flow.notSynced'),
      leaves: false,
    },
  ];
}
