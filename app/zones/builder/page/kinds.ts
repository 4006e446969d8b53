// The table of kinds. The add menu lists them in this order; each kind's editor registers here.
import type { Html } from '#core/page/html.ts';
import type { IconKey } from '#core/page/kit.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import { kindLabels } from '#zones/hub/shared/tabs.ts';
import { _rbTaskId } from '../shared/blocks.ts';
import { emptyAbout } from '../shared/new-zone/blocks.ts';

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

const text = (): Partial<Block> => ({ body: '' });
const rows = (): Partial<Block> => ({ rows: [] });
const ofBuyers = { icon: 'home', bz: true, start: (): Partial<Block> => ({ title: '' }) } as const;

const kinds: Readonly<Record<string, Omit<Kind, 'label' | 'start'> & Partial<Pick<Kind, 'start'>>>> = {
  overview: { icon: 'file', hint: 'What this page is about, in a few lines.', start: text },
  section: { icon: 'file', hint: 'A titled text, for everyone or for one role.', start: text },
  notes: { icon: 'phone', hint: 'What was said in one call.', start: text },
  tasks: {
    icon: 'check',
    hint: 'The steps to a decision, with their dates.',
    start: () => ({ rows: [{ id: _rbTaskId(), label: '', due: '', done: false }] }),
  },
  pricing: { icon: 'file', hint: 'A table of prices, and the numbers that a quote needs.', start: rows },
  links: { icon: 'link', hint: 'Link cards; a video plays in place.', start: rows },
  docs: { icon: 'file', hint: 'Documents to read.', start: rows },
  video: { icon: 'link', hint: 'One video, played in the page.' },
  qa: { icon: 'message', hint: 'Questions that you answer before they are asked.', start: rows },
  updates: { icon: 'calendar', hint: 'Dated lines about what is new.', start: rows },
  schedule: { icon: 'calendar', hint: 'Times to meet, and a booking link.', start: rows },
  cases: {
    icon: 'star',
    hint: 'Stories of customers like them.',
    start: () => ({ rows: [{ label: '', headline: '', blurb: '', url: '', image: '', cta: '' }] }),
  },
  form: { icon: 'message', hint: 'Questions that the reader answers, one a line.', start: text },
  emails: { icon: 'mail', hint: 'Up to three of your conversations with them.', start: () => ({ threadKeys: [] }) },
  component: { icon: 'file', hint: 'Data that the account holds.', start: () => ({ componentIds: [] }) },
  calllog: { icon: 'phone', hint: 'Many calls on one card.', start: () => ({ calls: [] }) },
  about: { icon: 'home', hint: 'A card about one party.', start: emptyAbout },
  embed: { icon: 'link', hint: 'A whole web page inside the zone.' },
  contacts: { icon: 'share', hint: 'The card of the people on this zone.' },
  bz_listings: { ...ofBuyers, hint: 'The homes that you list.' },
  bz_fits: { ...ofBuyers, hint: 'The homes that fit each of them best.' },
  bz_history: { ...ofBuyers, hint: 'The days on which you showed them homes.' },
  bz_steps: { ...ofBuyers, hint: 'Where they are on the way to their home.' },
  bz_inspections: { ...ofBuyers, hint: 'What the inspections found.' },
  bz_agent: { ...ofBuyers, hint: 'Who you are, and how they reach you.' },
};

export const _RB_META: Readonly<Record<string, Kind>> = Object.fromEntries(
  Object.entries(kinds).map(([key, kind]) => [key, { label: kindLabels[key] ?? key, start: () => ({}), ...kind }]),
);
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
