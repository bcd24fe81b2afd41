/*
 * Holds the sync part of the account page and picks one of six faces for it: unavailable, setup,
 * recovery, unlock, waiting or active. The state of the service decides on the face, so a button
 * here never switches it directly; it asks the service through run, and the new status brings the
 * next face. Each face gets the same actions object with the busy flag, the last error and the
 * calls that ask before deleting or turning off. What a user types lives inside a face and is gone
 * once another one takes over.
 */
import { useEffect, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { syncViewState, useSyncStatus } from '../../../account/syncStatus.ts';
import { bridge } from '../../../bridge/index.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { useCopyFeedback } from '../../kit/clipboard/useCopyFeedback.ts';
import { SuccessNote, TextLink } from '../../kit/texts/index.ts';
import { SettingsButton, SettingsCardSection, SettingsCodeInput } from '../shared/index.ts';
import { ActiveSync } from './ActiveSync.tsx';
import { ActionForm, CodeText, SYNC_TILE, SyncBlock, SyncErrorLine } from './syncParts.tsx';
import { type SyncActions, useSyncActions } from './useSyncActions.ts';

/**
 * Milliseconds for which the copy button reads "copied" before its normal label returns.
 */
const COPIED_MS = 2000;

/**
 * Takes no props, although the section hands the actions to every face: with sync unavailable
 * there is nothing to run, only a reason to show.
 */
function Unavailable() {
  const { t } = useTranslation();
  const { error } = useSyncStatus();
  return (
    <>
      <CardRow
        id="sync-off"
        lead={SYNC_TILE}
        title={t('settingsPage.sync.offTitle')}
        description={t('settingsPage.sync.offDescription')}
      />
      <SyncBlock>
        <SyncErrorLine error={error} />
      </SyncBlock>
    </>
  );
}

/**
 * An error of the user's own action comes before the one in the sync status, so the line answers
 * the click that was just made.
 */
function Setup({ isBusy, error, run }: SyncActions) {
  const { t } = useTranslation();
  const status = useSyncStatus();
  return (
    <>
      <CardRow
        id="sync-setup"
        lead={SYNC_TILE}
        title={t('settingsPage.sync.setup.title')}
        description={t('settingsPage.sync.setup.description')}
      >
        <SettingsButton variant="primary" busy={isBusy} onClick={() => run(bridge.syncEnable)}>
          {t('settingsPage.sync.setup.title')}
        </SettingsButton>
      </CardRow>
      <SyncBlock>
        <SyncErrorLine error={error ?? status.error} />
      </SyncBlock>
    </>
  );
}

/** The service answers the same key until it is confirmed. The page holds it only while it shows it. */
function RecoveryKey({ run }: Pick<SyncActions, 'run'>) {
  const { t } = useTranslation();
  // Kept in component state alone, so the key leaves with this component. Empty means not received
  // yet.
  const [key, setKey] = useState('');
  const [isSaved, setSaved] = useState(false);
  const { copied, copy } = useCopyFeedback(key, { resetMs: COPIED_MS });
  // Asks for the key once per mount by calling syncEnable again, which is the same call that the
  // setup button makes. If it fails, the key stays empty and this part shows nothing, while the
  // confirmation form around it remains.
  useEffect(() => {
    bridge.syncEnable().then(
      ({ recoveryKey = '' }) => setKey(recoveryKey),
      () => undefined,
    );
  }, []);
  // Comes after the hooks, whose order has to stay the same once the key arrives.
  if (!key) return null;

  // Only an explicit success shows the saved note. A missing result or a failure counts as not
  // saved, and takes back the note of an earlier attempt.
  const save = async () => setSaved((await run(bridge.syncSaveRecoveryKey))?.success === true);
  return (
    <>
      <CodeText>{key}</CodeText>
      <div className="flex items-center gap-2">
        <SettingsButton onClick={copy}>
          {t(copied ? 'common.copied' : 'settingsPage.sync.recovery.copy')}
        </SettingsButton>
        <SettingsButton onClick={save}>{t('settingsPage.sync.recovery.save')}</SettingsButton>
        {isSaved && <SuccessNote>{t('settingsPage.sync.recovery.saved')}</SuccessNote>}
      </div>
    </>
  );
}

/** Some paste the whole key. */
const lastGroupOf = (typed: string): string => typed.trim().split('-').at(-1) ?? '';

function Recovery({ isBusy, error, run }: SyncActions) {
  const { t } = useTranslation();
  // Holds the last group only, as each change passes through lastGroupOf. Pasting 'AAAA-BBBB-CCCC'
  // leaves 'CCCC' in the field, and a text ending in a hyphen leaves it empty, which keeps the
  // finish button off.
  const [typed, setTyped] = useState('');
  // A generated id ties the label to its input without the risk of clashing with another element
  // on the page.
  const inputId = useId();
  return (
    <>
      <CardRow
        id="sync-recovery"
        lead={SYNC_TILE}
        title={t('settingsPage.sync.recovery.title')}
        description={t('settingsPage.sync.recovery.description')}
      />
      <SyncBlock>
        <RecoveryKey run={run} />
        <label htmlFor={inputId} className="-mb-1.5 mt-1 font-medium text-xs">
          {t('settingsPage.sync.recovery.confirm')}
        </label>
        <ActionForm onSubmit={() => run(() => bridge.syncConfirmRecoverySaved(typed))}>
          <SettingsCodeInput
            id={inputId}
            className="w-28"
            placeholder={t('settingsPage.sync.recovery.placeholder')}
            value={typed}
            onChange={(event) => setTyped(lastGroupOf(event.target.value))}
          />
          <SettingsButton type="submit" variant="primary" disabled={isBusy || typed === ''}>
            {t('settingsPage.sync.recovery.finish')}
          </SettingsButton>
        </ActionForm>
        <SyncErrorLine error={error} />
      </SyncBlock>
    </>
  );
}

/**
 * The way on for someone who can neither enter the key nor have the device approved. It starts the
 * same confirmation as the delete button of active sync.
 */
function LostKeyLink({ isBusy, askToDelete }: SyncActions) {
  const { t } = useTranslation();
  return (
    <TextLink disabled={isBusy} onClick={askToDelete}>
      {t('settingsPage.sync.lostKey')}
    </TextLink>
  );
}

/**
 * Offers two ways in: typing the recovery key, or asking another device for approval. The second
 * stays available while the key form is open.
 */
function Unlock(actions: SyncActions) {
  const { isBusy, error, run } = actions;
  const { t } = useTranslation();
  const status = useSyncStatus();
  /** Null while the form is closed. */
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <>
      <CardRow
        id="sync-unlock"
        lead={SYNC_TILE}
        title={t('settingsPage.sync.unlock.title')}
        description={t('settingsPage.sync.unlock.description')}
      />
      <SyncBlock>
        <div className="flex flex-wrap gap-2">
          <SettingsButton disabled={isBusy} onClick={() => setTyped(typed ?? '')}>
            {t('settingsPage.sync.unlock.enterKey')}
          </SettingsButton>
          <SettingsButton variant="primary" disabled={isBusy} onClick={() => run(bridge.syncRequestApproval)}>
            {t('settingsPage.sync.unlock.approve')}
          </SettingsButton>
        </div>
        {typed !== null && (
          <ActionForm onSubmit={() => run(() => bridge.syncUnlockWithRecovery(typed))}>
            <SettingsCodeInput
              autoFocus
              className="font-mono"
              placeholder="ORVANE-XXXX-XXXX-…"
              aria-label={t('settingsPage.sync.unlock.enterKey')}
              value={typed}
              onChange={(event) => setTyped(event.target.value)}
            />
            <SettingsButton type="submit" disabled={isBusy || typed === ''}>
              {t('settingsPage.sync.unlock.action')}
            </SettingsButton>
          </ActionForm>
        )}
        <SyncErrorLine error={error ?? status.error} />
        <LostKeyLink {...actions} />
      </SyncBlock>
    </>
  );
}

