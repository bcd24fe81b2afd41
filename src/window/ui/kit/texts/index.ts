export { Badge, ErrorText, Footnote, SuccessNote, WarningText } from './notes.tsx';
export { ExternalTextLink, TextLink } from './TextLink.tsx';
