import { Tabs as Kit } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from '../classNames.ts';
import { pageDirection } from '../pageDirection.ts';
import '../kit.css';
import './tabs.css';

/** Keeps the chosen tab itself, from `defaultValue` on. */
export const Tabs = (props: ComponentProps<typeof Kit.Root>) => <Kit.Root dir={pageDirection()} {...props} />;

export const TabsList = ({ className, ...props }: ComponentProps<typeof Kit.List>) => (
  <Kit.List className={classNames('kit-tabs', className)} {...props} />
);

export const TabsTrigger = ({ className, ...props }: ComponentProps<typeof Kit.Trigger>) => (
  <Kit.Trigger
    className={classNames('kit-tab', className)}
    // It takes the focus by itself, and would be ringed as after a key
    onMouseDown={(press) => press.button === 0 && press.currentTarget.focus({ focusVisible: false })}
    {...props}
  />
);

export const TabsContent = ({ className, ...props }: ComponentProps<typeof Kit.Content>) => (
  <Kit.Content className={classNames('kit-tab-content', className)} {...props} />
);