function Waiting(actions: SyncActions) {
  const { t } = useTranslation();
  // Supplies the pairing code to be shown in large type, along with the service's own error. That
  // error has its own line beside the one of the last action.
  const status = useSyncStatus();
  return (
    <>
      <CardRow
        id="sync-waiting"
        lead={SYNC_TILE}
        title={t('settingsPage.sync.waiting.title')}
        description={t('settingsPage.sync.waiting.description')}
      >
        <SettingsButton disabled={actions.isBusy} onClick={() => actions.run(bridge.syncCancelApproval)}>
          {t('common.cancel')}
        </SettingsButton>
      </CardRow>
      <SyncBlock>
        <CodeText className="text-xl tracking-[0.14em]">{status.pairingCode}</CodeText>
        <SyncErrorLine error={status.error} />
        <SyncErrorLine error={actions.error} />
        <LostKeyLink {...actions} />
      </SyncBlock>
    </>
  );
}

/**
 * The keys must cover every state that syncViewState can return, because the result is used as an
 * index with no fallback.
 */
const FACES = {
  unavailable: Unavailable,
  setup: Setup,
  recovery: Recovery,
  unlock: Unlock,
  waiting: Waiting,
  active: ActiveSync,
};

/** The service decides where sync stands; this shows the face that belongs to it. */
export function SyncSection() {
  const { t } = useTranslation();
  // Another state gives another component type, so React unmounts the old face and drops its local
  // state.
  const Face = FACES[syncViewState(useSyncStatus())];
  // Called here and not in the faces, so the hook stays mounted while one face gives way to the
  // next.
  const actions = useSyncActions();
  return (
    <SettingsCardSection id="sync" label={t('settingsPage.sync.title')} meta={t('settingsView.sync.meta')}>
      <Face {...actions} />
    </SettingsCardSection>
  );
}
