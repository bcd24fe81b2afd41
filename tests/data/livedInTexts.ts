// What somebody who plans a small firm's move into a new workshop has said and written in a few weeks.

export interface Person {
  /**
   * Also the seed of the person's made-up voice, so a new name means a new fingerprint.
   */
  name: string;
  /**
   * Goes into participants and attendees. Mention links in the texts repeat it with the @ written
   * as %40, so the two change together.
   */
  email: string;
}

export interface LivedNote {
  /**
   * Need not be unique, but it works as a key: livedInLabels finds notes by the exact title, and
   * livedInChats by words in title or content. Renaming one here silently empties those lookups.
   */
  title: string;
  folder: string;
  /**
   * Counted back from the run and written as both creation and update time. Fractions are fine:
   * 0.4 is 24 minutes.
   */
  hoursAgo: number;
  /**
   * Markdown, possibly empty. In a meeting it is stored apart from the summary.
   */
  content: string;
}

export interface LivedMeeting extends LivedNote {
  /** The user is not among them. */
  people: Person[];
  /** Who speaks: 0 is the user, 1 the first of `people`. A number beyond them is a voice without a name. */
  lines: Array<[voice: number, text: string]>;
  /** Whose the voices without a name are, where Orvane has their fingerprints. */
  strangers?: string[];
  /** Invited, and not yet known by their voice. */
  guests?: Person[];
  /**
   * Markdown for enhanced_content. When left out, null is stored.
   */
  summary?: string;
  /** What a model and the user have marked, by the number of the line. */
  marks?: {
    /**
     * Lines count from 0 and last six seconds each, so [6, 'Oak or ash'] starts at 36 seconds. A
     * number past the last line would point to or beyond the end of the audio.
     */
    chapters: Array<[line: number, title: string]>;
    /**
     * The line number also makes the id, such as action-5, so two actions on one line would share
     * an id. The owner is a plain name, not a reference to a Person.
     */
    actions: Array<[line: number, text: string, owner: string]>;
    pins: number[];
    /**
     * Has no line number and is stored unchanged.
     */
    questions: string[];
  };
}

/**
 * The label signals in livedInLabels spell out this name and address, and have to follow a change
 * here.
 */
export const ANA = { name: 'Ana Ruiz', email: 'ana@harbour.example' };
/**
 * In the sample meetings this is the second of people, thus voice 2 in their lines and speaker_1
 * in storage.
 */
export const JONAS = { name: 'Jonas Weber', email: 'jonas@harbour.example' };
/**
 * The address has a domain outside the user's firm, and the calendar suggestion in livedInLabels
 * rests on that domain.
 */
export const MEI = { name: 'Mei Tanaka', email: 'mei@northlight.example' };
/**
 * Used just as a guest, so it reaches a meeting's participants but gets no voice profile.
 */
const TOMAS = { name: 'Tomas Berg', email: 'tomas@bergelectric.example' };

export const WORDS = ['Harbour Works', 'Northlight', 'Tanaka', 'mezzanine', 'three-phase'];

/**
 * Covers a single line, a replacement with a line break, and one of two full sentences.
 */
export const SNIPPETS = [
  { trigger: 'our address', replacement: 'Harbour Works, 14 Quay Street, Unit 3' },
  { trigger: 'sign off', replacement: 'Kind regards,\nSam at Harbour Works' },
  {
    trigger: 'delivery terms',
    replacement:
      'We deliver and fit within six weeks of your order. A third of the price is due with the order, and the rest when you are happy with the work.',
  },
];

/**
 * addDictations draws from these at random and makes far more entries than there are texts, so
 * they recur in the history. An empty list would leave empty transcriptions.
 */
export const DICTATIONS = [
  'Thanks for the quick answer. Thursday at ten works for me, and I will bring the floor plan.',
  'Remind me to ask the electrician whether the three-phase line can stay where it is.',
  'Hi Mei, the samples arrived this morning. The darker oak is the one we want.',
  'Could you send me the invoice for March again? I cannot find it anywhere.',
  'Milk, two lemons, coffee beans and something for Sunday.',
  'The delivery is late because the supplier changed carriers. We expect it by the end of next week and will confirm as soon as we have a tracking number.',
  'Sounds good to me. Let us go with the second option.',
];

