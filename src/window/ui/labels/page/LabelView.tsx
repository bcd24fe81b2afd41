/*
 * Shows the page of one label: a header, three tabs and the dialogs for its actions. The label
 * comes from the store and its overview from the bridge; both are passed down, so headers and tabs
 * share the same numbers. Tab and filters are kept per label id by a choices hook, the compact
 * header is a stored preference, and edit mode is plain state that ends when there is nothing to
 * edit. Ticking an open action asks for the overview again.
 */
import { useCallback, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelItem } from '../../../../shared/bridge/labelRecords.ts';
import { formatCount } from '../../../../shared/home/formats.ts';
import { bridge } from '../../../bridge/index.ts';
import { useLabelStore, useLabels } from '../../../labels/labelStore.ts';
import { type LabelTab, useLabelViewChoices } from '../../../labels/page/labelViewMemory.ts';
import { useLabelActions } from '../../../labels/useLabelActions.ts';
import { useLabelAnswer } from '../../../labels/useLabelAnswer.ts';
import { closeLabelPane } from '../../../notes/store/index.ts';
import { readFlag, writePreference } from '../../../preferences.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Button, IconButton, Tabs, TabsContent, TabsList, TabsTrigger } from '../../kit/controls/index.ts';
import { CustomizeIcon, TagIcon } from '../../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuTrigger,
} from '../../kit/menus/index.ts';
import { EmptyStateCard } from '../../kit/page/index.ts';
import { LabelDialogs } from '../LabelDialogs.tsx';
import { LabeledTab } from './LabeledTab.tsx';
import { LabelIntroHeader, LabelSummaryHeader } from './LabelHeaders.tsx';
import { OpenActionsTab } from './OpenActionsTab.tsx';
import { SuggestedTab } from './SuggestedTab.tsx';

/**
 * The key for both reading and writing the preference; with another value, earlier choices would
 * no longer be found.
 */
const COMPACT_HEADER = 'labels.view.compactHeader';

/**
 * An undefined count leaves the place blank, while 0 is shown as a number. The space keeps title
 * and count apart in the tab's accessible name.
 */
function Tab({ value, title, count }: { value: LabelTab; title: string; count: number | undefined }) {
  const locale = useUiLocale();
  return (
    <TabsTrigger value={value}>
      {title}{' '}
      <span className="font-normal text-muted-foreground text-xs tabular-nums">
        {count !== undefined && formatCount(count, locale)}
      </span>
    </TabsTrigger>
  );
}

/**
 * Holds no state of its own: the page owns the choice and stores it.
 */
function ViewOptions({ isCompact, onChange }: { isCompact: boolean; onChange(isCompact: boolean): void }) {
  const { t } = useTranslation();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton label={t('labels.view.viewOptions')}>
          <CustomizeIcon size={15} />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuCheckboxItem checked={isCompact} onCheckedChange={onChange}>
          {t('labels.view.compactHeader')}
        </DropdownMenuCheckboxItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

function LabelPage({ label }: { label: LabelItem }) {
  const { t } = useTranslation();
  const { id } = label;
  const actions = useLabelActions(closeLabelPane);
  const choices = useLabelViewChoices(id);
  // Kept as a function because it is used twice: by the hook for the first answer and again after
  // an action is ticked. The second answer replaces the overview, and a failed one is ignored,
  // which leaves the former numbers in place.
  const askOverview = useCallback(() => bridge.getLabelOverview(id), [id]);
  const [overview, setOverview] = useLabelAnswer(askOverview);
  // The preference is read once, when the page mounts; after that the state leads.
  const [isCompact, setIsCompact] = useState(() => readFlag(COMPACT_HEADER));
  const [isEditing, setIsEditing] = useState(false);
  // Editing needs the tab with the list and at least one note in it.
  const canEdit = choices.tab === 'labeled' && label.applied_count > 0;
  // Set during the render, so React starts over before the children see edit mode without its
  // list. The condition is false on the next pass, which prevents a loop. Removing the last note
  // or changing tabs ends editing this way, and coming back to the tab does not resume it.
  if (isEditing && !canEdit) setIsEditing(false);

  // The state changes the page at once; the preference carries the choice over to the next mount.
  function chooseHeader(compact: boolean): void {
    setIsCompact(compact);
    writePreference(COMPACT_HEADER, compact);
  }

  // Both are components defined at module level, so renders keep the header mounted. Switching
  // between them mounts the other one afresh, and state inside the header is lost.
  const Header = isCompact ? LabelIntroHeader : LabelSummaryHeader;
  // The actions tab is told how many meetings lack insights: 10 meetings with 7 done give 3. Until
  // the overview is there, the label's applied count stands in for the meetings and 0 for those
  // done.
  return (
    <div className="kit-scroll @container h-full">
      <div className="mx-auto max-w-4xl px-6 pt-10 pb-12 @2xl:px-10">
        <Header label={label} overview={overview} actions={actions} choices={choices} />
        <Tabs value={choices.tab} onValueChange={(tab) => choices.showTab(tab as LabelTab)} className="mt-7">
          <div className="flex flex-wrap items-center gap-1">
            <TabsList className="flex-wrap">
              <Tab value="labeled" title={t('labels.view.labeled')} count={label.applied_count} />
              <Tab value="suggested" title={t('labels.view.suggested')} count={label.suggested_count} />
              <Tab value="actions" title={t('labels.view.openActions')} count={overview?.openActions} />
            </TabsList>
            <div className="ms-auto flex flex-none items-center gap-1">
              {canEdit && (
                <Button size="sm" variant="ghost" onClick={() => setIsEditing(!isEditing)}>
                  {t(isEditing ? 'labels.edit.done' : 'labels.edit.edit')}
                </Button>
              )}
              <ViewOptions isCompact={isCompact} onChange={chooseHeader} />
            </div>
          </div>
          <TabsContent value="labeled">
            <LabeledTab
              label={label}
              people={overview?.people ?? []}
              filters={choices.filters}
              onFiltersChange={choices.changeFilters}
              isEditing={isEditing}
              onEditingDone={() => setIsEditing(false)}
            />
          </TabsContent>
          <TabsContent value="suggested">
            <SuggestedTab label={label} />
          </TabsContent>
          <TabsContent value="actions">
            <OpenActionsTab
              labelId={id}
              withoutInsights={(overview?.meetings ?? label.applied_count) - (overview?.withInsights ?? 0)}
              onTicked={() => askOverview().then(setOverview, () => undefined)}
            />
          </TabsContent>
        </Tabs>
      </div>
      <LabelDialogs actions={actions} />
    </div>
  );
}

/** One label: what its notes add up to, what it has learned, and the notes themselves. */
export function LabelView({ labelId }: { labelId: number }) {
  const { t } = useTranslation();
  // Looked up on each render, so changed counts reach the page, and a label that leaves the store
  // takes its page with it.
  const label = useLabels().find(({ id }) => id === labelId);
  // Tells a label that does not exist from one that is not there yet. Before loading has finished
  // nothing is drawn, so the "gone" card does not flash up.
  const isLoaded = useLabelStore(({ loaded }) => loaded);
  if (label) return <LabelPage label={label} />;
  return isLoaded ? (
    <EmptyStateCard icon={TagIcon} title={t('labels.view.gone')} className="h-full border-0" />
  ) : null;
}
