/*
 * Draws one voice cluster as a card in which the user listens to samples, types or picks a name,
 * and confirms, splits or skips the voice. The card selects its share of the review store and
 * hands the draft down to the fields. What the user does goes back as a dispatch or a call on the
 * review, and the changed store then redraws the card. Samples follow the separate playback store,
 * so playing a sample does not by itself redraw the name fields.
 */
import { memo, useId, useState } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/shallow';
import type { VoiceCluster } from '../../../../shared/bridge/speakerRecords.ts';
import { isAddressOrNone } from '../../../meetings/speakerChoices.ts';
import { draftFor, inviteeOptions, sampleKey, type VoiceDraft } from '../../../voices/voiceDirectoryModel.ts';
import type { VoiceReview } from '../../../voices/voiceReview.ts';
import { evidenceLine } from '../../../voices/voiceTexts.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button, Input, Label } from '../../kit/controls/index.ts';
import { CheckIcon, ChevronDownIcon } from '../../kit/icons/index.ts';
import { Popover, PopoverTrigger } from '../../kit/menus/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { KbdChip, Spinner } from '../../kit/page/index.ts';
import { WarningText } from '../../kit/texts/index.ts';
import { SpeakerNamePicker, SpeakerPickerContent } from '../../meeting/speakers/SpeakerNamePicker.tsx';
import { SamplePlayButton } from './SamplePlayButton.tsx';
import { useVoiceWords } from './useVoiceWords.ts';
import { VoiceMembers } from './VoiceMembers.tsx';

interface CardProps {
  review: VoiceReview;
  card: VoiceCluster;
}

/**
 * Shared by the cards without exclusions. The shallow comparison in the card's selector compares
 * this field by identity, so a fresh empty array at each read would look like a change every time
 * and keep the card redrawing.
 */
const NONE: readonly string[] = [];

function Samples({ review, card, isActive }: CardProps & { isActive: boolean }) {
  const { t, titleOf, dates } = useVoiceWords();
  // The test looks for the card's id anywhere within the playing key, so one note below the grid
  // serves the card as a whole instead of one note per button.
  const isUnavailable = useStore(
    review.playback.store,
    (state) => state?.unavailable && state.key.includes(card.id),
  );
  return (
    <>
      <div className="grid @xl:grid-cols-3 grid-cols-1 gap-2 empty:hidden">
        {card.samples.map((sample, index) => {
          // People count from 1 and the code from 0: the first sample is labelled and chipped 1,
          // while its key and the call to playSample take index 0.
          const values = { n: index + 1, title: titleOf(sample) };
          return (
            <SamplePlayButton
              key={`${sample.noteId}:${sample.start}`}
              variant="outline"
              className="h-12 justify-start gap-2.5 px-3 text-start"
              playback={review.playback}
              playKey={sampleKey(card.id, index)}
              playLabel={t('voices.sample.play', values)}
              stopLabel={t('voices.sample.stop', values)}
              onClick={() => review.playSample(card, index)}
            >
              <span className="grid min-w-0 flex-1 justify-items-start">
                <bdi className="max-w-full truncate">{values.title}</bdi>
                <span className="kit-note font-normal">{dates(sample.date)}</span>
              </span>
              {isActive && <KbdChip className="@max-xl:hidden">{values.n}</KbdChip>}
            </SamplePlayButton>
          );
        })}
      </div>
      {isUnavailable && (
        <p role="status" className="kit-note">
          {t('voices.sample.unavailable')}
        </p>
      )}
    </>
  );
}

/**
 * The open state is held here because choosing a person has to close the popover from code. The
 * data-voice-picker mark on the content is what the list's key handler searches for to tell that a
 * key was pressed inside the picker, so the two must change together.
 */
function PersonPicker({ review, card }: CardProps) {
  const { t } = useVoiceWords();
  const [isOpen, setOpen] = useState(false);
  const profiles = useStore(review.store, (state) => state.profiles);
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button variant="outline">
          {t('voices.choose')}
          <ChevronDownIcon size={14} />
        </Button>
      </PopoverTrigger>
      <SpeakerPickerContent data-voice-picker align="end" aria-label={t('voices.choose')}>
        <SpeakerNamePicker
          speakerProfiles={profiles}
          participants={inviteeOptions(card).map((invitee) => ({
            ...invitee,
            responseStatus: null,
            self: false,
          }))}
          onChoose={({ name, email, profileId }) => {
            // Name, address and profile go in one patch, so the draft never pairs the new name
            // with the previous person's address. Someone without an address sets an empty string,
            // which also keeps the email input controlled.
            review.dispatch({ type: 'draft', id: card.id, patch: { name, email: email ?? '', profileId } });
            setOpen(false);
          }}
        />
      </SpeakerPickerContent>
    </Popover>
  );
}

/**
 * Both inputs are controlled by the draft in the store. The name goes through typeName and the
 * email is patched directly, so a change to how names are handled does not reach the email field.
 */
