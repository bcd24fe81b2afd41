/*
 * Lets the dictation hear short clips with dictionaries of growing size, and counts its mistakes
 * beside those of a plain model that hears the same clips. The English clips show words that are
 * lost or written twice, the others show texts that have turned into English. Texts and clips are
 * matched by index alone, so the clips must keep their order from the first hearing to the last
 * count.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { sumOf } from '../../src/shared/sumOf.ts';
import { realDictation } from '../../tests/servers/realDictation.ts';
import type { Figure } from './figure.ts';
import { startPlainModel } from './plainModel.ts';
import { wordsOf, wrongWords } from './wrongWords.ts';

/** Made voices that say one to seven words, in the moment in which the key is held and not a second longer. */
const FOLDER = 'tests/data/shortDictations';

/** What somebody has taught Orvane after a year: names, products, terms and the triggers of snippets. */
export const TAUGHT_WORDS =
  `Cook, Hill, Long, Brandt, Hunter, Grafana, Kubernetes, Kvasir, Zavrel, Terraform, Postgres, Keycloak, Ansible,
  Vitest, Playwright, Orvane, Kowalczyk, Anneliese, Bjarne, Siobhan, Saoirse, Niamh, Xanthe, Thijs, Joaquín, Wojciech,
  Aoife, Eilidh, Ngozi, Oluwaseun, Chiara, Giuseppe, Matteo, Ferrara, Lindqvist, Østergaard, Novak, Petrov, Ivanova,
  Nakamura, Takahashi, Nguyen, Okonkwo, Mbeki, Papadopoulos, Schneider, Hofmann, Weißgerber, Müller, Brandenburg,
  Leverkusen, Eindhoven, Gdańsk, Wrocław, Reykjavik, Redis, Kafka, RabbitMQ, Elasticsearch, Prometheus, Helm, Istio,
  Jenkins, GitLab, Jira, Confluence, Figma, Notion, Asana, Slack, Zapier, Airtable, Webflow, PyTorch, TensorFlow,
  NumPy, Pandas, Jupyter, FastAPI, Django, Svelte, Vite, ESLint, Prettier, TypeScript, GraphQL, gRPC, OAuth, SAML,
  LDAP, WebRTC, ibuprofen, metoprolol, amlodipine, atorvastatin, paracetamol, hematoma, tachycardia, Crohn, Parkinson,
  Hashimoto, Q4, EBITDA, OKR, SaaS, ACME, Nordwind, Solvanta, Brightlake, Fennwick, my signature, my address, team
  greeting, zoom link, best regards`
    .replace(/\s+/g, ' ')
    .split(', ');

