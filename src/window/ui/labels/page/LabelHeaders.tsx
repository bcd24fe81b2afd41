/*
 * Provides two headers for a label's page: a full one with a summary, people, open actions and
 * signals that unfold, and a centered one with plain counts and the signals in view. Both are
 * built from the same title, description and action buttons. The tab and the filters of the page
 * live in `choices`, so a click here steers the notes below through `showTab` and `changeFilters`.
 * Details are edited through `actions`, and the search for more notes goes over the bridge.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelItem, LabelOverview } from '../../../../shared/bridge/labelRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { labelSummaryLine } from '../../../labels/page/labelSummary.ts';
import type { useLabelViewChoices } from '../../../labels/page/labelViewMemory.ts';
import type { LabelActions } from '../../../labels/useLabelActions.ts';
import { useLabelWrites } from '../../../labels/useLabelWrites.ts';
import { openLabelPane } from '../../../notes/store/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Button, IconButton } from '../../kit/controls/index.ts';
import {
  AllDoneIcon,
  ChevronDownIcon,
  FindIcon,
  KnowledgeSpaceIcon,
  MoreIcon,
} from '../../kit/icons/index.ts';
import { PersonAvatar } from '../../kit/PersonAvatar.tsx';
import { Spinner } from '../../kit/page/index.ts';
import { useToast } from '../../kit/toasts/index.ts';
import { LabelDot } from '../LabelChip.tsx';
import { LabelMenu } from '../LabelMenu.tsx';
import { LabelLearnedSignals } from './LabelLearnedSignals.tsx';

/**
 * `overview` may be null. The summary header then falls back to the label's own note count, and
 * the strip of people stays away.
 */
interface HeaderProps {
  label: LabelItem;
  overview: LabelOverview | null;
  actions: LabelActions;
  choices: ReturnType<typeof useLabelViewChoices>;
}

/**
 * The strip takes the first ones in the order of `overview.people`; of 8 people, the last 3 are
 * left out.
 */
const PEOPLE_SHOWN = 5;

const LabelTitle = ({ label }: Pick<HeaderProps, 'label'>) => (
  <h1 className="flex items-baseline gap-3 font-display text-[32px] leading-10 tracking-tight">
    <LabelDot color={label.color} size={13} className="-translate-y-[3px]" />
    <bdi className="wrap-anywhere">{label.name}</bdi>
  </h1>
);

/**
 * An empty or null description falls through `&&`, and React draws nothing for it.
 */
const LabelDescription = ({ label }: Pick<HeaderProps, 'label'>) =>
  label.description && (
    <p className="wrap-anywhere mt-1 max-w-xl leading-5">
      <bdi>{label.description}</bdi>
    </p>
  );

function HeaderActions({ label, actions, choices }: HeaderProps) {
  const { t } = useTranslation();
  const { toast } = useToast();
  const { save } = useLabelWrites();
  const [isFinding, setIsFinding] = useState(false);
  // `pending` is the label's own count of suggestions waiting; the review button appears only when
  // it is above 0.
  const { id, name, suggested_count: pending } = label;

  // `save` gets the running request together with the key of an error text. The flag is reset
  // before the result is looked at, so the button is freed after a failed search as well. Without
  // a result it ends there, with no toast from this method and no change of tab.
  async function findMore(): Promise<void> {
    setIsFinding(true);
    const found = await save(bridge.findMoreForLabel(id), 'common.unknownError');
    setIsFinding(false);
    if (!found) return;
    const { labeled = 0, suggested = 0 } = found;
    // The order matters, since the first text left becomes the title of the toast: labeled notes
    // come before suggested ones. A count of 0 leaves `false`, which the filter removes.
    const results = [
      labeled > 0 && t('labels.toast.labeledMany', { count: labeled, name }),
      suggested > 0 && t('labels.view.foundSome', { count: suggested, name }),
    ].filter((text) => text !== false);
    // With 2 labeled and 3 suggested, the first text is the title and the second the description.
    // With 0 and 3, the suggestions move up to the title and there is no description. With 0 and 0
    // the array is empty, and the default title says that nothing was found.
    const [title = t('labels.view.foundNone', { name }), description] = results;
    toast({ title, ...(description && { description }) });
    // Notes that were labeled outright need no answer, so the page moves to the suggestions only
    // when there are new ones.
    if (suggested > 0) choices.showTab('suggested');
  }

  // While a search runs, the button is marked `aria-disabled` and loses its handler. Unlike
  // `disabled`, this keeps the keyboard focus on it, and a second click still does nothing.
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      {pending > 0 && (
        <Button size="sm" onClick={() => openLabelPane({ kind: 'review', labelId: id })}>
          {t('labels.view.review', { count: pending })}
        </Button>
      )}
      <div className="flex items-center gap-1.5">
        <Button
          size="sm"
          variant="outline"
          aria-disabled={isFinding}
          onClick={isFinding ? undefined : findMore}
        >
          {isFinding ? <Spinner size={14} /> : <FindIcon size={14} />}
          {t('labels.view.findMore')}
        </Button>
        <LabelMenu label={label} actions={actions}>
          <IconButton label={t('labels.tree.actions', { name })}>
            <MoreIcon size={16} />
          </IconButton>
        </LabelMenu>
      </div>
    </div>
  );
}

