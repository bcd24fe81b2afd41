import { expect, onTestFinished } from 'vitest';
import { StandInCloud } from '../../../../tests/servers/cloud/standInCloud.ts';
import { type DeviceOptions, TestClock, TestDevice } from './testDevice.ts';

export const ADA = 'ada@example.org';
export const BEN = 'ben@example.org';
export const CY = 'cy@example.org';

/** One cloud and any number of devices, for one test. */
export function syncTestBed() {
  const cloud = new StandInCloud();
  const clock = new TestClock();
  const recoveryKeys = new Map<string, string>();

  function signedIn(email = ADA, options: DeviceOptions = {}): Promise<TestDevice> {
    const device = new TestDevice(cloud, { clock, ...options });
    onTestFinished(() => device.remove());
    return device.signIn(email);
  }

  /** As the first of its owner's, or by the recovery key. */
  async function join(device: TestDevice): Promise<TestDevice> {
    const email = device.account.getState().user?.email ?? '';
    const recoveryKey = recoveryKeys.get(email);
    if (recoveryKey) await device.bridge.syncUnlockWithRecovery(recoveryKey);
    else recoveryKeys.set(email, await device.turnSyncOn());
    await device.sync();
    return device;
  }

  const syncing = async (email = ADA, options: DeviceOptions = {}) => join(await signedIn(email, options));

  async function foundTeam(admin: TestDevice, ...emails: string[]) {
    await admin.bridge.teamCreate('Acme');
    for (const email of emails) cloud.teams[0]?.members.set(cloud.user(email), 'member');
  }

  return { cloud, clock, recoveryKeys, signedIn, join, syncing, foundTeam };
}

/** One after the other. */
export async function syncEach(...devices: TestDevice[]): Promise<void> {
  for (const device of devices) await device.sync();
}

/** Until each has seen what the others made of its changes. */
export const settle = (...devices: TestDevice[]) => syncEach(...devices, ...devices, ...devices);

/** Ada has shared "Launch", with the note "Plan", with Ben. */
export async function team() {
  const bed = syncTestBed();
  const [ada, ben] = [await bed.syncing(ADA), await bed.syncing(BEN)];
  await bed.foundTeam(ada, BEN, CY);
  await ben.account.refresh();
  ada.write('Plan', 'first', 'Launch');
  await ada.sync();
  const { spaceId = '' } = await ada.bridge.syncShareFolder(ada.folderId('Launch'));
  await settle(ada, ben);
  return { ...bed, ada, ben, space: bed.cloud.teams[0]?.spaces.get(spaceId) ?? expect.unreachable() };
}
