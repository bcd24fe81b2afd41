import { Button, type ButtonProps } from '../kit/controls/Button.tsx';
import { ArrowRightIcon, SquareIcon } from '../kit/icons/index.ts';
import './composer.css';

type RoundButtonProps = ButtonProps & { label: string };

const RoundButton = ({ label, ...props }: RoundButtonProps) => (
  <Button size="icon" aria-label={label} title={label} className="composer-button" {...props} />
);

export const SendButton = (props: RoundButtonProps) => (
  <RoundButton {...props}>
    <ArrowRightIcon size={15} className="rtl:-scale-x-100" />
  </RoundButton>
);

export const StopButton = (props: RoundButtonProps) => (
  <RoundButton {...props}>
    <SquareIcon size={13} fill="currentColor" />
  </RoundButton>
);
