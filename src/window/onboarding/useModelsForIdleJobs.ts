import { lacksModel } from '../settings/jobs/jobLanes.ts';
import type { JobTag } from '../settings/jobs/jobs.ts';
import { useJobLanes } from '../settings/jobs/useJobLanes.ts';
import type { LocalModelOption } from '../settings/models/modelCatalogs.ts';
import { useStoodInModels } from '../settings/models/smallRecogniser.ts';
import type { InstalledModels } from '../settings/models/useInstalledModels.ts';
import { giveToJobsWithoutModel } from './applyChoices.ts';
import {
  markLocalSetupPending,
  readPendingLocalModelSelections,
  setPendingLocalModelSelection,
  takePendingLocalModelSelection,
} from './pendingLocalModels.ts';
import { type SetupJob, setupJobOf } from './steps.ts';
import { choiceOf } from './useLocalModelChoice.ts';

/** The same models, but what is downloaded here goes to the jobs that have none. */
export function useModelsForIdleJobs(job: SetupJob, models: InstalledModels): InstalledModels {
  const lanes = useJobLanes();
  // The small recogniser gives way to any model
  const isStoodIn = useStoodInModels().length > 0 && job === 'dictation';
  const areSomeIdle = (Object.keys(lanes) as JobTag[]).some(
    (tag) => setupJobOf(tag) === job && lanes[tag].where.kind === 'local' && lacksModel(lanes[tag].warning),
  );

  async function download(model: LocalModelOption, onSuccess?: () => void): Promise<void> {
    const choice = { ...choiceOf(model), fillsGaps: true };
    const isAwaited = (areSomeIdle || isStoodIn) && !readPendingLocalModelSelections()[job];
    if (isAwaited) {
      // So that it is still put to use if this window is gone when it comes
      setPendingLocalModelSelection(job, choice);
      markLocalSetupPending();
    }
    let hasCome = false;
    await models.download(model, () => {
      hasCome = true;
      onSuccess?.();
    });
    if (hasCome) await giveToJobsWithoutModel(job, choice);
    if (isAwaited) takePendingLocalModelSelection(job, model.id);
  }

  return { ...models, download };
}
