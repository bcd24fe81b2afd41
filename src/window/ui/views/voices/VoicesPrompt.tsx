/*
 * Tells the user how many voices recur across meetings and offers a button to the Voices page. The
 * prompt is a callout that can be dismissed, while the summary row is a plain line that shows
 * whenever a voice recurs. Both word their message through the same sentence component.
 */
import { useState } from 'react';
import type { VoiceDirectoryTotals } from '../../../../shared/bridge/speakerRecords.ts';
import { readPreference, writePreference } from '../../../preferences.ts';
import { useVoiceDirectorySummary } from '../../../voices/useVoiceDirectorySummary.ts';
import { Button } from '../../kit/controls/index.ts';
import { UsersIcon } from '../../kit/icons/index.ts';
import { Callout } from '../../kit/page/index.ts';
import { openVoices } from '../../settings/settingsNavigation.ts';
import { useVoiceWords } from './useVoiceWords.ts';

/**
 * Holds the number of recurring voices at the time of dismissal, not a date.
 */
const DISMISSED_AT = 'voicesPromptDismissedAt';

function RecurringSentence({ summary }: { summary: VoiceDirectoryTotals }) {
  const { t, counted } = useVoiceWords();
  // Two counts need two plural forms, so the part about the meetings is translated first and then
  // set into the sentence.
  return t('voices.prompt.title', {
    ...counted(summary.recurring),
    across: t('voices.across', counted(summary.recurringMeetings)),
  });
}

/** Once dismissed, it comes back only when more voices recur than did then. */
export function VoicesPrompt({ className }: { className?: string }) {
  const { t } = useVoiceWords();
  const summary = useVoiceDirectorySummary();
  // A missing or unreadable preference becomes 0, so that the first recurring voice is enough to
  // show the prompt.
  const [dismissedAt, setDismissedAt] = useState(() => Number(readPreference(DISMISSED_AT)) || 0);
  // After a dismissal at 4 voices, 3 or 4 keep it hidden and 5 bring it back.
  if (!summary?.recurring || summary.recurring <= dismissedAt) return null;
  return (
    <div className={className}>
      <Callout
        icon={UsersIcon}
        title={<RecurringSentence summary={summary} />}
        dismissLabel={t('voices.prompt.dismiss')}
        onDismiss={() => {
          // The state hides the prompt at once, and the preference keeps it hidden when it is
          // mounted again.
          setDismissedAt(summary.recurring);
          writePreference(DISMISSED_AT, summary.recurring);
        }}
        actions={
          <Button variant="outline" size="sm" onClick={openVoices}>
            {t('voices.prompt.action')}
          </Button>
        }
      >
        {t('voices.prompt.body')}
      </Callout>
    </div>
  );
}

export function VoicesSummaryRow({ summary }: { summary: VoiceDirectoryTotals }) {
  const { t } = useVoiceWords();
  if (summary.recurring === 0) return null;
  return (
    <div className="flex items-center gap-2.5">
      <UsersIcon size={15} className="flex-none text-muted-foreground" />
      <p className="flex-1">
        <RecurringSentence summary={summary} />
      </p>
      <Button size="sm" variant="outline" onClick={openVoices}>
        {t('voices.prompt.action')}
      </Button>
    </div>
  );
}
