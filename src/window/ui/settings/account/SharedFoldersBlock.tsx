/*
 * Shows the folders shared with a team, invitations to open one, and warnings about teammates
 * whose key has changed. The shared status comes from the parent, while two pieces of local state
 * track the list of safety numbers and the key change being compared. Accepting a changed key
 * takes two steps: the first only reveals the number, and the second sends it to the service.
 * Calls to the service go through the shared run, so they join the busy flag of the whole sync
 * section.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SyncSharedStatus, SyncTeamKey } from '../../../../shared/bridge/accountRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { CardRow, IconTile } from '../../kit/cards/index.ts';
import { FolderIcon } from '../../kit/icons/index.ts';
import { ErrorText, TextLink, WarningText } from '../../kit/texts/index.ts';
import { SettingsButton } from '../shared/index.ts';
import { BlockHeading, CodeText, SyncBlock } from './syncParts.tsx';
import type { SyncActions } from './useSyncActions.ts';

/**
 * The 'changed' field is dropped because an entry in this list already stands for a key that has
 * changed.
 */
interface KeyChangeProps {
  change: Omit<SyncTeamKey, 'changed'>;
  isCompared: boolean;
  isBusy: boolean;
  /**
   * Takes the user whose number is to be compared, or null to close the comparison.
   */
  onCompare(userId: string | null): void;
  onMatch(): void;
}

/**
 * Has two faces: a warning with one button, then the safety number with a choice to cancel or
 * confirm. Cancel stays enabled while busy, as it only changes local state and asks nothing of the
 * service.
 */
function KeyChange({ change, isCompared, isBusy, onCompare, onMatch }: KeyChangeProps) {
  const { t } = useTranslation();
  const name = change.name ?? t('settingsPage.sync.shared.teammate');
  return (
    <SyncBlock>
      <div role="alert">
        <WarningText className="font-medium">
          {t('settingsPage.sync.shared.keyChanged', { name })}
        </WarningText>
        <p className="kit-note mt-1">{t('settingsPage.sync.shared.keyChangedDescription')}</p>
      </div>
      {isCompared ? (
        <>
          <p className="text-xs">{t('settingsPage.sync.shared.compare', { name })}</p>
          <CodeText>{change.safetyNumber}</CodeText>
          <div className="flex gap-2">
            <SettingsButton onClick={() => onCompare(null)}>{t('common.cancel')}</SettingsButton>
            <SettingsButton variant="primary" disabled={isBusy} onClick={onMatch}>
              {t('settingsPage.sync.shared.theyMatch')}
            </SettingsButton>
          </div>
        </>
      ) : (
        <SettingsButton disabled={isBusy} onClick={() => onCompare(change.userId)}>
          {t('settingsPage.sync.shared.trust')}
        </SettingsButton>
      )}
    </SyncBlock>
  );
}

/**
 * An empty list is a valid answer and gets its own text, so the reader does not take it for a list
 * that is still loading.
 */
function SafetyNumbers({ members }: { members: readonly SyncTeamKey[] }) {
  const { t } = useTranslation();
  return (
    <SyncBlock>
      <BlockHeading
        title={t('settingsPage.sync.shared.safetyNumbers')}
        description={t('settingsPage.sync.shared.safetyNumbersDescription')}
      />
      {members.length === 0 && <p className="text-xs">{t('settingsPage.sync.shared.noKeys')}</p>}
      {members.map(({ userId, name, safetyNumber }) => (
        <div key={userId}>
          <p className="mb-1 font-medium text-xs">{name ?? t('settingsPage.sync.shared.teammate')}</p>
          <CodeText>{safetyNumber}</CodeText>
        </div>
      ))}
    </SyncBlock>
  );
}

export function SharedFoldersBlock({ shared, actions }: { shared: SyncSharedStatus; actions: SyncActions }) {
  // Both lists may be absent from the status. Defaulting them to empty lets the rows and the count
  // below do without checks.
  const { teamName, count, waitingForKey, error, invitations = [], keyChanges = [] } = shared;
  const { isBusy, run } = actions;
  const { t } = useTranslation();
  // Null means the numbers have not been asked for, and only then is the link that loads them
  // shown. An empty array means they were loaded and there are none.
  const [members, setMembers] = useState<SyncTeamKey[] | null>(null);
  // One id for all warnings, so at most one comparison is open. Starting another closes the first.
  const [comparedId, setComparedId] = useState<string | null>(null);

  async function showNumbers(): Promise<void> {
    const result = await run(bridge.syncListTeamKeys);
    // The result can be missing, hence the optional chaining. Without a success the list stays
    // null and the link remains for another try.
    if (result?.success) setMembers(result.members ?? []);
  }

  // Passes on the very number that was on screen, so what the user confirmed is what the service
  // is asked to trust.
  async function trust(userId: string, safetyNumber: string): Promise<void> {
    // Closes the comparison before the call, so the confirm button is gone while the request runs.
    setComparedId(null);
    await run(() => bridge.syncTrustMemberKey(userId, safetyNumber));
    // The loaded list may predate the change of trust, so it is dropped and the link to read it
    // afresh comes back.
    setMembers(null);
  }

  // Folders still waiting as invitations count as shared too: with 2 in count and 1 invitation,
  // the text says 3. Without a team name a text that needs none is chosen.
  const description = (
    <>
      <p>
        {t(teamName ? 'settingsPage.sync.shared.withTeam' : 'settingsPage.sync.shared.withYourTeam', {
          team: teamName,
          count: count + invitations.length,
        })}
      </p>
      <p>{t('settingsPage.sync.shared.hint')}</p>
      {waitingForKey > 0 && <p>{t('settingsPage.sync.shared.waitingForKey', { count: waitingForKey })}</p>}
      {error && <ErrorText className="mt-1">{t('settingsPage.sync.shared.failed')}</ErrorText>}
    </>
  );

  return (
    <>
      <CardRow
        id="shared-folders"
        lead={<IconTile icon={FolderIcon} />}
        title={t('settingsPage.sync.shared.title')}
        description={description}
      >
        {!members && (
          <TextLink disabled={isBusy} onClick={showNumbers}>
            {t('settingsPage.sync.shared.safetyNumbers')}
          </TextLink>
        )}
      </CardRow>
      {invitations.map(({ spaceId, name }) => (
        <CardRow
          key={spaceId}
          id={`invitation-${spaceId}`}
          title={t('settingsPage.sync.shared.invitation', { folder: name })}
        >
          <SettingsButton disabled={isBusy} onClick={() => run(() => bridge.syncOpenSharedFolder(spaceId))}>
            {t('settingsPage.sync.shared.openFolder')}
          </SettingsButton>
        </CardRow>
      ))}
      {keyChanges.map((change) => (
        <KeyChange
          key={change.userId}
          change={change}
          isCompared={comparedId === change.userId}
          isBusy={isBusy}
          onCompare={setComparedId}
          onMatch={() => trust(change.userId, change.safetyNumber)}
        />
      ))}
      {members && <SafetyNumbers members={members} />}
    </>
  );
}
