/** What a buyer wants, rules out, and when. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { features, kinds as homeKinds, motivations, named, season, timelines } from './words.ts';
import { uniqPush, type BuyerProfile } from './buyer-profile.ts';
import { cap, type Work } from './plain-text.ts';

const small = '(?: an?| the| any| in| near| on| next to| interested| looking| for)*';
/** In "no stairs or shared walls", what rules out the one rules out the other. */
const before = (words: string): RegExp => new RegExp(`\\b(?:${words})${small}(?: [\\w'/-]+(?: [\\w'/-]+){0,2} (?:or|nor)${small})* $`);
/** What stands shortly before a thing tells whether it is wanted. */
const ruledOut = before(
  rawLines`
    no(?! (?:more|less|need)\b)|not(?! (?:sure|only|just|too|more|less)\b)|
    (?<!\b(?:can'?t|cannot|can not|won'?t|not|no|nothing|never)(?: \w+){0,3} )without|avoid|(?:don'?t|do not) (?:want|like)|hate|
    never|nothing|anything but|instead of|rather than|except|(?:can'?t|cannot|can not) (?:do|have|handle|manage|climb|deal with)|(?:away|far) from
  `,
);
const unneeded = before("(?:don'?t|do not|doesn'?t) (?:really )?(?:need|care about|mind)|no need for");
const drawbacks: ReadonlySet<string> = new Set(['HOA', 'Near a highway', 'Shared walls', 'Stairs']);
const isOptional = /^ (?:is |are )?(?:optional|not (?:needed|necessary|required|important|a must))\b/;
const wouldBeNice = /^(?: (?:is |are |would be |'d be )?(?:an? (?:\w+ )?(?:plus|bonus)|nice|ideal|preferred)|,? but not)\b/;

const kindBefore = new RegExp(`(?:${homeKinds.map(([, words]) => words.source).join('|')})(?:,|,? (?:or|nor|and))(?: an?)? $`);
const endsInOr = /^[^ ,]+(?: [^ ,]+)?(?:, [^ ,]+(?: [^ ,]+)?)*,? (?:or|nor) /;
/** Of "no condos, townhouses or mobile homes", none is wanted. */
function isRuledOut(text: string, at: number): boolean {
  const ahead = text.slice(Math.max(0, at - 120), at);
  if (ruledOut.test(ahead)) return true;
  const former = kindBefore.exec(ahead);
  if (!former || (ahead.endsWith(', ') && !endsInOr.test(text.slice(at)))) return false;
  return isRuledOut(text, at - ahead.length + former.index);
}

export function readTimes(work: Work, profile: BuyerProfile): void {
  for (const [label, words] of timelines) work.each(words, () => void (profile.timeline ??= label));
  work.each(season, ([whole]) => void (profile.timeline ??= cap(whole.replace(named, cap))));
}

export function readLists(work: Work, profile: BuyerProfile): void {
  for (const [label, words] of motivations) work.each(words, () => uniqPush(profile.motivation, label));
  const read = (things: readonly (readonly [label: string, words: RegExp])[], wanted: string[]): void => {
    for (const [label, words] of things)
      work.each(words, ([whole], at) => {
        const [ahead, behind] = [work.whole.slice(Math.max(0, at - 120), at), work.whole.slice(at + whole.length)];
        if (unneeded.test(ahead) || isOptional.test(behind)) return;
        // Who can live with one doesn't ask for it.
        const isUnwanted = isRuledOut(work.whole, at);
        if (drawbacks.has(label) && !isUnwanted && work.whole.trim() !== whole) return;
        if (isUnwanted) uniqPush(profile.dealBreakers, label);
        else if (wouldBeNice.test(behind)) uniqPush(profile.extras, `${label} would be nice`);
        else uniqPush(wanted, label);
      });
  };
  read(homeKinds, profile.kinds);
  read(features, profile.mustHaves);
}
