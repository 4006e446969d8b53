import type { Capability } from '#book/records/shared/type-definition.ts';
import type { LayoutEntry } from '../../shared/layout.ts';
import { shippedLayout } from '../../shared/shipped-layouts.ts';

/** What goes on stands at the left, the record's facts and what belongs to it at the right. */
const left: readonly (readonly [Capability, rows: number])[] = [
  ['notes', 6],
  ['email_history', 4],
  ['email_oneoff', 3],
  ['sequences', 3],
  ['ai_insights', 4],
];
const right: readonly (readonly [Capability, rows: number])[] = [
  ['contacts', 4],
  ['opportunities', 3],
  ['related_records', 4],
  ['activities', 3],
  ['documents', 3],
];

/** What a quote needs stands with the product that it is about, what a sale leaves with its listing, and news with a competitor. */
const ownCards = new Map<string, readonly (readonly [section: string, rows: number])[]>([
  [
    'product',
    [
      ['entity_details', 3],
      ['pricing_metrics', 5],
      ['pricing_tiers', 3],
    ],
  ],
  [
    'competitor',
    [
      ['entity_details', 5],
      ['news', 4],
    ],
  ],
  [
    'on_market',
    [
      ['entity_details', 5],
      ['net_sheet', 5],
      ['offer_compare', 3],
    ],
  ],
]);

/** A partner has people, deals and mail as an account has, and no definition that says so. */
const ofPartner: readonly Capability[] = ['notes', 'email_history', 'contacts', 'opportunities', 'activities', 'documents'];

function lane(x: number, w: number, cards: readonly (readonly [section: string, rows: number])[]): LayoutEntry[] {
  let y = 1;
  return cards.map(([type, h]) => {
    const entry = { type, enabled: true, x, y, w, h };
    y += h;
    return entry;
  });
}

/** The page of a record type that nobody has arranged yet. */
export function _defaultEntityLayout(type: string, capabilities: readonly string[] = []): LayoutEntry[] {
  const shipped = shippedLayout(type);
  if (shipped) return shipped;
  const all = type === 'partner' ? [...ofPartner, ...capabilities] : capabilities;
  const has = ([name]: readonly [Capability, number]): boolean => all.includes(name);
  const own = ownCards.get(type) ?? [['entity_details', 5] as const];
  const main = left.filter(has);
  if (!main.length) return lane(1, 12, [...own, ...right.filter(has)]);
  return [...lane(1, 7, main), ...lane(8, 5, [...own, ...right.filter(has)])];
}

/** What a company that is kept in life mode, such as a school or a clinic, shows. */
export function lifeCompany(): LayoutEntry[] {
  return [
    { type: 'life_details', enabled: true, w: 12, h: 2 },
    { type: 'life_location', enabled: true, w: 6, h: 3, when: 'address' },
    { type: 'life_obligations', enabled: true, w: 6, h: 3 },
    { type: 'life_orders', enabled: true, w: 6, h: 3 },
    { type: 'life_receipts', enabled: true, w: 6, h: 3 },
    { type: 'life_contracts', enabled: true, w: 6, h: 3 },
    { type: 'life_digest', enabled: true, w: 12, h: 3 },
    { type: 'email_history', enabled: true, w: 12, h: 2 },
    { type: 'documents', enabled: true, w: 6, h: 2 },
    { type: 'notes', enabled: true, w: 6, h: 2 },
  ];
}
