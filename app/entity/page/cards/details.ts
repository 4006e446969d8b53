import { facts } from '#core/page/kit/rows.ts';
import { registerSection } from '#core/page/sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';

/** What the app keeps for itself, and what the page's head shows already. */
const unseen = /^(id|name|companyName|_.*|.*(Id|By|At|Install|Logo|LogoFrom|LogoDomain))$/;

/** `companyCity` reads City. */
function label(key: string): string {
  const words = key.replace(/^(company|person)(?=[A-Z])/, '').replace(/([a-z\d])([A-Z])/g, '$1 $2').replaceAll('_', ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1).toLowerCase();
}

function factsOf(record: AnyRecord): [name: string, value: unknown][] {
  return Object.entries(record).flatMap(([key, value]) => {
    const plain = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
    return plain && !unseen.test(key) ? [[label(key), plain]] : [];
  });
}

const core = ['company', 'contact', 'opportunity'];
for (const type of ['entity_details', ...core.map((name) => `${name}_details`)]) {
  registerSection({
    type,
    label: 'Details',
    desc: 'The fields of the record',
    category: 'core',
    scope: 'record',
    provenance: 'core',
    defaultSize: { w: 3, h: 6 },
    ...(type !== 'entity_details' && { fits: [type.replace('_details', '')] }),
    renderEntity({ record }) {
      const known = factsOf(record);
      return known.length ? facts(known) : '';
    },
  });
}
