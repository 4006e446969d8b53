import { expect, test } from 'vitest';
import { _docCategoryOf } from './document-category.ts';

test('a document is filed by the first kind that its name tells', () => {
  const names = {
    'Harbor_NDA-final.pdf': 'Contract',
    'Q3 pricing deck.pptx': 'Proposal',
    'one-pager.pdf': 'Marketing',
    'Harbor (NDA, signed).pdf': 'Contract',
    'Rechnung_4711.pdf': 'Invoice',
    'Rahmenvertrag Müller.docx': 'Contract',
    'Invoice4711.pdf': 'Invoice',
    'SignedNDA.pdf': 'Contract',
    'Quotes 2026.zip': 'Proposal',
    'Rechnungen März.pdf': 'Invoice',
    'Berechnung.xlsx': '',
    'Billé.pdf': '',
    'photo.jpg': '',
    'termsheetish.doc': '',
  };
  for (const [name, category] of Object.entries(names)) expect(_docCategoryOf(name), name).toBe(category);
});
