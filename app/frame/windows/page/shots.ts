import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'beside', address: '/?zvwin=companies' },
  { name: 'record-beside', address: '/?zvwin=companies&zvrole=records&zvopen=company:company-1' },
  { name: 'split', call: ['_zvSplitOpen', 'right', 'company', 'company-1', 'Marsvik Seafood', 'building'] },
];
