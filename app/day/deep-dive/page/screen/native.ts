import type { DeepDiveSection } from './section.ts';

/** The Deep Dive's own sections. A new one is a file beside the others, and a line here. */
export const native: readonly DeepDiveSection[] = [
  { key: 'brief', label: 'Account brief', companiesOnly: true, cards: ['account_brief'], isCard: true },
  { key: 'notes', label: 'Notes', cards: ['notes'], isCard: true },
];
