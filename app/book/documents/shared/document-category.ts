import { nameOf, type Document } from './document.ts';

const categories: readonly [category: string, words: RegExp][] = [
  [
    'Contract',
    / (nda|non ?disclosure|msa|sow|statement of work|agreement|contract|amendment|addendum|terms|eula|license|\p{L}*vertrag|contrat|contrato|contratto|overeenkomst) /u,
  ],
  ['Legal', / (legal|counsel|compliance|dpa|gdpr|policy|waiver) /],
  [
    'Proposal',
    / (proposal|quote|quotation|estimate|pricing|rfp|rfq|angebot|kostenvoranschlag|devis|presupuesto|preventivo|offerta|offerte) /,
  ],
  [
    'Invoice',
    / (invoice|receipt|statement|folio|bill|(?:schluss|teil|abschlags)?rechnung|quittung|facture|factura|fattura|factuur|faktura) /,
  ],
  ['Presentation', / (deck|presentation|slides|ppt|pptx|präsentation|présentation|presentación) /],
  ['Report', / (report|analysis|assessment|audit|review) /],
  ['Marketing', / (brochure|flyer|datasheet|case study|one ?pager) /],
];

/** What kind of document a file is, by its name; empty when the name doesn't tell. */
export function _docCategoryOf(fileName: string): string {
  const words = ` ${fileName
    .normalize()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')} `;
  return categories.find(([, pattern]) => pattern.test(words))?.[0] ?? '';
}

/** The categories that are offered. */
export const _ZV_DOC_CATS: readonly string[] = categories.map(([category]) => category);

/** A document's own category, else the one its name tells, unless a person chose none. */
export function categoryOf(document: Pick<Document, 'docCategory' | 'docCategorySetBy' | 'filename' | 'name'>): string {
  return document.docCategory || (document.docCategorySetBy === 'user' ? '' : _docCategoryOf(nameOf(document)));
}
