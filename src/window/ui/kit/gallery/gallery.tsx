// Every control in every state, for the eyes of whoever changes one: `npx vite`, then /ui/kit/gallery/

import '../../page.css';
import './gallery.css';
import { type ReactNode, useId, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { I18nextProvider } from 'react-i18next';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { i18n } from '../../../settings/index.ts';
import { AppLogoGlyphIcon } from '../brand/AppLogoGlyph.tsx';
import { AppLogoMark } from '../brand/AppLogoMark.tsx';
import { Card, CardBlock, CardRow, IconTile } from '../cards/index.ts';
import {
  Button,
  Checkbox,
  CodeInput,
  Field,
  IconButton,
  Input,
  Label,
  Progress,
  SegmentedControl,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  Textarea,
  Toggle,
} from '../controls/index.ts';
import {
  AlertDialog,
  ConfirmDialog,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  useDialogs,
} from '../dialogs/index.ts';
import * as icons from '../icons/index.ts';
import {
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
  Popover,
  PopoverContent,
  PopoverTrigger,
  Select,
  SelectContent,
  SelectItem,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from '../menus/index.ts';
import {
  Callout,
  CopyableCommand,
  EmptyStateCard,
  KbdChip,
  LiveDot,
  PAGE_COLUMN,
  PAGE_PADDING,
  PageHeader,
  SectionHeading,
} from '../page/index.ts';
import { Badge, ErrorText, Footnote, SuccessNote, TextLink, WarningText } from '../texts/index.ts';

const VARIANTS = ['default', 'secondary', 'outline', 'ghost', 'destructive'] as const;
const ICON_SIZES = [12, 14, 16, 20, 24];

const Row = ({ children }: { children: ReactNode }) => <div className="gallery-row">{children}</div>;

const Section = ({ title, meta, children }: { title: string; meta?: string; children: ReactNode }) => (
  <section className="gallery-section">
    <SectionHeading meta={meta}>{title}</SectionHeading>
    {children}
  </section>
);

function Buttons() {
  return (
    <Section title="Buttons">
      {([undefined, 'sm'] as const).map((size) => (
        <Row key={size ?? 'default'}>
          {VARIANTS.map((variant) => (
            <Button key={variant} variant={variant} size={size}>
              {variant}
            </Button>
          ))}
          <Button size={size}>
            <icons.PlusIcon size={14} />
            New note
          </Button>
          <Button size={size} disabled>
            Disabled
          </Button>
        </Row>
      ))}
      <Row>
        {VARIANTS.map((variant) => (
          <Button key={variant} variant={variant} size="icon" aria-label={variant}>
            <icons.PencilIcon size={16} />
          </Button>
        ))}
      </Row>
    </Section>
  );
}

const Models = () => (
  <Select defaultValue="Turbo">
    <SelectTrigger aria-label="Model">
      <SelectValue />
    </SelectTrigger>
    <SelectContent>
      <SelectItem value="Turbo">
        Turbo, the fastest one of all that run on this computer without a graphics card
      </SelectItem>
      <SelectItem value="Base">Base</SelectItem>
      <SelectSeparator />
      {Array.from({ length: 20 }, (_, index) => `Model ${index + 1}`).map((name) => (
        <SelectItem key={name} value={name} disabled={name === 'Model 2'}>
          {name}
        </SelectItem>
      ))}
    </SelectContent>
  </Select>
);

function Fields() {
  const [isOn, setOn] = useState(true);
  return (
    <Section title="Fields">
      <div className="gallery-fields">
        <div className="gallery-field">
          <Label htmlFor="name">Name of the assistant</Label>
          <Input id="name" placeholder="Say its name to ask for something" />
        </div>
        <Field label="Address of the server" aside={<TextLink>Add a key</TextLink>}>
          {(id) => <CodeInput id={id} defaultValue="htp://localhost" aria-invalid="true" />}
        </Field>
        <Input defaultValue="Disabled" disabled />
        <Models />
        <Textarea placeholder="What the model should know" />
      </div>
      <Row>
        <Toggle checked={isOn} onChange={setOn} aria-label="On" />
        <Toggle checked={!isOn} onChange={() => setOn(!isOn)} aria-label="Off" />
        <Toggle checked={isOn} onChange={setOn} disabled aria-label="Disabled" />
        <Progress value={isOn ? 64 : 20} aria-label="Download" />
      </Row>
      <Tabs defaultValue="words">
        <TabsList>
          <TabsTrigger value="words">Dictionary</TabsTrigger>
          <TabsTrigger value="snippets">Snippets</TabsTrigger>
          <TabsTrigger value="none" disabled>
            Disabled
          </TabsTrigger>
        </TabsList>
        <TabsContent value="words">Words that speech recognition should know.</TabsContent>
        <TabsContent value="snippets">Texts that a short phrase stands for.</TabsContent>
      </Tabs>
    </Section>
  );
}

const HABITS = [
  { value: 'tap', label: 'Tap' },
  { value: 'hold', label: 'Hold' },
  { value: 'shout', label: 'Shout', disabled: true },
] as const;

function Cards() {
  const [habit, setHabit] = useState<(typeof HABITS)[number]['value']>('tap');
  const choice = { label: 'Habit', value: habit, options: HABITS, onChange: setHabit };
  return (
    <Section title="Cards">
      <Card>
        <CardRow
          lead={<IconTile icon={icons.MicrophoneIcon} />}
          title={
            <>
              Microphone
              <Badge>Recommended</Badge>
            </>
          }
          description="What Orvane listens to."
        >
          <SuccessNote>Allowed</SuccessNote>
        </CardRow>
        <CardRow title="Tap or hold" description={<WarningText>The key is taken.</WarningText>}>
          <SegmentedControl size="sm" {...choice} />
        </CardRow>
        <CardRow nested disabled title="Only while plugged in">
          <Toggle checked disabled aria-label="Only while plugged in" onChange={() => undefined} />
        </CardRow>
        <CardBlock>
          <ErrorText>The server gave no answer.</ErrorText>
        </CardBlock>
      </Card>
      <Footnote>Changes count from the next dictation on.</Footnote>
      <Row>
        <SegmentedControl {...choice} />
      </Row>
    </Section>
  );
}

function Speaker() {
  const field = useId();
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button variant="outline">Speaker</Button>
      </PopoverTrigger>
      <PopoverContent className="gallery-field">
        <Label htmlFor={field}>Who is speaking?</Label>
        <Input id={field} />
      </PopoverContent>
    </Popover>
  );
}

function Layers() {
  const [sort, setSort] = useState('date');
  const [isPinned, setPinned] = useState(true);
  const [isFormOpen, setFormOpen] = useState(false);
  const dialogs = useDialogs();
  const askToDelete = () =>
    dialogs.showConfirmDialog({
      title: 'Delete this recording?',
      description: 'Its text stays in the history. The sound cannot be brought back.',
      confirmText: 'Delete',
      variant: 'destructive',
      onConfirm: () => dialogs.showAlertDialog({ title: 'The recording is gone' }),
    });
  return (
    <Section title="Menus and dialogs">
      <Row>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="outline">Menu</Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start">
            <DropdownMenuItem>
              <icons.PencilIcon size={14} />
              Rename
            </DropdownMenuItem>
            <DropdownMenuSub>
              <DropdownMenuSubTrigger>
                <icons.FolderIcon size={14} />
                Move to folder
              </DropdownMenuSubTrigger>
              <DropdownMenuSubContent>
                <DropdownMenuItem>Meetings</DropdownMenuItem>
                <DropdownMenuItem disabled>Archive</DropdownMenuItem>
              </DropdownMenuSubContent>
            </DropdownMenuSub>
            <DropdownMenuItem onSelect={askToDelete}>
              <icons.TrashIcon size={14} />
              Delete…
            </DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuCheckboxItem checked={isPinned} onCheckedChange={setPinned}>
              Keep at the top
            </DropdownMenuCheckboxItem>
            <DropdownMenuSeparator />
            <DropdownMenuRadioGroup value={sort} onValueChange={setSort}>
              <DropdownMenuRadioItem value="date">Newest first</DropdownMenuRadioItem>
              <DropdownMenuRadioItem value="name">By name</DropdownMenuRadioItem>
            </DropdownMenuRadioGroup>
          </DropdownMenuContent>
        </DropdownMenu>
        <Speaker />
        <Button variant="outline" onClick={askToDelete}>
          Delete…
        </Button>
        <Button
          variant="outline"
          onClick={() =>
            dialogs.showConfirmDialog({ title: 'Start the meeting now?', onConfirm: () => undefined })
          }
        >
          Ask
        </Button>
        <Button variant="outline" onClick={() => setFormOpen(true)}>
          Edit…
        </Button>
      </Row>
      <Dialog open={isFormOpen} onOpenChange={setFormOpen}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Edit the recording</DialogTitle>
            <DialogDescription>Orvane transcribes it again with the model that you choose.</DialogDescription>
          </DialogHeader>
          <Models />
          <div>
            <Speaker />
          </div>
          <DialogFooter>
            <Button variant="ghost" onClick={askToDelete}>
              Delete…
            </Button>
            <Button onClick={() => setFormOpen(false)}>Transcribe</Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
      <ConfirmDialog {...dialogs.confirmDialog} onOpenChange={dialogs.hideConfirmDialog} />
      <AlertDialog
        {...dialogs.alertDialog}
        onOpenChange={dialogs.hideAlertDialog}
        onOk={dialogs.hideAlertDialog}
      />
    </Section>
  );
}

function Notices() {
  const [isShown, setShown] = useState(true);
  return (
    <Section title="Notices">
      {isShown && (
        <Callout
          icon={icons.SparklesIcon}
          title="Your dictations can read better"
          actions={<Button size="sm">Turn on clean-up</Button>}
          onDismiss={() => setShown(false)}
          dismissLabel="Dismiss"
        >
          A language model on this computer can set commas and leave out the ums.
        </Callout>
      )}
      <Callout icon={icons.WarningIcon} tone="warning">
        Recordings are deleted after a day.
      </Callout>
      <EmptyStateCard
        icon={icons.NotebookIcon}
        title="No notes yet"
        description="What you write and record will be here."
      >
        <Button size="sm">Create note</Button>
      </EmptyStateCard>
      <Row>
        <LiveDot />
        <KbdChip>F8</KbdChip>
        <KbdChip variant="ghost">Ctrl K</KbdChip>
        <Checkbox aria-label="Picked" defaultChecked />
        <IconButton label="Delete">
          <icons.TrashIcon size={15} />
        </IconButton>
      </Row>
      <CopyableCommand
        label="In a terminal"
        command="sudo apt-get install wl-clipboard && systemctl --user enable --now ydotool.service"
      />
    </Section>
  );
}

function Drawings() {
  const all = Object.values(icons).filter((icon) => icon !== icons.createIcon) as icons.Icon[];
  return (
    <Section title="Icons" meta={`${all.length}`}>
      <div className="gallery-icons">
        {all.map((Icon) => (
          <div key={Icon.displayName}>
            {ICON_SIZES.map((size) => (
              <Icon key={size} size={size} />
            ))}
            <span>{Icon.displayName}</span>
          </div>
        ))}
      </div>
      <Row>
        <AppLogoMark width={64} title="Orvane" />
        <AppLogoMark width={64} dark />
        <AppLogoMark width={32} />
        <AppLogoGlyphIcon />
      </Row>
    </Section>
  );
}

function Gallery() {
  const root = document.documentElement;
  const [direction, setDirection] = useState<'ltr' | 'rtl'>('ltr');
  root.dir = direction;
  return (
    <main className={`gallery ${PAGE_COLUMN} ${PAGE_PADDING}`}>
      <PageHeader
        eyebrow="Saturday, December 26"
        title="Good morning."
        description="Every control of the application, to be looked at in both themes and both directions."
        actions={
          <>
            <Button variant="outline" onClick={() => root.classList.toggle('dark')}>
              Theme
            </Button>
            <Button variant="outline" onClick={() => setDirection(direction === 'ltr' ? 'rtl' : 'ltr')}>
              Direction
            </Button>
          </>
        }
      />
      <Buttons />
      <Fields />
      <Cards />
      <Layers />
      <Notices />
      <Drawings />
    </main>
  );
}

fakeService({});
createRoot(document.getElementById('root') as HTMLElement).render(
  <I18nextProvider i18n={i18n}>
    <Gallery />
  </I18nextProvider>,
);
