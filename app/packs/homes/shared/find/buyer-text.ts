/** Reads what a buyer says in plain words: "3 beds under 450k near Cedar Bend, no HOA". */
import { rawLines } from '#core/shared/raw-lines.ts';
import { season } from './words.ts';
import { empty, type BuyerProfile, type Options } from './buyer-profile.ts';
import { readKnownAreas, readListedAreas, readOtherAreas, undotted } from './places.ts';
import { readLists, readTimes } from './wishes.ts';
import { readSizes } from './sizes.ts';
import { readMoneyState, readOtherNumbers, readPrices, sum } from './prices.ts';
import { normalize, Work } from './plain-text.ts';

/** Up to where a thought ends, or says when; "3 beds, 2 baths" is one. */
const clause = rawLines`
  (?:[^,;!?.]|\.(?=\d)|,(?= ?\d+(?:\.\d)? ?ba))+?
  (?=
    [;!?]|,(?! ?\d+(?:\.\d)? ?ba)|\.(?!\d)|$| (?:and|then|but|so|to|into|before|while|when|after|until|because|budget|looking|i|i'm|we|we're|want|need)
    \b| (?:next|within)\b| (?:${season.source})
  )
`;
/** Whoever sells a home tells of it in the words in which others wish for one. */
const ownHome = [
  `\\b(?:sell(?:ing)?|sold|listing) (?:our|my) ${clause}`,
  `\\b(?:ours|mine|(?:our|my)(?: \\w+){1,2})(?: \\w+){0,3}? (?:worth|bring|sell|sold|appraised|listed|valued)\\b(?: \\w+){0,3}? ${sum}`,
  `(?<=\\b(?:(?:downsiz|upsiz|upgrad|mov|relocat)(?:e|ing)|coming) )from ${clause}`,
  `\\b(?:renting|(?:i|we)(?:'m|'re| am| are)?(?: (?:already|both|currently|now|still))? (?:live|living|rent)) (?:in|near|at)\\b${clause}`,
  `\\b(?:worth|owe)(?: (?:about|around|over|at least|maybe|roughly))? ${sum}`,
  `\\b(?:currently|presently) (?:living|live|renting|rent|own|in)\\b${clause}`,
  rawLines`
    \b(?:
      (?:our|my)(?: (?:\d[\w-]*|bed(?:room)?|cramped|current|little|old|present|rented|small|tiny))*|
      (?:rent(?:ing)?|outgrown|leaving) an?(?: [\w-]+){0,2}
    ) (?:apartment|condo|flat|rental|townhouse|townhome)\b
  ` + `(?: (?:in|near)\\b(?! (?:${season.source}))${clause})?`,
].map((pattern) => new RegExp(pattern, 'g'));

export function parse(given: string, options: Options = {}): BuyerProfile {
  const profile = empty();
  const text = undotted(given).replace(/[‘’ʼ]/g, "'");
  const work = new Work(normalize(text));
  for (const own of ownHome) work.each(own, () => undefined);
  readSizes(work, profile);
  readOtherNumbers(work, profile, options);
  readPrices(work, profile);
  readMoneyState(work, profile);
  readKnownAreas(work, profile, options);
  // "In by September" names no place.
  readTimes(work, profile);
  readOtherAreas(work, profile, text);
  readListedAreas(profile, text);
  readLists(work, profile);
  return profile;
}
