import { useTranslation } from 'react-i18next';
import type { ReprocessEngine } from '../../../../shared/bridge/postMeetingRecords.ts';
import { forMachine } from '../../../machine.ts';
import { type SettingsFields, useSettingsStore } from '../../../settings/index.ts';
import { type JobTag, jobLabel, jobLabels } from '../../../settings/jobs/jobs.ts';
import { modelsInUseByJob } from '../../../settings/jobs/modelsInUse.ts';
import { engineLabel } from '../../../settings/jobs/postMeetingEngines.ts';
import type { LocalModelOption } from '../../../settings/models/modelCatalogs.ts';
import { formatDecimalSize, sizeOrFallback } from '../../../settings/models/modelSizes.ts';
import { OWN_ENGINE_LOGO } from '../../../settings/models/smallRecogniser.ts';
import { type InstalledModels, localModelKey } from '../../../settings/models/useInstalledModels.ts';
import { Card, CardBlock } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { TrashIcon } from '../../kit/icons/index.ts';
import { Badge, TextLink } from '../../kit/texts/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import type { PostMeetingEngines } from '../pickers/localModelRows.tsx';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  localWhereLabel,
  SettingsButton,
  SettingsCardSection,
  SettingsPageSection,
} from '../shared/index.ts';
import { ModelListRow } from './ModelListRow.tsx';

const STORAGE_SEGMENT_COLOURS = [
  'bg-foreground',
  'bg-muted-foreground',
  'bg-accent/70',
  'bg-faint',
  'bg-border-hover',
];
const colourAt = (place: number) => STORAGE_SEGMENT_COLOURS[place % STORAGE_SEGMENT_COLOURS.length];

interface InstalledModel {
  key: string;
  logo: string;
  name: string;
  bytes: number | null;
  tags: readonly JobTag[];
  /** Absent for what cannot be deleted here: an engine, and the small recogniser. */
  entry?: LocalModelOption;
}

/** Those that a job uses come first. */
function listInstalled(
  models: InstalledModels,
  engines: readonly ReprocessEngine[],
  state: SettingsFields,
): InstalledModel[] {
  const usedBy = modelsInUseByJob(state, engines);
  const tagsOf = (key: string): JobTag[] => usedBy.get(key) ?? [];
  const ofCatalogs = [...models.speechCatalog, ...models.llmCatalog]
    .filter(models.isInstalled)
    .map((entry) => {
      const key = localModelKey(entry);
      return {
        key,
        logo: entry.logo,
        name: entry.name,
        bytes: models.bytesOnDisk(entry),
        tags: tagsOf(key),
        entry: entry.logo === OWN_ENGINE_LOGO ? undefined : entry,
      };
    });
  const ofEngines = engines
    .filter(({ provider, downloaded }) => provider === 'qwen' && downloaded)
    .map(({ id, downloadBytes = null }): InstalledModel => {
      const tags = tagsOf(id).concat(id === state.postMeetingEngineId ? ['postMeeting'] : []);
      return { key: id, logo: 'qwen', name: engineLabel(id, engines), bytes: downloadBytes, tags };
    });
  return [...ofCatalogs, ...ofEngines].sort(
    (one, other) => Number(other.tags.length > 0) - Number(one.tags.length > 0),
  );
}

const totalBytes = (models: readonly InstalledModel[]): number =>
  models.reduce((sum, { bytes }) => sum + (bytes ?? 0), 0);

