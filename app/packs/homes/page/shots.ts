import type { Shot } from '#core/page/shot.ts';

const pack = 'real_estate';

export const shots: Shot[] = [
  { name: 'listing', pack, record: ['on_market', '18 Juniper Lane — Listing'] },
  { name: 'buyer-search', pack, record: ['buyer_need', 'Ana Whitfield — search'] },
  { name: 'buyer-zone', pack, record: ['buyer_zone', 'Whitfield Rudi Zadu'] },
  { name: 'buyer-zone-email', pack, record: ['buyer_zone', 'Whitfield Rudi Zadu'], press: 'Email' },
  { name: 'buyer-zone-text', pack, record: ['buyer_zone', 'Whitfield Rudi Zadu'], press: 'Text' },
  { name: 'buyer-zone-edit', pack, record: ['buyer_zone', 'Whitfield Rudi Zadu'], press: 'Edit' },
  { name: 'zones-page', pack, call: ['goPanel', 're-zones'] },
  { name: 'zones-pull', pack, call: ['goPanel', 're-zones'], press: 'pull a site once' },
  { name: 'transaction', pack, record: ['transaction', '88 Orchard Way'] },
  { name: 'homes-matches', pack: 'real_estate', call: ['_zvsAsk', 'matches'] },
  { name: 'homes-seller', pack: 'real_estate', call: ['_zvsAsk', 'create a seller page for 18 juniper'] },
  { name: 'homes-open-house', pack, call: ['_zvsAsk', 'create an open house for 18 juniper'] },
  { name: 'homes-add-buyer', pack, call: ['_zvsAsk', 'add buyer Dana Klee'] },
  { name: 'homes-board', pack, call: ['goPanel', 'matches'] },
  { name: 'buyer-profile', pack, record: ['contact', 'Ana Whitfield'], press: 'Homes' },
  { name: 'homes-find', pack, call: ['_zvsWizOpen', 'find_home'] },
];
