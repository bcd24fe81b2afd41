/*
 * Lists the meetings of one voice with a checkbox and, where there is a clip, a play button for
 * each. Ticks are not kept here: a change is dispatched to the review, and the new list of
 * excluded keys comes back through the card. The split button hands the card to the review, which
 * already knows what was unticked.
 */
import type { VoiceCluster } from '../../../../shared/bridge/speakerRecords.ts';
import { memberKey, memberSampleKey } from '../../../voices/voiceDirectoryModel.ts';
import type { VoiceReview } from '../../../voices/voiceReview.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button, Checkbox } from '../../kit/controls/index.ts';
import { SamplePlayButton } from './SamplePlayButton.tsx';
import { useVoiceWords } from './useVoiceWords.ts';

interface VoiceMembersProps {
  review: VoiceReview;
  card: VoiceCluster;
  /** The keys of the unticked ones. */
  excluded: readonly string[];
  /**
   * Marks the split button with aria-disabled, which unlike disabled lets it keep the focus.
   */
  isBusy: boolean;
}

/** Every meeting that the voice was heard in, to be listened to and taken out. */
export function VoiceMembers({ review, card, excluded, isBusy }: VoiceMembersProps) {
  const { t, titleOf, dates, duration } = useVoiceWords();
  // Splitting needs members on both sides. Of 4 meetings, 1 to 3 may be unticked; with 0 there is
  // nothing to part, and with 4 nothing would stay behind, so the button is disabled.
  return (
    <div className="flex flex-col gap-2 border-border-subtle border-t pt-3">
      <p className="kit-note">{t('voices.members.hint')}</p>
      <ul className="kit-scroll max-h-64">
        {card.members.map((member) => {
          // The first key identifies the member in the excluded list and in React, the second its
          // clip in the playback store. Mixing them up would break the ticks or the play state.
          const [key, playKey, title] = [
            memberKey(member),
            memberSampleKey(card.id, member),
            titleOf(member),
          ];
          // The store lists what is left out, so a member is ticked until its key appears there.
          const isIncluded = !excluded.includes(key);
          // A constant of its own keeps the null check valid inside the click handler, which runs
          // later.
          const { clip } = member;
          return (
            <li key={key} className="flex items-center gap-2 px-1">
              {/* biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is the control */}
              <label className="flex min-w-0 flex-1 items-center gap-3 py-1.5">
                <Checkbox
                  aria-label={t('voices.members.include', { title })}
                  checked={isIncluded}
                  onChange={() => review.dispatch({ type: 'toggleMember', id: card.id, key })}
                />
                <span className="grid min-w-0 justify-items-start">
                  <bdi
                    className={classNames(
                      'max-w-full truncate',
                      !isIncluded && 'text-muted-foreground line-through',
                    )}
                  >
                    {title}
                  </bdi>
                  <span className="kit-note">
                    {[dates(member.date), duration(member.talkSeconds)].filter(Boolean).join(' · ')}
                  </span>
                </span>
              </label>
              {clip && (
                <SamplePlayButton
                  variant="ghost"
                  size="icon"
                  playback={review.playback}
                  playKey={playKey}
                  playLabel={t('voices.members.play', { title })}
                  stopLabel={t('voices.members.stop', { title })}
                  onClick={() => review.playback.toggle(playKey, member.noteId, clip)}
                />
              )}
            </li>
          );
        })}
      </ul>
      <Button
        size="sm"
        variant="outline"
        className="self-start"
        aria-disabled={isBusy}
        disabled={excluded.length === 0 || excluded.length === card.members.length}
        onClick={() => review.split(card)}
      >
        {t('voices.members.split')}
      </Button>
    </div>
  );
}
