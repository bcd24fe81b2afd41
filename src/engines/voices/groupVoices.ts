// Groups the voices of years of meetings into people, for the service, which sends them and waits.
import { setPriority } from 'node:os';
import { attempt } from '../../shared/attempt.ts';
import { clusterItems } from '../../shared/speakers/grouping/clusterItems.ts';
import type { GroupedItem } from '../../shared/speakers/grouping/linkRules.ts';

const NICENESS = 10;
const PROGRESS_INTERVAL_MS = 100;

process.once('message', async (items: GroupedItem[]) => {
  attempt(() => setPriority(NICENESS), undefined);
  let toldAt = 0;
  const groups = await clusterItems(items, {
    onProgress(phase, done, total) {
      if (done < total && Date.now() - toldAt < PROGRESS_INTERVAL_MS) return;
      toldAt = Date.now();
      process.send?.({ phase, done, total });
    },
  });
  process.send?.({ groups }, () => process.disconnect());
});
