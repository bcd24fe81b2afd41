/*
 * Shows the team of the signed-in account with its policies, or a form to create one. useTeam
 * merges two sources: the short record in the account store, which is there at once, and the
 * fuller truth from the service, which replaces it when it arrives. Creating and leaving write
 * their outcome into that same state, so the card changes without another read. The section runs
 * both through useAccountAction, which turns their results into a busy flag and an error code for
 * the text below the card.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { TEAM_NAME_MAX } from '../../../../shared/account/teamSummary.ts';
import type { TeamResult, TeamSummary } from '../../../../shared/bridge/accountRecords.ts';
import { openWeb, signIn, useAccountState } from '../../../account/accountStore.ts';
import { bridge } from '../../../bridge/index.ts';
import { Card, CardRow, IconTile } from '../../kit/cards/index.ts';
import { UsersIcon } from '../../kit/icons/index.ts';
import { Badge, ErrorText } from '../../kit/texts/index.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import { SettingsButton, SettingsInput, SettingsPageSection } from '../shared/index.ts';
import { ActionForm } from './syncParts.tsx';
import { useAccountAction } from './useAccountAction.ts';

/**
 * Codes with the same remedy share a text. Others fall back to the generic one at the place of
 * use.
 */
const ERROR_TEXTS: Readonly<Record<string, string>> = {
  last_admin: 'settingsPage.team.errors.lastAdmin',
  conflict: 'settingsPage.team.errors.alreadyOnTeam',
  invalid_name: 'settingsPage.team.errors.invalidName',
  invalid_request: 'settingsPage.team.errors.invalidName',
  signed_out: 'settingsPage.team.errors.signedOut',
  unauthorized: 'settingsPage.team.errors.signedOut',
  network: 'settingsPage.team.errors.offline',
  timeout: 'settingsPage.team.errors.offline',
  rate_limited: 'settingsPage.team.errors.busy',
};

/**
 * One element made at load time and reused by both the create row and the team row, as it depends
 * on no props.
 */
const TILE = <IconTile icon={UsersIcon} />;

/** The team as the cloud last answered it, and until then as the account knows it. */
function useTeam() {
  const { available, signedIn, org } = useAccountState();
  // Has three meanings: undefined is no answer yet, null is an answer that there is no team, and
  // anything else is the team.
  const [loaded, setLoaded] = useState<TeamSummary | null>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: another team of the account is read anew
  useEffect(() => {
    // Forgets the earlier answer first, so the team of the previous account or organization is not
    // shown while the new one loads.
    setLoaded(undefined);
    if (!signedIn) return;
    // Guards against a late answer: after a sign-out or a change of team, the cleanup clears the
    // flag and the old reply is dropped.
    let isWanted = true;
    // A failed read leaves the state undefined, so the team known to the account stays on screen
    // and no error is raised.
    bridge.teamGet().then(
      ({ success, team = null }) => isWanted && success && setLoaded(team),
      () => undefined,
    );
    return () => {
      isWanted = false;
    };
  }, [signedIn, org?.id]);

  // Someone signed out signs in first, and the creation follows within the same click. If the
  // sign-in fails, its result is returned as it is and no team is created.
  async function create(name: string): Promise<TeamResult> {
    const account = signedIn ? { success: true } : await signIn();
    const created: TeamResult = account.success ? await bridge.teamCreate(name) : account;
    // A creation may succeed without returning the team, in which case it is read separately. Here
    // success then refers to that read.
    const { success, team = null } = created.success && !created.team ? await bridge.teamGet() : created;
    if (success) setLoaded(team);
    // Returns the outcome of the creation, not of the follow-up read, so a team that was created
    // is not reported as failed because reading it back did not work.
    return created;
  }

  async function leave(): Promise<TeamResult> {
    const left = await bridge.teamLeave();
    // Null and not undefined: with undefined, the team still named in the account store would show
    // up again.
    if (left.success) setLoaded(null);
    return left;
  }

  // Compares with undefined instead of using ??, because null is a real answer and must win over
  // the store's record.
  const team = loaded === undefined ? org : loaded;
  // The store may still name an organization after a sign-out, so the team is withheld unless
  // someone is signed in.
  return { available, signedIn, team: signedIn ? team : null, create, leave };
}

