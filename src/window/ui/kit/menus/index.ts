export {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from './DropdownMenu.tsx';
export { OptionRow } from './OptionRow.tsx';
export { OptionSearch, type SearchOption } from './OptionSearch.tsx';
export { Popover, PopoverContent, PopoverTrigger } from './Popover.tsx';
export { Select, SelectContent, SelectItem, SelectSeparator, SelectTrigger, SelectValue } from './Select.tsx';
