import { stemsOf } from './spokenWords.ts';

/** With these a speaker takes back what he has just said, or speaks of his own words: "what I wanted to say is". */
export const CORRECTIONS = stemsOf(`
  no wait sorry mean meant rather actually instead correction scratch strike oops say hold excuse
  sagen meinte stopp dire decir dizer сказать zeggen bedoel znaczy powiedzieć
  nein nee moment quatsch entschuldigung meine besser vielmehr beziehungsweise
  non pardon plutôt attends enfin  perdón digo mejor espera  scusa anzi aspetta meglio  não desculpa aliás melhor
  нет извини извините точнее вернее подожди  nee wacht liever  nie czekaj przepraszam raczej
  لا عفوا أقصد`);

/** They are said while one thinks, and mean nothing. */
export const FILLERS = stemsOf(`
  um uh er erm hmm ah oh yeah well so what how like just really basically literally okay alright you know kind sort of i guess think
  äh ähm hm also ja na halt eben mal sozusagen irgendwie quasi eigentlich genau
  euh ben bah alors donc voilà genre quoi  eh pues bueno este sea  ecco cioè allora insomma  né então tipo
  э ну вот как бы значит типа короче общем  eh nou dus zeg maar  no więc jakby`);

const HESITATION =
  /^(?:[\s\p{P}]*(?:u+h*m+|u+h+|e+r+m+|h+m{2,}|[äö]+h*m*|e+u+h+m*|э+м*|え+ー?っ?と|あのー?|呃+))+[\s\p{P}]*$/iu;

/** Whether nothing was said but "um". */
export const isHesitation = (spoken: string): boolean => HESITATION.test(spoken);

/** He speaks of his own speaking: "let me start over", "what was his name", "new paragraph", "all lower case". */
export const ASIDES = stemsOf(`
  line paragraph lower upper case zeile absatz ligne paragraphe línea párrafo riga paragrafo linha parágrafo строка абзац
  let me see check over again called name said mention rephrase differently this that it is was
  gesagt heißt hieß anders nochmal  appelle disais reprends  llama decía  chiama dicevo  chama dizia  называется говорил
  言 直 说 說 重 新 叫`);