function StorageSection({
  installed,
  models,
}: {
  installed: readonly InstalledModel[];
  models: InstalledModels;
}) {
  const { t } = useTranslation();
  const { confirm } = useSettingsNavigation();
  const unused = installed.filter(({ tags, entry }) => entry?.isOffered && tags.length === 0);

  const askToClear = () =>
    confirm({
      title: t('settingsView.models.clearUnusedTitle'),
      description: t('settingsView.models.clearUnusedDescription', {
        count: unused.length,
        size: formatDecimalSize(totalBytes(unused)),
      }),
      confirmText: t('settingsView.models.clearUnusedConfirm'),
      variant: 'destructive',
      async onConfirm() {
        for (const { entry } of unused) if (entry) await models.remove(entry);
      },
    });

  return (
    <SettingsPageSection id="storage">
      <Card className="flex flex-col gap-3 p-4">
        <div className="flex items-baseline justify-between gap-4">
          <p className="text-muted-foreground">
            <RichTranslation
              text={forMachine('settingsView.models.totalMac', 'settingsView.models.totalComputer')}
              nodes={{
                size: (
                  <bdi className="me-1 font-display text-[26px]/8 text-foreground">
                    {formatDecimalSize(totalBytes(installed))}
                  </bdi>
                ),
              }}
            />
          </p>
          <TextLink disabled={unused.length === 0} onClick={askToClear}>
            {t('settingsView.models.clearUnused')}
          </TextLink>
        </div>
        <div className="flex h-2 gap-0.5 overflow-clip rounded-full bg-surface-3">
          {installed.map(({ key, bytes }, place) => (
            <span key={key} className={colourAt(place)} style={{ flexGrow: bytes ?? 0 }} />
          ))}
        </div>
        {installed.length > 0 && (
          <ul className="kit-note flex flex-wrap gap-x-4 gap-y-1">
            {installed.map(({ key, name, bytes }, place) => (
              <li key={key} className="flex items-center gap-1.5">
                <span className={classNames('size-2 rounded-xs', colourAt(place))} />
                <bdi>
                  {name} · {sizeOrFallback(bytes, '—')}
                </bdi>
              </li>
            ))}
          </ul>
        )}
      </Card>
    </SettingsPageSection>
  );
}

function InstalledRow({
  model: { logo, name, bytes, tags, entry },
  models,
}: {
  model: InstalledModel;
  models: InstalledModels;
}) {
  const { t } = useTranslation();
  const { confirm } = useSettingsNavigation();

  const askToDelete = (deleted: LocalModelOption) =>
    confirm({
      title: t('settingsView.models.deleteTitle', { model: name }),
      description:
        tags.length > 0
          ? t('settingsView.models.deleteInUse', { jobs: jobLabels(tags, t) })
          : t(
              deleted.isOffered
                ? 'settingsView.models.deleteUnused'
                : 'settingsView.models.deleteUnpublished',
            ),
      confirmText: t('settingsView.models.deleteConfirm'),
      variant: 'destructive',
      onConfirm: () => models.remove(deleted),
    });

  const trash = entry && (
    <SettingsButton
      square
      variant="ghost"
      aria-label={t('settingsView.models.delete', { model: name })}
      onClick={() => askToDelete(entry)}
    >
      <TrashIcon size={15} />
    </SettingsButton>
  );

  return (
    <ModelListRow logo={logo} name={name} size={sizeOrFallback(bytes)} trailing={trash}>
      {tags.length === 0 ? (
        t('settingsView.models.unused')
      ) : (
        <span className="mt-1 flex flex-wrap gap-1">
          {tags.map((tag) => (
            <Badge key={tag}>{jobLabel(tag, t)}</Badge>
          ))}
        </span>
      )}
    </ModelListRow>
  );
}

/** What is on the disk: how much, and what each model is for. */
export function InstalledSections({
  models,
  engines,
}: {
  models: InstalledModels;
  engines: PostMeetingEngines;
}) {
  const { t } = useTranslation();
  const installed = listInstalled(models, engines.engines ?? [], useSettingsStore());
  return (
    <>
      <StorageSection installed={installed} models={models} />
      <SettingsCardSection
        id="installed"
        label={localWhereLabel(t)}
        meta={t('settingsView.models.count', { count: installed.length })}
      >
        {installed.length === 0 && (
          <CardBlock className="kit-note">{t('settingsView.models.noneInstalled')}</CardBlock>
        )}
        {installed.map((model) => (
          <InstalledRow key={model.key} model={model} models={models} />
        ))}
      </SettingsCardSection>
    </>
  );
}
