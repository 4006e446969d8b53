import { on } from '#core/page/handlers.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import { capital } from '#core/shared/capital.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import type { LayoutEntry } from '../../shared/layout.ts';

/** Titles of a card that names what it shows by whose page it is on. */
const onPageOf: { readonly [section: string]: { readonly [recordType: string]: string } } = {
  listing_showings: { contact: 'Showings they’ve brought', company: 'Showings through this brokerage' },
};

/** `Listings` gives `Listing Brief`; a `Business` keeps its name. */
function briefTitle(recordType: string): string {
  const definition = on._edtDef(recordType);
  const one = singularLabel(recordType, definition);
  return `${capital(one === definition?.labelSingular ? one : one.replace(/s$/i, ''))} Brief`;
}

function titleHere(section: string, recordType: string): string | undefined {
  if (section === 'entity_details') return `${singularLabel(recordType, on._edtDef(recordType))} Details`;
  if (section === 'account_brief' && recordType !== 'company') return briefTitle(recordType);
  const word = on._EV_CARD_WORD?.[section];
  return onPageOf[section]?.[recordType] ?? (word && on._evWordsOf(recordType)[word]);
}

function asWords(type: string): string {
  const words = type.replaceAll('_', ' ');
  return capital(words);
}

/** The usual title of a card on the open record's page. */
export function _sectionLabelScoped(type: string, entityScope = false): string {
  const { type: recordType, scope } = on._entityDetailState ?? {};
  const section = SECTION_REGISTRY[type];
  const here = recordType && titleHere(type, recordType);
  // In a shared view a card holds what was shared, and not what its page's title says.
  return here || (entityScope && scope !== 'room' && section?.labelEntity) || section?.label || asWords(type);
}

/** A card's title: the user's own, else the usual one. */
export function titleOf({ type, title, label, ccTitle }: LayoutEntry): string {
  if (title) return title;
  if (type === 'group') return label || 'Combined card';
  return type.startsWith('cc_') ? ccTitle || 'Custom card' : _sectionLabelScoped(type, true);
}

const sizes: { readonly [section: string]: readonly [w: number, h: number] } = {
  account: [12, 2],
  lighthouse: [6, 2],
  shared_with: [6, 2],
  contacts: [6, 2],
  notes: [6, 2],
  chat: [6, 2],
  email_history: [6, 2],
  documents: [6, 1],
  email_oneoff: [6, 1],
  sequences: [6, 1],
  opportunities: [6, 1],
  ai_insights: [12, 3],
  ai_analysis: [12, 3],
  foundation: [12, 1],
};

/** The size of a card that is switched on for the first time. */
export function _sectionDefaultSize(type: string): { w: number; h: number } {
  const [w, h] = sizes[type] ?? [6, 1];
  return SECTION_REGISTRY[type]?.defaultSize ?? { w, h };
}