/**
 * Between them they hold task lists, tables, a mention, a quote, a link, right-to-left text and a
 * title as long as a paragraph. Titles such as 'Opening day' and 'Supplier shortlist' are looked
 * up in livedInLabels.
 */
export const NOTES: LivedNote[] = [
  {
    title: 'Moving the workshop',
    folder: 'Personal',
    hoursAgo: 0.4,
    content: `We get the keys on the **first of the month**. The machines go last, so that the old place keeps running until the new one has power.

## Before the move

- [x] Sign the lease
- [ ] Book the crane — [@Jonas Weber](mention:jonas%40harbour.example)
- [ ] Tell the insurer about the *mezzanine*

## Costs so far

| Item        | Estimate |
|-------------|---------:|
| Electrician |    4,200 |
| Crane       |      950 |

> Measure the door twice. The planer is 3 cm wider than everybody remembers.

The plan is at [harbour.example/plan](https://harbour.example/plan), under \`v4-final\`.`,
  },
  {
    title: 'Books to read',
    folder: 'Personal',
    hoursAgo: 27,
    content: '1. The one about bridges\n2. The one Ana keeps quoting',
  },
  {
    title: 'Lentil soup',
    folder: 'Personal',
    hoursAgo: 120,
    content: 'Red lentils, cumin, one lemon. **No** potatoes.',
  },
  {
    title: 'ملاحظات الرحلة',
    folder: 'Personal',
    hoursAgo: 300,
    content: 'نغادر يوم الخميس صباحًا ونعود يوم الأحد.',
  },
  {
    title: 'Supplier shortlist',
    folder: 'Workshop',
    hoursAgo: 5,
    content: '- Northlight: good oak, slow\n- Fenn & Sons: fast',
  },
  {
    title:
      'Everything that the landlord promised on the phone, in the order in which he promised it, so that we can hold him to it when the time comes',
    folder: 'Workshop',
    hoursAgo: 75,
    content: 'A new gate. The roof, before winter. Two more parking places.',
  },
  {
    title: 'Opening day',
    folder: 'Ideas',
    hoursAgo: 900,
    content: 'Invite the neighbours. Let children plane a board.',
  },
];

/**
 * Deleted together in one call after being saved. The second has empty content, so that case is
 * covered as well.
 */
export const DELETED_NOTES: LivedNote[] = [
  { title: 'Old price list', folder: 'Workshop', hoursAgo: 1500, content: 'No longer valid.' },
  { title: 'Untitled Note', folder: 'Personal', hoursAgo: 50, content: '' },
];

/**
 * The two meetings titled 'Weekly planning' are told apart by age. In the kitchen meeting, voice 3
 * lies beyond its two people and has no entry in strangers, so speaker_2 has neither name nor
 * fingerprint. The descriptions in strangers seed their voices: 'the electrician' is speaker_0 in
 * two meetings with an identical fingerprint, while 'the landlord' is speaker_1 in one and
 * speaker_0 in another. Changing the wording in one place would make them different voices.
 */
