import { Check, ChevronUp, Copy, FileText, Globe, Laptop, RotateCcw, Server, X } from 'lucide-react';
import { createIcon } from './createIcon.tsx';

export type { IconProps } from './createIcon.tsx';

export const CheckIcon = createIcon('check', Check);
export const ChevronUpIcon = createIcon('chevron-up', ChevronUp);
export const CloseIcon = createIcon('close', X);
export const CopyIcon = createIcon('copy', Copy);
export const GlobeIcon = createIcon('globe', Globe);
export const LaptopIcon = createIcon('laptop', Laptop);
export const RetryIcon = createIcon('retry', RotateCcw);
export const ServerIcon = createIcon('server', Server);
export const TranscriptIcon = createIcon('transcript', FileText);
