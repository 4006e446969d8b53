import type { Headings } from '#book/imports/shared/column-names.ts';

/** What creators call the columns of their content plans and deals. */
export const creatorHeadings: { readonly [type: string]: Headings } = {
  content_piece: [
    ['url', /^(?:(?:video|post|live) )?(?:link|url)$/i],
    ['format', /^(?:content )?type$/i],
    ['publishDate', /^(?:(?:publish(?:ed|ing)?|post(?:ing)?|release|air|go-?live) )?date$|^published(?: on)?$/i],
  ],
  brand_deal: [
    ['brand', /^(?:sponsor|company|client)$/i],
    ['rate', /^(?:(?:deal |total )?(?:fee|value|amount|price)|budget)$/i],
    ['paymentDue', /^(?:payment|invoice) due(?: date)?$/i],
  ],
};