function CreateTeamRow({
  signedIn,
  isBusy,
  onCreate,
}: {
  /**
   * Changes only the label of the button, to say that signing in comes first. The sign-in itself
   * is left to create.
   */
  signedIn: boolean;
  isBusy: boolean;
  onCreate(name: string): void;
}) {
  const { t } = useTranslation();
  // Kept as typed and trimmed only on submit, so spaces can be entered between words. A name of
  // spaces alone keeps the button off.
  const [name, setName] = useState('');
  return (
    <CardRow
      id="team-create"
      lead={TILE}
      title={t('settingsPage.team.create.title')}
      description={t('settingsView.account.teamCreateDescription')}
    >
      <ActionForm onSubmit={() => onCreate(name.trim())}>
        <SettingsInput
          className="w-36"
          dir="auto"
          maxLength={TEAM_NAME_MAX}
          placeholder={t('settingsPage.team.create.name')}
          aria-label={t('settingsPage.team.create.name')}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
        <SettingsButton type="submit" busy={isBusy} disabled={name.trim() === ''}>
          {t(signedIn ? 'settingsView.account.teamCreate' : 'settingsPage.team.create.signInAction')}
        </SettingsButton>
      </ActionForm>
    </CardRow>
  );
}

interface TeamRowsProps {
  team: TeamSummary;
  isBusy: boolean;
  /**
   * Offered to admins only, as the button is not rendered for other roles.
   */
  onManage(): void;
  onLeave(): void;
}

function TeamRows({ team: { name, role, policy }, isBusy, onManage, onLeave }: TeamRowsProps) {
  const { t } = useTranslation();
  const { confirm } = useSettingsNavigation();
  // Leaving goes through a dialog, and onLeave runs only once that is confirmed.
  const askToLeave = () =>
    confirm({
      title: t('settingsPage.team.leave.confirmTitle', { name }),
      description: t('settingsPage.team.leave.confirmDescription'),
      confirmText: t('settingsPage.team.leave.action'),
      variant: 'destructive',
      onConfirm: onLeave,
    });
  // The name is isolated with bdi, so one written right to left does not upset the order of the
  // badge beside it.
  const title = (
    <span className="flex items-center gap-2">
      <bdi className="truncate">{name}</bdi>
      <Badge>{t('settingsPage.team.badge')}</Badge>
    </span>
  );
  // Null retention has its own text, while 0 would still go to the counted one. The consent value
  // forms part of the text key, so each possible value needs a translation.
  const policyLines = (
    <>
      <p>{t(`settingsPage.team.policy.consent.${policy.consent}`)}</p>
      <p>
        {policy.retentionDays === null
          ? t('settingsPage.team.policy.retentionNone')
          : t('settingsPage.team.policy.retention', { count: policy.retentionDays })}
      </p>
    </>
  );

  return (
    <>
      <CardRow
        id="team-name"
        lead={TILE}
        title={title}
        description={t(role === 'admin' ? 'settingsPage.team.admin' : 'settingsPage.team.member')}
      >
        {role === 'admin' && (
          <SettingsButton disabled={isBusy} onClick={onManage}>
            {t('settingsPage.team.manage')}
          </SettingsButton>
        )}
      </CardRow>
      <CardRow id="team-policy" title={t('settingsPage.team.policy.title')} description={policyLines} />
      <CardRow
        id="team-leave"
        title={t('settingsPage.team.leave.action')}
        description={t('settingsView.account.teamLeaveDescription')}
      >
        <SettingsButton variant="danger" disabled={isBusy} onClick={askToLeave}>
          {t('settingsView.account.teamLeaveAction')}
        </SettingsButton>
      </CardRow>
    </>
  );
}

/** Only shows the team's policies. Members, roles and the policies themselves are managed on its web page. */
export function TeamSection() {
  const { t } = useTranslation();
  const { available, signedIn, team, create, leave } = useTeam();
  // One state for all three actions: while any of them runs, the buttons of the rows are blocked
  // together, and the error shown is that of the shared state.
  const { isBusy, errorCode, run } = useAccountAction<'create' | 'leave' | 'manage'>();
  // Hides the whole section where accounts are unavailable. It has to follow the hooks, which must
  // run on every render.
  if (!available) return null;

  // A missing team covers two cases, signed out and signed in without one, and the create row
  // serves both. The name limit is passed to every error text, though only some may mention it.
  return (
    <SettingsPageSection id="team" label={t('settingsPage.team.title')}>
      <Card>
        {team ? (
          <TeamRows
            team={team}
            isBusy={isBusy}
            onManage={() => run('manage', () => openWeb('/team'))}
            onLeave={() => run('leave', leave)}
          />
        ) : (
          <CreateTeamRow
            signedIn={signedIn}
            isBusy={isBusy}
            onCreate={(name) => run('create', () => create(name))}
          />
        )}
      </Card>
      {errorCode && (
        <ErrorText>
          {t(ERROR_TEXTS[errorCode] ?? 'settingsPage.team.errors.generic', { max: TEAM_NAME_MAX })}
        </ErrorText>
      )}
    </SettingsPageSection>
  );
}
