import type { Fields } from '#book/records/shared/first-text.ts';

/** What an account uses, by category. */
export type TechStack = { [category: string]: string };

/** The usual categories, in the order in which they are shown. */
export const techCategories = [
  'CRM',
  'Marketing',
  'Website',
  'E-commerce',
  'Analytics',
  'Support',
  'Email',
  'Collaboration',
  'Finance and ERP',
  'HR',
  'Cloud',
  'Security',
  'Development',
] as const;

/** The technologies named in a free text, each once, in its first spelling. */
export function _splitTech(text: string): string[] {
  const found = new Map<string, string>();
  for (const piece of text.split(/[,;|\n\r]/)) {
    const name = piece.trim();
    if (name && !found.has(name.toLowerCase())) found.set(name.toLowerCase(), name);
  }
  return [...found.values()];
}

function storedStack(value: unknown): Record<string, unknown> {
  if (typeof value !== 'string')
    return value && typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
  try {
    return value.trim().startsWith('{') ? storedStack(JSON.parse(value)) : {};
  } catch {
    return {};
  }
}

/** The filled categories of an account, the usual ones first. */
export function techStackOf(record: Fields): TechStack {
  const stored = storedStack(record['companyTechStack']);
  const usual: readonly string[] = techCategories;
  const categories = [...usual.filter((one) => Object.hasOwn(stored, one)), ...Object.keys(stored).filter((one) => !usual.includes(one))];
  const entries = categories.map((category) => [category, [stored[category]].flat().filter(Boolean).join(', ').trim()] as const);
  return Object.fromEntries(entries.filter(([, used]) => used));
}

/** What older copies and imports hold as one text, or as a list. */
export function oldTechText(record: Fields): string {
  const { companyTechStack } = record;
  const plain = typeof companyTechStack === 'string' && !companyTechStack.trim().startsWith('{') ? companyTechStack : '';
  const texts = [plain, ...['companyTech', 'tech_stack', 'techStack'].map((key) => [record[key]].flat().filter(Boolean).join(', '))];
  return texts.find((text) => text.trim()) ?? '';
}

/** What an edit begins with. A stack that is one text still would be lost under the first category that is added. */
export function stackToEdit(record: Fields): TechStack {
  const stack = techStackOf(record);
  const old = Object.keys(stack).length ? '' : _splitTech(oldTechText(record)).join(', ');
  return old ? { Other: old } : stack;
}
