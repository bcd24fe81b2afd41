import type { Logger } from '../../../shared/logger.ts';
import type { Shell } from '../../../shell/index.ts';
import type { Hub } from '../hub/hub.ts';
import type { SidecarRegistry } from '../processes/sidecarRegistry.ts';
import { Telemetry } from './telemetry.ts';
import { registerTelemetryChannels } from './telemetryChannels.ts';
import { loadTelemetryConfig } from './telemetryConfig.ts';

interface TelemetryParts {
  userData: string;
  version: string;
  hub: Hub;
  shell: Pick<Shell, 'on'>;
  /** The last reports go out while the helpers end. */
  sidecars: SidecarRegistry;
  logger: Logger;
}

/** Builds telemetry and joins it to all that it watches. It sends nothing before it is started. */
export function createTelemetry({ hub, shell, sidecars, ...needs }: TelemetryParts): Telemetry {
  const telemetry = new Telemetry({
    ...needs,
    config: loadTelemetryConfig(),
    environment: process.env.ORVANE_CHANNEL || 'development',
    pushState: (state) => hub.push.broadcastToWindows('onTelemetryStateChanged', state),
  });
  registerTelemetryChannels(hub, telemetry);
  telemetry.watchProcess(process);
  telemetry.watchShell(shell);
  sidecars.register('telemetry', () => telemetry.shutdownTelemetry());
  return telemetry;
}
