import { ask } from '#core/page/ask.ts';
import { isTableName } from '#core/shared/records.ts';
import { gridRows } from '../../shared/grid-rows.ts';
import type { RecordOption } from '../bulk/record-options.ts';

interface Source {
  fields: readonly string[];
  label(values: readonly unknown[]): unknown;
  group?: string;
  /** At most so many, in the order of their names. */
  most?: number;
}
const person = ([first, last, name, email]: readonly unknown[]): unknown => [first, last].filter(Boolean).join(' ') || name || email;
const sources: { readonly [type: string]: Source } = {
  opportunity: { fields: ['name'], label: ([name]) => name, group: 'Opportunity' },
  contact: { fields: ['firstName', 'lastName', 'name', 'email'], label: person, group: 'Contact', most: 500 },
};
const usual: Source = { fields: ['name', 'title'], label: ([name, title]) => name || title };

/** The records of a type that can be picked; none when they can't be read. */
export async function _ceGatherRecordsOfType(type: string): Promise<RecordOption[]> {
  const { fields, label, group = type, most } = (Object.hasOwn(sources, type) && sources[type]) || usual;
  const answer = isTableName(type) ? await ask(gridRows, { type, fields: JSON.stringify(fields) }) : undefined;
  if (!answer?.ok) return [];
  const options = answer.rows.map(([id, ...values]) => ({ type, id: String(id), label: String(label(values) || id), group }));
  return most ? options.toSorted((a, b) => a.label.localeCompare(b.label)).slice(0, most) : options;
}
