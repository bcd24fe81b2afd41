export { Button, type ButtonProps } from './Button.tsx';
export { Checkbox } from './Checkbox.tsx';
export { Field } from './Field.tsx';
export { IconButton } from './IconButton.tsx';
export { CodeInput, Input, Textarea } from './Input.tsx';
export { Label } from './Label.tsx';
export { NameInput } from './NameInput.tsx';
export { Progress } from './Progress.tsx';
export {
  type Segment,
  SegmentedControl,
  type SegmentedControlProps,
} from './SegmentedControl.tsx';
export { Tabs, TabsContent, TabsList, TabsTrigger } from './Tabs.tsx';
export { Toggle, type ToggleProps } from './Toggle.tsx';
