import { capital } from '#core/shared/capital.ts';

/** Words that are written in their own way. */
const _EDT_WORDS: { readonly [word: string]: string } = {
  hq: 'HQ',
  id: 'ID',
  url: 'URL',
  arr: 'ARR',
  mrr: 'MRR',
  acv: 'ACV',
  icp: 'ICP',
  sku: 'SKU',
  vat: 'VAT',
  zip: 'ZIP',
  mls: 'MLS',
  hoa: 'HOA',
  ai: 'AI',
  crm: 'CRM',
  seo: 'SEO',
  api: 'API',
  faq: 'FAQ',
  roi: 'ROI',
  ceo: 'CEO',
  cfo: 'CFO',
  cto: 'CTO',
  linkedin: 'LinkedIn',
  youtube: 'YouTube',
  sqft: 'Sq Ft',
};

/** A field's key as a label: `winRate` is "Win Rate", `hqLocation` "HQ Location". */
export function _edtHumanize(key: string): string {
  const words = key
    .replaceAll('linkedIn', 'Linkedin')
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/([A-Z])([A-Z][a-z])/g, '$1 $2')
    .replaceAll('_', ' ')
    .trim();
  if (!words) return '';
  return words
    .split(/\s+/)
    .map((word) => (/^[A-Z]{2,}$/.test(word) ? word : (_EDT_WORDS[word.toLowerCase()] ?? capital(word))))
    .join(' ');
}
