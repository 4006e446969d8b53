/** What an account runs: as typed on its record, then as its brief read it. */
import { techStackOf } from '#book/companies/shared/tech-stack.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import type { AccountBrief } from '#day/briefs/shared/account-brief.ts';
import { inLine, withoutSource } from './lines.ts';

export const TITLE = 'Tech stack';
export const MAX = 12;

type Field = readonly [field: string, label?: string];
/** The record's own card takes these over with its first edit, and shows from then on what became of them. */
const older: readonly Field[] = [['techStack'], ['tech_stack'], ['companyTech']];
/** In this order. One with a label holds a single technology, the others a list. */
const fields: readonly Field[] = [
  ['technologies'],
  ['technology'],
  ['tech'],
  ['platform', 'Platform'],
  ['ecommercePlatform', 'Commerce platform'],
  ['commercePlatform', 'Commerce platform'],
  ['erp', 'ERP'],
  ['cms', 'CMS'],
];

function itemsOf(value: unknown, isSingle: boolean): unknown[] {
  if (Array.isArray(value)) return value;
  if (typeof value === 'string') return isSingle ? [value] : value.split(/[,;\n]/);
  return [];
}

/** What is typed on the record, the categories of its own card first. */
export function fromRecord(company: object | null | undefined): string[] {
  const record = { ...company } as Fields;
  const typed = record['companyTechStack'];
  const byCategory = Object.entries(techStackOf(record)).map(([category, used]) => inLine(`${category}: ${used}`, 120));
  const plain = typeof typed === 'string' && !typed.trim().startsWith('{') ? itemsOf(typed, false).map((item) => inLine(item, 120)) : [];
  const others = [...(byCategory.length ? [] : older), ...fields].flatMap(([field, label]) =>
    itemsOf(record[field], label !== undefined).flatMap((item) => {
      const { name, label: called } = Object(item) as { name?: unknown; label?: unknown };
      const text = inLine(typeof item === 'string' ? item : name || called, 120);
      return text ? (label ? `${label}: ${text}` : text) : [];
    }),
  );
  return [...byCategory, ...plain.filter(Boolean), ...others];
}

/** The first spelling of each counts. */
export function listOf(brief: Pick<AccountBrief, 'tech'> | null | undefined, company: object | null | undefined): string[] {
  const read = [brief?.tech ?? []]
    .flat()
    .map((fact) => withoutSource(typeof fact === 'string' ? fact : String(Reflect.get(fact, 'text') ?? '')));
  const byKey = new Map<string, string>();
  for (const entry of [...fromRecord(company), ...read]) {
    const text = inLine(entry, 240);
    const key = text
      .toLowerCase()
      // C, C++ and C# are three.
      .replace(/[^\p{L}\p{N}+#]+/gu, ' ')
      .trim();
    if (key && !byKey.has(key)) byKey.set(key, text);
  }
  return [...byKey.values()].slice(0, MAX);
}

export function bodyOf(brief: Pick<AccountBrief, 'tech'> | null | undefined, company: object | null | undefined): string {
  return listOf(brief, company)
    .map((entry) => `- ${entry}`)
    .join('\n');
}
