import { beginsAsOrder, mayBeOrder } from '../../../shared/reasoning/orderWords.ts';
import { callsAssistant } from './assistantCall.ts';
import { isAsLong } from './heardWords.ts';
import { isNameDoubted, parseWhisperResult, surenessOf } from './whisperResult.ts';

interface Hearings {
  /** What was heard before the model knew the name, with that in its place. */
  heard: string;
  /** What it hears once it knows the name. */
  again: string;
  name: string;
  /** The model doubted the name, so another one may have been said. */
  isOther: boolean;
}

/** In a whole window, in which the model knows names better. */
const SURE_OF_NAME = 0.5;

/** A model that was shown an order hears one in other words, too, but is less sure of it than where it was said. */
const SURE_OF_ORDER = 0.94;
/** "Explained the" and "explain the" sound the same. */
const SURE_OF_TOLD = 0.975;
const SURE_OF_HEARD = 0.5;
/** Where "suggest a" was said, "suggests a" is heard, too, but with more doubt than where that was said. */
const SURE_OF_S = 0.75;
const EASY_S = /sts$/;

/** What may stand before the name of somebody who is called at the beginning: "Hey". */
const CALL = /^(?:\p{L}+,? )?$/u;

/**
 * A model that knows the name expects "suggests" behind it. Who says that is heard to say so without the name, too, while
 * "explain the" and "explained the" sound the same.
 */
function isGivenAnS({ heard, again, name }: Hearings): boolean {
  const [verb, other] = [heard, again].map((text) => text.split(`${name} `)[1]?.split(' ')[0]);
  const given = [`${verb}s`, `${verb}es`, `${verb}s`.replace(/ys$/, 'ies')];
  return other !== undefined && given.includes(other);
}

/** How sure the model has to be that this verb gives an order. */
function leastFor(verb: string, { heard, again, name }: Hearings): number {
  if (EASY_S.test(`${verb}s`)) return SURE_OF_S;
  if ([`${verb}d`, `${verb}ed`].some((told) => again.includes(`${name} ${told} `))) return SURE_OF_TOLD;
  const [before = ''] = wordsBehind(heard, name);
  return before.toLowerCase().startsWith(verb.toLowerCase()) ? SURE_OF_HEARD : SURE_OF_ORDER;
}

/** The words behind the assistant's name, where it was called if it was. */
function wordsBehind(text: string, name: string): string[] {
  const called = [`${name}, `, `${name} `].find((words) => text.includes(words));
  return called ? text.slice(text.indexOf(called) + called.length).split(' ') : [];
}

/** The order in an answer of the model that was shown one, where it is sure of it. */
function sureOrder(answer: unknown, hearings: Hearings): string | undefined {
  const { again, name } = hearings;
  const shown = parseWhisperResult(answer);
  if (!shown.success || !isAsLong(shown.text, again)) return undefined;
  // It may write other words for the name that it has just heard
  const isRenamed = !shown.text.includes(name) && CALL.test(again.slice(0, again.indexOf(name)));
  const text = isRenamed ? shown.text.replace(/^\S+(?: \S+)?(?=, )/, () => name) : shown.text;
  const behind = wordsBehind(text, name);
  const [verb = ''] = behind;
  const sure = surenessOf(answer, shown.text).at(-behind.length);
  if (!verb || sure === undefined) return undefined;
  const isTold = EASY_S.test(verb) && sure < SURE_OF_S;
  const order = isTold ? text.replace(`${name} ${verb}`, () => `${name}, ${verb.slice(0, -1)}`) : text;
  const isOrder =
    order.includes(`${name}, `) && callsAssistant(order, name, isTold ? beginsAsOrder : mayBeOrder);
  return isOrder && (isTold || sure >= leastFor(verb, hearings)) ? order : undefined;
}

/** The order in such an answer where the model is sure of the name. */
function orderByName(answer: unknown, { again, name }: Hearings): string | undefined {
  const shown = parseWhisperResult(answer);
  const isOrder = shown.success && isAsLong(shown.text, again) && callsAssistant(shown.text, name);
  return isOrder && !isNameDoubted(answer, name, 1, SURE_OF_NAME) ? shown.text : undefined;
}

/**
 * What was said where the assistant's name was heard. Whoever knows who was named also hears better whether an order follows,
 * and which.
 */
export async function hearOrder(
  hearings: Hearings,
  askWith: (order: string, inWholeWindow: boolean) => Promise<unknown>,
): Promise<string> {
  const { heard, again, name, isOther } = hearings;
  const shown = `${name}, add this.`;
  const [wasOrder, isOrder] = [heard, again].map((text) => callsAssistant(text, name));
  if (isOther) return (isOrder && orderByName(await askWith(shown, true), hearings)) || heard;
  // A comma was heard, too
  const isSure = isOrder || heard.includes(`${name},`) || isGivenAnS(hearings);
  if (wasOrder && isSure) return heard;
  // A verb that stands alone is what the model makes of words that it doesn't understand: "Change. How I ride."
  const [verb = '', ...others] = wordsBehind(again, name);
  if (isOrder && !(others.length > 0 && /[.!?]$/.test(verb))) return again;
  // "Add" is heard as "at" or "and", and the comma behind the name decides of "who"
  const mayBeAsked = callsAssistant(again, name, mayBeOrder);
  return sureOrder(await askWith(shown, false), hearings) ?? (wasOrder || mayBeAsked ? again : heard);
}