/** The clients of an office, many of whom are called by an ordinary word. */
const CLIENTS =
  `Stone, Little, Hall, Marshall, Moreau, Bell, Wood, Rivers, Field, Brook, Lake, Park, Church, Bishop, Priest, King,
  Knight, Young, Short, Small, Large, Black, White, Green, Brown, Gray, Rose, Lily, Fox, Wolf, Bird, Swan, Finch,
  Crane, Fish, Salmon, Pike, Herring, Lamb, Bull, Baker, Butler, Carter, Cooper, Fisher, Fletcher, Gardener, Mason,
  Miller, Page, Porter, Potter, Sawyer, Shepherd, Singer, Skinner, Smith, Spicer, Taylor, Thatcher, Turner, Walker,
  Weaver, Wheeler, Wright, Winter, Summer, Frost, Snow, Rain, Storm, Day, March, May, June, August, Noon, Friday,
  Street, Lane, Rhodes, Bridges, Gates, House, Castle, Tower, Wall, Banks, Marsh, Moore, Heath, Forest, Woods, Tree,
  Ash, Birch, Oakes, Reed, Rush, Thorne, Berry, Plum, Pepper, Mustard, Rice, Bean, Bacon, Cash, Price, Rich, Poor,
  Savage, Wise, Good, Best, Sharp, Strong, Swift, Quick, Hardy, Bright, Blunt, Keen, Grant, Chase, Case, Bond, Love,
  Joy, Hope, Pride, Power, Speed, Waters, Wells, Pool, Ford, Shore, Beach, Sands, Brannigan, Kettering and Sons,
  Ostrowski, Marek, Kaczmarek, Szymanski, Wisniewski, Dvorak, Svoboda, Novotny, Horvath, Szabo, Nagy, Kovacs, Popescu,
  Ionescu, Dimitrov, Stoyanov, Petrovic, Jovanovic, Markovic, Andersson, Johansson, Nilsson, Eriksson, Gustafsson,
  Halvorsen, Kristiansen, Sorensen, Mikkelsen, Korhonen, Virtanen, Makinen, Laaksonen, Tamm, Ozols, Kazlauskas, Van
  den Berg, De Vries, Bakker, Visser, Hoekstra, Dijkstra, Peeters, Janssens, Maes, Dubois, Lefebvre, Rousseau,
  Fournier, Girard, Bonnet, Mercier, Blanchard, Gauthier, Perrin, Chevalier, Garcia, Fernandez, Gonzalez, Rodriguez,
  Etxeberria, Ferreira, Oliveira, Carvalho, Rossi, Esposito, Bianchi, Ricci, Marchetti, Conti, Mancini, Lombardi,
  Moretti, Zimmermann, Krueger, Hartmann, Lehmann, Schulz, Kaiser, Fuchs, Vogel, Sommer, Winkler, Lorenz, Baumann,
  Albrecht, Schuster, Simon, Ludwig, Boehm, Kraus, Haas, Schreiber, Dietrich, Ziegler, Kuhn, Pohl, Engel, Horn, Busch,
  Bergmann, Voigt, Sauer, Arnold, Pfeiffer, Demir, Yilmaz, Kaya, Celik, Sahin, Aydin, Hassan, Mahmoud, Ibrahim,
  Khalil, Haddad, Nasser, Rahimi, Hosseini, Ahmadi, Sharma, Gupta, Agarwal, Banerjee, Mukherjee, Iyer, Krishnan,
  Venkatesan, Perera, Fernando, Tanaka, Watanabe, Yamamoto, Kobayashi, Shimizu, Hayashi, Sato, Abernathy, Ainsworth,
  Ashcroft, Atherton, Bancroft, Blackwood, Bradshaw`
    .replace(/\s+/g, ' ')
    .split(', ');

/** Words that stand in most English sentences and in few of the other languages. */
const ENGLISH =
  /^(the|you|is|are|and|to|of|my|your|it|it's|i'm|i'll|we|they|this|that|what|where|thank|thanks|good|very|have|don't|can|please|will|not|for|with|at)$/;

interface Clip {
  file: string;
  language: string;
  text: string;
}

/**
 * The folder is a relative path, so the bench has to start in the root of the repository. Each
 * line is a clip, the first one too, and the trimming keeps a line break at the end from making an
 * empty one.
 */
function readClips(): Clip[] {
  const lines = readFileSync(join(FOLDER, 'clips.tsv'), 'utf8').trim().split('\n');
  return lines.map((line) => {
    const [name = '', language = '', text = ''] = line.split('\t');
    return { file: join(FOLDER, name), language, text };
  });
}

/** Somebody may say a word twice, so only more than what was said counts. */
function isWrittenTwice(said: string, heard: string): boolean {
  // "Thank you" heard as "thank you thank you" has 4 words against 2, and "you" twice against
  // once, so it counts. "No no" heard just as it was said does not, as 2 words are fewer than the
  // 4 it would take.
  const [spoken, written] = [wordsOf(said), wordsOf(heard)];
  const countIn = (words: readonly string[], word: string) => words.filter((other) => other === word).length;
  // Both conditions have to hold. The 1 is for words that nobody said: a misheard word may stand
  // there once, and only its second time makes it a repetition.
  return (
    written.length >= 2 * spoken.length &&
    written.some((word) => countIn(written, word) > Math.max(1, countIn(spoken, word)))
  );
}