/**
 * Opens the label's details at the `kbSpace` field. The text for a label without a space is seen
 * in the intro header only, as the summary header leaves the button out then.
 */
function SpaceButton({ label, actions }: HeaderProps) {
  const { t } = useTranslation();
  const space = label.kb_space;
  return (
    <Button
      size="sm"
      variant="ghost"
      className="max-w-full"
      onClick={() => actions.openDetails(label, 'kbSpace')}
    >
      <KnowledgeSpaceIcon size={14} className="flex-none" />
      <span className="truncate">{space ? t('labels.view.space', { space }) : t('labels.view.noSpace')}</span>
    </Button>
  );
}

function LabelPeopleStrip({ overview, choices }: HeaderProps) {
  const { t } = useTranslation();
  // Covers both a missing overview and one without people, so the heading never stands alone.
  if (!overview?.people.length) return null;
  const chosen = choices.filters.person;
  // Picking the chosen person again lifts the filter: with `a` chosen, a click on `a` sends null
  // and a click on `b` sends `b`. The tab changes too, so that the filtered notes come into view.
  const pick = (key: string) => {
    choices.changeFilters({ person: key === chosen ? null : key });
    choices.showTab('labeled');
  };
  // The card beside each avatar is hidden from screen readers because the button's own label
  // already has the name and the count.
  return (
    <div className="me-2 flex items-center gap-2.5">
      <span className="kit-eyebrow">{t('labels.summary.people')}</span>
      <ul aria-label={t('labels.summary.peopleAria')} className="flex gap-1">
        {overview.people.slice(0, PEOPLE_SHOWN).map(({ key, name, email, count }) => (
          <li key={key} className="label-person">
            <button
              type="button"
              aria-pressed={key === chosen}
              aria-label={t('labels.summary.personAria', { name, count })}
              onClick={() => pick(key)}
            >
              <PersonAvatar email={email} displayName={name} size={28} />
            </button>
            <span aria-hidden="true" className="kit-surface">
              <bdi className="block font-medium">{name}</bdi>
              <span className="text-muted-foreground text-xs">
                {t('labels.summary.personCount', { count })}
              </span>
            </span>
          </li>
        ))}
      </ul>
    </div>
  );
}

export function LabelSummaryHeader(props: HeaderProps) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  // The signals start folded and are mounted only while unfolded, so `LabelLearnedSignals` begins
  // afresh each time.
  const [showsSignals, setShowsSignals] = useState(false);
  const { label, overview, choices } = props;
  // A missing overview counts as 0 and gives the quieter button. The actions tab opens from it in
  // either case.
  const count = overview?.openActions ?? 0;
  return (
    <header>
      <div className="flex flex-wrap items-center justify-between gap-x-6 gap-y-2">
        <LabelTitle label={label} />
        <HeaderActions {...props} />
      </div>
      <LabelDescription label={label} />
      <p className="mt-1 text-muted-foreground leading-5">
        {overview
          ? labelSummaryLine(overview, t, locale)
          : t('notes.spaces.noteCount', { count: label.applied_count })}
      </p>
      <div className="mt-4 flex flex-wrap items-center gap-1.5">
        <LabelPeopleStrip {...props} />
        <Button
          size="sm"
          variant={count > 0 ? 'secondary' : 'ghost'}
          onClick={() => choices.showTab('actions')}
        >
          <AllDoneIcon size={14} />
          {count > 0 ? t('labels.summary.openActions', { count }) : t('labels.summary.noOpenActions')}
        </Button>
        {label.kb_space && <SpaceButton {...props} />}
        <Button
          size="sm"
          variant="ghost"
          aria-expanded={showsSignals}
          onClick={() => setShowsSignals(!showsSignals)}
        >
          {t('labels.summary.learnsFrom')}
          <ChevronDownIcon size={13} className={showsSignals ? 'rotate-180' : undefined} />
        </Button>
      </div>
      {showsSignals && <LabelLearnedSignals label={label} />}
    </header>
  );
}

export function LabelIntroHeader(props: HeaderProps) {
  const { t } = useTranslation();
  const { label } = props;
  // Without suggestions the second entry is `false` and is filtered out before the join, so no
  // separator is left dangling: 4 notes and 0 suggestions give the note count alone.
  const counts = [
    t('notes.spaces.noteCount', { count: label.applied_count }),
    label.suggested_count > 0 && t('labels.view.suggestionCount', { count: label.suggested_count }),
  ];
  // The `[&_ul]` rule reaches lists inside child components, which are thus centered here without
  // a prop of their own.
  return (
    <header className="flex flex-col items-center text-center [&_ul]:justify-center">
      <LabelTitle label={label} />
      <LabelDescription label={label} />
      <p className="mt-1 text-muted-foreground leading-5">{counts.filter(Boolean).join(' · ')}</p>
      <div className="mt-3 flex max-w-full flex-wrap justify-center gap-1.5">
        <SpaceButton {...props} />
        <HeaderActions {...props} />
      </div>
      <LabelLearnedSignals label={label} />
    </header>
  );
}
