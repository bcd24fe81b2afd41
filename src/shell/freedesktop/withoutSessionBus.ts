import type { Environment } from '../../shared/brand.ts';
import { askOnce } from './sessionBus.ts';

const ANSWER_MS = 500;

const NO_BUS_HAS_THIS_ID = '0'.repeat(32);

/**
 * The environment of a browser that is not to hear the desktop. It leaves a bus with another id than the promised one;
 * input methods, which live in the same process, do not look at the id, and without them nobody could write Chinese.
 * Screen readers have a bus of their own, whose address is usually asked for on the session's.
 */
export async function withoutSessionBus(environment: Environment): Promise<NodeJS.ProcessEnv> {
  const { DBUS_SESSION_BUS_ADDRESS: named, XDG_RUNTIME_DIR } = environment;
  const [address = ''] = (named || `unix:path=${XDG_RUNTIME_DIR}/bus`).split(/;|,guid=/);
  const accessibilityBus = await findAccessibilityBus();
  return {
    DBUS_SESSION_BUS_ADDRESS: `${address},guid=${NO_BUS_HAS_THIS_ID}`,
    ...(accessibilityBus && { AT_SPI_BUS_ADDRESS: accessibilityBus }),
  };
}

async function findAccessibilityBus(): Promise<string | undefined> {
  const service = { destination: 'org.a11y.Bus', path: '/org/a11y/bus', interface: 'org.a11y.Bus' };
  const [address] = (await askOnce((bus) => bus.call({ ...service, member: 'GetAddress' }, ANSWER_MS))) ?? [];
  return typeof address === 'string' ? address : undefined;
}
