import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'files', call: ['_zvDocsOpen'] },
  { name: 'documents', call: ['goPanel', 'documents'] },
  { name: 'files-account', call: ['_zvDocsOpenFor', 'company-2'] },
  { name: 'files-expenses', call: ['_zvDocsOpenFolder', 'folder-trips'] },
  { name: 'files-web-page', call: ['_zvWebResOpen'] },
];
