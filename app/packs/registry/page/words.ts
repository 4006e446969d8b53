import { ask } from '#core/page/ask.ts';
import { packWords, type PackClip, type PackPlace, type PackWords } from '../shared/pack.ts';
import { takeSwitchedOn } from './pages.ts';

/** What the packs of this install add to the page; empty until the first answer. */
export let _packRoles: string[] = [];
export let _packSkills: PackWords['skills'] = [];
/** Where a highlighted text can be saved. */
export let _packClips: PackClip[] = [];
/** The records that stand for an address; undefined without such a pack. */
export let _packPlaces: PackPlace | undefined;
/** The packs that could be installed. */
export let _packOffers: PackWords['offers'] = [];
let hidden: ReadonlySet<string> = new Set();

/** Whether a card of record pages has no use in the installed lines of work. */
export function _packHidesCard(section: string): boolean {
  return hidden.has(section);
}

export async function readPackWords(): Promise<void> {
  const answer = await ask(packWords, {});
  if (!answer.ok) return;
  _packRoles = answer.roles;
  _packSkills = answer.skills;
  _packClips = answer.clips;
  [_packPlaces] = answer.places;
  _packOffers = answer.offers;
  hidden = new Set(answer.hides);
  takeSwitchedOn(answer.pages);
}