export const MEETINGS: LivedMeeting[] = [
  {
    title: 'Weekly planning',
    folder: 'Meetings',
    hoursAgo: 3,
    content: 'Ask about the crane.',
    people: [ANA, JONAS],
    lines: [
      [0, 'Good morning. Shall we begin with the move?'],
      [1, 'Yes. The lease is signed, and we get the keys on the first.'],
      [2, 'Then I need the crane on the third. The planer does not fit through the side door.'],
      [0, 'Can you book it today? They were full for two weeks last time.'],
      [2, 'I will call them right after this.'],
      [1, 'And I will write to the customers whose orders fall into that week.'],
    ],
    summary: `## Decisions

- The machines move on the third, by crane.

## Action items

- [ ] Book the crane — [@Jonas Weber](mention:jonas%40harbour.example)
- [ ] Write to the customers — [@Ana Ruiz](mention:ana%40harbour.example)`,
  },
  {
    title: 'Northlight: oak samples',
    folder: 'Meetings',
    hoursAgo: 29,
    content: '',
    people: [MEI],
    lines: [
      [1, 'Did the samples reach you?'],
      [0, 'They did. We would like the darker one, forty boards to begin with.'],
      [2, 'Forty we have in stock. More would take a month.'],
      [1, 'I will send you an offer by Friday.'],
    ],
  },
  {
    title: 'Kitchen for the Lindqvists',
    folder: 'Meetings',
    hoursAgo: 52,
    content: 'They care most about the island.',
    people: [ANA, JONAS],
    lines: [
      [0, 'Thanks for making the time. Um, shall we go through the drawings first and the price after that?'],
      [3, 'Please. We like the island a lot, but we, we wonder whether two people can still pass behind it.'],
      [
        1,
        'There is a metre and ten between the island and the oven. With the oven door open it gets tight, so I would move the oven to the end wall.',
      ],
      [3, 'Okay.'],
      [1, 'That also gives you a longer worktop by the window.'],
      [0, 'Ana, can you draw that variant by Thursday?'],
      [
        2,
        'About the wood. The oak in the samples is oiled, and it will darken over the first year. Ash stays lighter.',
      ],
      [3, 'We would rather have it darken. What does oak do to the price?'],
      [0, 'About eight hundred more for the fronts. The worktop is the same either way.'],
      [2, 'I will order the oak this week, so that it has time to dry.'],
      [3, 'And when could you fit it? We are away for the first half of May.'],
      [0, 'Then we come on the eighteenth, and need four days.'],
    ],
    summary: `## Decisions

- The oven moves to the end wall, which leaves room behind the island.
- Fronts in oiled oak, for about 800 more.
- Fitting begins on 18 May and takes four days.`,
    marks: {
      chapters: [
        [0, 'Room around the island'],
        [6, 'Oak or ash'],
        [10, 'Dates for the fitting'],
      ],
      actions: [
        [5, 'Draw the variant with the oven on the end wall', 'Ana Ruiz'],
        [9, 'Order the oak', 'Jonas Weber'],
      ],
      pins: [2, 8],
      questions: ['What does oak cost?', 'When is the fitting?'],
    },
  },
  {
    title: 'Weekly planning',
    folder: 'Meetings',
    hoursAgo: 171,
    content: '',
    people: [ANA, JONAS],
    lines: [
      [1, 'The landlord has agreed to the new gate.'],
      [2, 'Did he say when?'],
      [0, 'Before we move in. I have it in writing.'],
    ],
  },
  {
    title: 'Power for the machines',
    folder: 'Meetings',
    hoursAgo: 340,
    content: '',
    people: [],
    guests: [TOMAS],
    strangers: ['the electrician'],
    lines: [
      [1, 'The planer and the saw each need a line of their own.'],
      [0, 'Can the old fuse box take that?'],
      [1, 'No, but a new one is a day of work.'],
    ],
  },
  {
    title: 'A walk through the hall',
    folder: 'Meetings',
    hoursAgo: 460,
    content: '',
    people: [],
    strangers: ['the electrician', 'the landlord', 'the roofer'],
    lines: [
      [2, 'The last tenant built the mezzanine, and left it to us.'],
      [1, 'The cables up there are older than I am.'],
      [3, 'The roof is sound, but for the corner by the gate.'],
      [2, 'That will be mended before the winter.'],
    ],
  },
  {
    title: 'Call about the hall',
    folder: 'Meetings',
    hoursAgo: 580,
    content: '',
    people: [],
    strangers: ['the landlord'],
    lines: [
      [0, 'Is the hall on Quay Street still free?'],
      [1, 'It is. Four hundred square metres, with a gate for lorries.'],
    ],
  },
];
