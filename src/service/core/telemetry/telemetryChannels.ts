import { telemetryMembers } from '../../../shared/bridge/application.ts';
import type { Hub } from '../hub/hub.ts';
import type { Telemetry } from './telemetry.ts';

/** Also without an address to send to: windows then learn that there is nothing to switch. */
export function registerTelemetryChannels(hub: Hub, telemetry: Telemetry): void {
  hub.handle(telemetryMembers, {
    telemetryGetState: () => telemetry.getTelemetryState(),
    telemetrySetConsent: (_window, patch) => telemetry.setTelemetryConsent(patch),
    telemetryResetInstallId: () => telemetry.resetTelemetryInstallId(),
    telemetryTrack: (_window, event, properties) => {
      telemetry.track(event, properties, 'renderer');
    },
    reportWindowError: (_window, error) => telemetry.reportWindowError(Object(error)),
  });
}
