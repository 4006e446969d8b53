import { nameOf, type Document } from './document.ts';

const categories: readonly [category: string, words: RegExp][] = [
  [
    'Contract',
    / (nda|non ?disclosure|msa|sow|statement of work|agreement|contract|amendment|addendum|terms|eula|license|\p{L}*vertrag|contrat|contrato|contratto|overeenkomst)s? /u,
  ],
  ['Legal', / (legal|counsel|compliance|dpa|gdpr|policy|waiver)s? /],
  [
    'Proposal',
    / (proposal|quote|quotation|estimate|pricing|rfp|rfq|angebote?|kostenvoranschlag|devis|presupuesto|preventivo|offerta|offerte)s? /,
  ],
  [
    'Invoice',
    / (invoice|receipt|statement|folio|bill|(?:schluss|teil|abschlags)?rechnung(?:en)?|quittung|facture|factura|fattura|factuur|faktura)s? /,
  ],
  ['Presentation', / (deck|presentation|slides|ppt|pptx|präsentation|présentation|presentación)s? /],
  ['Report', / (report|analysis|assessment|audit|review)s? /],
  ['Marketing', / (brochure|flyer|datasheet|case study|one ?pager)s? /],
];

/** What kind of document a file is, by its name; empty when the name doesn't tell. */
export function _docCategoryOf(fileName: string): string {
  const words = ` ${fileName
    .normalize()
    // Programs name what they save `Invoice4711` or `SignedContract`.
    .replace(/(?<=\p{Ll})(?=\p{Lu})|(?<=\p{L})(?=\p{N})/gu, ' ')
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