function isEnglish(text: string): boolean {
  // Apostrophes stay within the words, as "don't" and "it's" could not match the list otherwise.
  const words = text
    .toLowerCase()
    .split(/[^\p{L}']+/u)
    .filter(Boolean);
  // A quarter of the words is enough: 1 of 4, 2 of 8, but also 2 of 5, since 1 × 4 is less than 5.
  // An empty text has 0 against 1 and is not English.
  return words.filter((word) => ENGLISH.test(word)).length * 4 >= Math.max(1, words.length);
}

interface Ear {
  hear(soundFile: string): Promise<{ text: string }>;
}

/**
 * The function is taken out of its object and called alone, so it must not need "this". One clip
 * is heard after the other, and the texts come back in the order of the clips.
 */
async function hearAll({ hear }: Ear, clips: readonly Clip[]): Promise<string[]> {
  const texts: string[] = [];
  for (const { file } of clips) texts.push((await hear(file)).text);
  return texts;
}

async function withDictionary(words: number, clips: readonly Clip[]): Promise<string[]> {
  // The taught words stand before the clients, so a larger dictionary holds all that a smaller one
  // does. With 0 it is empty.
  const dictation = await realDictation({ customDictionary: [...TAUGHT_WORDS, ...CLIENTS].slice(0, words) });
  const texts = await hearAll(dictation, clips);
  await dictation.stop();
  return texts;
}

/** What a growing dictionary, and a language that the user has not named, do to short dictations. */
export async function shortDictationFigures(): Promise<Figure[]> {
  const clips = readClips();
  const english = clips.filter(({ language }) => language === 'en');
  const others = clips.filter(({ language }) => language !== 'en');
  const plain = await startPlainModel();
  const plainEnglish = await hearAll(plain, english);
  // Which words it then guesses changes from run to run
  const takenForEnglish: boolean[] = [];
  // The plain model gives the name of the language, where the list of clips has a code such as
  // "en".
  for (const { file } of others) takenForEnglish.push((await plain.hear(file)).language === 'english');
  plain.stop();
  // No words, the first 25, all the taught ones, and these with all clients on top.
  const taught = [0, 25, TAUGHT_WORDS.length, TAUGHT_WORDS.length + CLIENTS.length];
  const heard: string[][] = [];
  for (const words of taught) heard.push(await withDictionary(words, english));

  const wrong = (texts: readonly string[]) =>
    sumOf([...english.entries()], ([index, { text }]) => wrongWords(text, texts[index] ?? ''));
  const twice = (texts: readonly string[]) =>
    english.filter(({ text }, index) => isWrittenTwice(text, texts[index] ?? '')).length;
  // What the plain model took for English as well is left out, so that only the dictation's own
  // share counts. Both lists follow the order of the other clips, which makes the index fit.
  const madeEnglish = (await withDictionary(0, others)).filter(
    (text, index) => isEnglish(text) && !takenForEnglish[index],
  );
  // The first figure adds up all four dictionaries, so one clip can count four times. The second
  // takes the worst of them: with 4 words wrong in the plain model and 4, 5, 9 and 6 in the
  // dictations, the differences are 0, 1, 5 and 2, and it shows 5. If each dictation does better
  // than the plain model it shows 0, not a gain.
  return [
    {
      name: `Written more than once, ${taught.join(', ')} words taught`,
      unit: 'texts',
      aim: 0,
      values: [sumOf(heard, twice)],
    },
    {
      name: 'Words lost in them beside the plain model',
      unit: 'words',
      aim: 0,
      values: [Math.max(0, ...heard.map((texts) => wrong(texts) - wrong(plainEnglish)))],
    },
    {
      name: 'Made English of other languages, beside it',
      unit: 'texts',
      aim: 0,
      values: [madeEnglish.length],
    },
  ];
}
