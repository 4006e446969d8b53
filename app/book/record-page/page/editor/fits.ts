import { on } from '#core/page/handlers.ts';
import { SECTION_REGISTRY, type Section } from '#core/page/sections.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';
import { isCarried } from '#book/records/shared/carried.ts';
import { _lmEnsurePages, type LayoutEntry } from '../../shared/layout.ts';
import type { EditorState } from './state.ts';

/** The types whose cards have their own details in place of the older ones that served all. */
const core: ReadonlySet<string> = new Set(['company', 'contact', 'opportunity']);
/** Cards that belong to the pages of one or two types. */
const onlyOn: { readonly [section: string]: readonly string[] } = {
  company_details: ['company', 'contact'],
  contact_details: ['company', 'contact'],
  opp_stage: ['opportunity'],
  opportunity_details: ['opportunity'],
  opp_engagement: ['opportunity'],
  opp_linked: ['opportunity'],
};

/** The families that a card may name in place of single types. */
function familiesOf(recordType: string): string[] {
  const definition = on._edtDef(recordType);
  const isEvent = /^(marketing_)?event$/.test(recordType) || definition?.capabilities?.includes('event');
  return [
    !isBuiltIn(recordType) && 'custom',
    definition?.isPlace && 'place',
    definition && isCarried(definition) && 'carried',
    isEvent && 'event',
  ].filter((family) => typeof family === 'string');
}

/** Whether a card has anything to say about records of a type. */
export function _cardFitsType(cardType: string, recType: string): boolean {
  if (cardType === 'next_actions') return !core.has(recType);
  const fits = SECTION_REGISTRY[cardType]?.fits;
  return !fits || [recType, ...familiesOf(recType)].some((name) => fits.includes(name));
}

/** An installed pack has no use for it, or it needs one that isn't there. */
function isOfOtherPack(section: string): boolean {
  const forHomes = on._RE_PACK_CARDS?.has(section) === true;
  return on._packHidesCard?.(section) === true || (forHomes && !on._reZonesOn());
}

/** Whether records of a type may have a card here: it fits them, this mode and the installed packs. */
export function _cardIsOffered({ type, only }: Section, recordType: string): boolean {
  const otherMode = only !== undefined && only !== on._zvUiMode();
  const older = /^(account|entity_details)$/.test(type) && core.has(recordType);
  const elsewhere = onlyOn[type]?.includes(recordType) === false;
  return !otherMode && !older && !elsewhere && !isOfOtherPack(type) && _cardFitsType(type, recordType);
}

export interface Offer {
  section: Section;
  /** The card is on another page, which it would leave: a record's page shows each card once. */
  elsewhere: boolean;
}

/** The cards that the editor offers for the page it shows. */
export function offers({ type, layout, scope, activePage }: EditorState): Offer[] {
  const [first] = _lmEnsurePages(layout);
  const combined = new Set(layout.flatMap(({ tabs = [] }) => tabs));
  const shownAs = (section: Section): LayoutEntry | undefined =>
    layout.find((entry) => entry.type === section.type && entry.enabled === true);
  const isOffered = (section: Section): boolean => _cardIsOffered(section, type) && (scope !== 'room' || on._zvRoomCan(section.type));
  return on._SECTION_CATALOG.flatMap((section) => {
    const card = shownAs(section);
    const here = card && ((card.page || first?.id) === activePage || card.alsoPages?.includes(activePage));
    return here || combined.has(section.type) || !isOffered(section) ? [] : [{ section, elsewhere: card !== undefined }];
  });
}
