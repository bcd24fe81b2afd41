/*
 * Draws one connectable item as a labelled section: icon, title and description, then either the
 * caller's action or, once connected, a status and a toggle for the manage area. Whether that area
 * is unfolded is the only state kept here; the connection itself is told by the caller through
 * `connected`. `ConnectButton` holds no state either and can be handed in as the `action` of a
 * row.
 */
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Tile } from '../../kit/cards/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { SuccessNote } from '../../kit/texts/index.ts';

interface IntegrationRowProps {
  icon: ReactNode;
  title: string;
  description: string;
  meta?: ReactNode;
  /**
   * Left out, it counts as not connected, so the row shows `action` and offers nothing to unfold.
   */
  connected?: boolean;
  /** Shown while it is not connected. */
  action: ReactNode;
  /** What stands in the way of a connection that was made. */
  trouble?: ReactNode;
  /** Unfolds on request while it is connected. */
  manage?: ReactNode;
  /**
   * Shown in both states, under the main line. Its wrapper hides itself when the node renders
   * nothing, so no stray padding remains.
   */
  details?: ReactNode;
}

export function IntegrationRow({
  icon,
  title,
  description,
  meta,
  connected,
  action,
  trouble,
  manage,
  details,
}: IntegrationRowProps) {
  const { t } = useTranslation();
  const [isExpanded, setExpanded] = useState(false);
  // Folds the row when the connection goes away, since the manage area below tests only
  // `isExpanded`. Without this it would stay open with no button left to close it. Setting state
  // while rendering is fine here: React renders again at once, and the condition is then false, so
  // it cannot loop.
  if (isExpanded && !connected) setExpanded(false);
  return (
    <section aria-label={title}>
      <div className="flex flex-wrap items-center gap-3 px-4 py-3.5">
        <Tile>{icon}</Tile>
        <div className="min-w-0 flex-1 basis-44">
          <h3 className="font-medium">{title}</h3>
          <p className="kit-note">{description}</p>
          {meta && <p className="kit-note wrap-anywhere mt-1 font-medium">{meta}</p>}
        </div>
        {connected ? (
          <div className="flex items-center gap-3">
            {trouble || <SuccessNote>{t('integrations.connected')}</SuccessNote>}
            <Button
              size="sm"
              variant="outline"
              aria-expanded={isExpanded}
              onClick={() => setExpanded(!isExpanded)}
            >
              {t(isExpanded ? 'integrations.doneManaging' : 'integrations.manage')}
            </Button>
          </div>
        ) : (
          action
        )}
      </div>
      {details && <div className="@lg:ps-15 px-4 pb-3.5 empty:hidden">{details}</div>}
      {isExpanded && <div className="border-border-subtle border-t @lg:ps-15 px-4 py-3.5">{manage}</div>}
    </section>
  );
}

interface ConnectButtonProps {
  label: string;
  isConnecting: boolean;
  onConnect(): void;
}

/**
 * The spinner replaces the visible text while connecting, so `aria-label` is what keeps the button
 * named. Being disabled for that time blocks a second click, and the minimum width keeps it from
 * shrinking to the spinner.
 */
export function ConnectButton({ label, isConnecting, onConnect }: ConnectButtonProps) {
  const { t } = useTranslation();
  return (
    <Button
      size="sm"
      variant="outline"
      className="min-w-18"
      aria-label={label}
      disabled={isConnecting}
      onClick={onConnect}
    >
      {isConnecting ? <Spinner /> : t('integrations.connect')}
    </Button>
  );
}