function NameFields({ review, card, draft }: CardProps & { draft: VoiceDraft }) {
  const { t, list, number } = useVoiceWords();
  // Many cards stand on the page at once, so the labels and the evidence line need ids that differ
  // from card to card.
  const id = useId();
  return (
    <div className="flex flex-wrap items-end gap-2">
      <div className="grid flex-1 basis-40 gap-1.5">
        <Label htmlFor={`${id}-name`}>{t('voices.name.label')}</Label>
        <Input
          id={`${id}-name`}
          dir="auto"
          autoComplete="off"
          aria-describedby={`${id}-evidence`}
          placeholder={t('voices.name.placeholder')}
          value={draft.name}
          onChange={({ target }) => review.typeName(card, target.value)}
        />
      </div>
      <div className="grid flex-1 basis-40 gap-1.5">
        <Label htmlFor={`${id}-email`}>{t('voices.email.label')}</Label>
        <Input
          id={`${id}-email`}
          type="email"
          dir="ltr"
          aria-invalid={!isAddressOrNone(draft.email)}
          autoComplete="off"
          placeholder={t('voices.email.placeholder')}
          value={draft.email}
          onChange={({ target }) =>
            review.dispatch({ type: 'draft', id: card.id, patch: { email: target.value } })
          }
        />
      </div>
      <PersonPicker review={review} card={card} />
      <p id={`${id}-evidence`} className="kit-note w-full">
        {evidenceLine(card, t, list, number)}
      </p>
    </div>
  );
}

/** It reads only its own share of the review, so that typing on one card draws no other. */
export const VoiceClusterCard = memo(({ review, card, position }: CardProps & { position: number }) => {
  const { t, counted, number, duration, dates } = useVoiceWords();
  const { id, members } = card;
  const headingId = useId();
  // The selector builds a new object at each call, and useShallow compares it field by field. That
  // is why the draft is spread flat: its name and email are compared by value, whereas a nested
  // draft object could differ at each read. What is left after the named fields is gathered into
  // draft again for NameFields.
  const { isActive, isBusy, isOpen, excluded, ...draft } = useStore(
    review.store,
    useShallow((state) => ({
      ...draftFor(state, card),
      isActive: state.activeId === id,
      isBusy: state.busyId === id,
      isOpen: state.membersOpenId === id,
      excluded: state.excluded[id] ?? NONE,
    })),
  );
  // With 5 members and 2 unticked this is 3, and the confirm button then names that count. At 0
  // there is nobody left to name, and the button is disabled. The subtraction counts on excluded
  // holding just keys of this card's members, without duplicates.
  const included = members.length - excluded.length;
  // Empty entries are filtered out before joining, so that no separator is left dangling.
  const facts = [
    t('voices.meta.meetings', counted(card.meetingCount)),
    duration(card.talkSeconds),
    dates(card.firstDate, card.lastDate),
  ];
  // Used for two events. Focus bubbles in React, so entering any field of the card activates it,
  // and mouse down covers presses that move no focus.
  const activate = () => review.dispatch({ type: 'focus', id });
  // The tabIndex of -1 lets the list focus the section from code without adding a stop to the Tab
  // order. Confirm is disabled for what the user has to settle first: a name that is blank after
  // trimming, such as two spaces, no included member, or an email that is neither empty nor an
  // address. Being busy sets aria-disabled instead.
  return (
    <section
      tabIndex={-1}
      aria-labelledby={headingId}
      className={classNames(
        'kit-card flex scroll-my-6 flex-col gap-3.5 p-5 outline-none',
        isActive && 'border-(--kit-focus) shadow-(--kit-shadow-low)',
      )}
      onFocus={activate}
      onMouseDown={activate}
    >
      <div className="flex flex-wrap items-baseline gap-x-3">
        <h2 id={headingId} className="font-display text-[21px]/7">
          {t('voices.card.heading', { n: number(position) })}
        </h2>
        <p className="kit-note">{facts.filter(Boolean).join(' · ')}</p>
      </div>
      {card.lowCohesion && <WarningText>{t('voices.warning')}</WarningText>}
      <Samples review={review} card={card} isActive={isActive} />
      <NameFields review={review} card={card} draft={draft} />
      <div className="flex flex-wrap gap-2">
        {/* A button that is really disabled would drop the focus, which a refused write should find in place */}
        <Button
          aria-disabled={isBusy}
          disabled={!draft.name.trim() || included === 0 || !isAddressOrNone(draft.email)}
          onClick={onFirstClick(() => review.confirm(card))}
        >
          {isBusy ? <Spinner size={14} /> : <CheckIcon size={14} />}
          {excluded.length > 0 ? t('voices.members.confirm', counted(included)) : t('voices.confirm')}
          {isActive && (
            <KbdChip variant="ghost" className="border-current/30 text-current">
              ↵
            </KbdChip>
          )}
        </Button>
        {members.length > 1 && (
          <Button
            variant="outline"
            aria-expanded={isOpen}
            onClick={() => review.dispatch({ type: 'toggleMembers', id })}
          >
            {t('voices.notSame')}
          </Button>
        )}
        <Button variant="ghost" aria-disabled={isBusy} onClick={onFirstClick(() => review.skip(card))}>
          {t('voices.skip')}
        </Button>
      </div>
      {isOpen && <VoiceMembers review={review} card={card} excluded={excluded} isBusy={isBusy} />}
    </section>
  );
});
