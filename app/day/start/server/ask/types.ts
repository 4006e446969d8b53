import type { App } from '#core/server/app.ts';
import { isTableName, tableName, type Table } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { pluralLabel, singularLabel } from '#book/records/shared/type-label.ts';

/** A record type with the words by which typed text names it. */
export interface TypeWords {
  type: Table;
  label: string;
  plural: string;
  /** In lower case. */
  words: readonly string[];
  isPlace: boolean;
}

const builtIn: readonly (readonly [type: Table, ...words: string[]])[] = [
  ['company', 'companies', 'company', 'accounts', 'account', 'organizations', 'organization'],
  ['contact', 'contacts', 'contact', 'people', 'person'],
  ['opportunity', 'deals', 'deal', 'opportunities', 'opportunity'],
  ['lead', 'leads', 'lead'],
  ['product', 'products', 'product'],
  ['document', 'documents', 'document', 'files', 'file'],
];

/** The types that this install has records of, the app's own first. */
export function types({ use }: Pick<App, 'use'>): TypeWords[] {
  const own = builtIn.map(([type, ...words]): TypeWords => ({
    type,
    label: singularLabel(type),
    plural: pluralLabel(type),
    words,
    isPlace: false,
  }));
  const known = new Set<string>(own.map(({ type }) => type));
  const custom = [...use(customTypes).all()].flatMap(([type, definition]): TypeWords[] => {
    if (known.has(type) || !isTableName(type)) return [];
    const label = definition.labelSingular || definition.label || type;
    const plural = definition.label || `${label}s`;
    const words = [plural.toLowerCase(), label.toLowerCase(), type.replaceAll('_', ' ')];
    return [{ type: tableName(type), label, plural, words: [...new Set(words)], isPlace: definition.isPlace === true }];
  });
  return [...own, ...custom];
}
