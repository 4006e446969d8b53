// The table of kinds. The add menu lists them in this order; each kind's editor registers here.
import type { Html } from '#core/page/html.ts';
import type { IconKey } from '#core/page/kit.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import { _rbTaskId } from '../shared/blocks.ts';

export interface Kind {
  label: string;
  icon: IconKey;
  hint: string;
  /** One of a Rudi Zadu's own sections, which stands on the page once. */
  bz?: boolean;
  start(): Partial<Block>;
}
export interface KindEditor {
  draw(block: Block, id: string): Html;
  /** Fills a new block from the account, shortly after it was added. */
  added?(block: Block): unknown;
}

const kind = (label: string, icon: IconKey, hint: string, start: Kind['start'] = () => ({})): Kind => ({ label, icon, hint, start });
const ofBuyers = (label: string, hint: string): Kind => ({ ...kind(label, 'home', hint, () => ({ title: '' })), bz: true });
const text = (): Partial<Block> => ({ body: '' });
const rows = (): Partial<Block> => ({ rows: [] });

export const _RB_META: Readonly<Record<string, Kind>> = {
  overview: kind('Overview', 'file', 'What this page is about, in a few lines.', text),
  section: kind('Section', 'file', 'A titled text, for everyone or for one role.', text),
  notes: kind('Call notes', 'phone', 'What was said in one call.', text),
  tasks: kind('Mutual action plan', 'check', 'The steps to a decision, with their dates.', () => ({
    rows: [{ id: _rbTaskId(), label: '', due: '', done: false }],
  })),
  pricing: kind('Pricing', 'file', 'A table of prices.', rows),
  links: kind('Links', 'link', 'Link cards; a video plays in place.', rows),
  docs: kind('Documents', 'file', 'Documents to read.', rows),
  video: kind('Video', 'link', 'One video, played in the page.'),
  qa: kind('Q&A', 'message', 'Questions that you answer before they are asked.', rows),
  updates: kind('Updates', 'calendar', 'Dated lines about what is new.', rows),
  schedule: kind('Schedule', 'calendar', 'Times to meet, and a booking link.', rows),
  cases: kind('Customer examples', 'star', 'Stories of customers like them.', () => ({
    rows: [{ label: '', headline: '', blurb: '', url: '', image: '', cta: '' }],
  })),
  form: kind('Ask them', 'message', 'Questions that the reader answers, one a line.', text),
  emails: kind('Emails', 'mail', 'Up to three of your conversations with them.', () => ({ threadKeys: [] })),
  component: kind('From your account', 'file', 'Data that the account holds.', () => ({ componentIds: [] })),
  calllog: kind('Call log', 'phone', 'Many calls on one card.', () => ({ calls: [] })),
  about: kind('About us', 'home', 'A card about one party.', () => ({
    party: 'mine',
    name: '',
    tagline: '',
    blurb: '',
    site: '',
    location: '',
    logo: '',
    embed: false,
    embedHeight: 640,
    examples: [],
  })),
  embed: kind('Page', 'link', 'A whole web page inside the zone.'),
  contacts: kind('People', 'share', 'The card of the people on this zone.'),
  bz_homes: ofBuyers('Homes', 'The homes that they are looking at.'),
  bz_criteria: ofBuyers('What they want', 'What their next home must have.'),
  bz_showings: ofBuyers('Showings', 'The visits that are planned and held.'),
  bz_offers: ofBuyers('Offers', 'The offers that they have made.'),
  bz_inspections: ofBuyers('Inspections', 'What the inspections found.'),
  bz_financing: ofBuyers('Financing', 'Where their loan stands.'),
};
export const _RB_BUYER_KINDS: readonly string[] = [
  'overview',
  'section',
  'tasks',
  'links',
  'docs',
  'video',
  'qa',
  'updates',
  'schedule',
  'form',
  'about',
  'embed',
];

export const editors: Map<string, KindEditor> = new Map();

export function kindOf(key: string): Kind | undefined {
  return Object.hasOwn(_RB_META, key) ? _RB_META[key] : undefined;
}

export function titleOf(block: Block): string {
  return block.title?.trim() || kindOf(block.kind)?.label || block.kind;
}
