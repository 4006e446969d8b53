import { ask } from '#core/page/ask.ts';
import { isTableName } from '#core/shared/records.ts';
import { gridRows } from '../../shared/grid-rows.ts';
import type { Types } from '../../shared/type-routes.ts';
import { typeList } from '../../shared/type-routes.ts';

/** A record that can be picked. */
export interface RecordOption {
  type: string;
  id: string;
  label: string;
  group: string;
}

function chosenTypes(types: Types, wanted?: string | readonly string[] | null): string[] {
  const all = Object.keys(types);
  if (typeof wanted === 'object' && wanted) return all.filter((type) => wanted.includes(type));
  return wanted ? all.filter((type) => type === wanted) : all;
}

async function optionsOf(type: string, group: string): Promise<RecordOption[]> {
  const answer = isTableName(type) ? await ask(gridRows, { type, fields: JSON.stringify(['name', 'title', 'label']) }) : undefined;
  if (!answer?.ok) return [];
  return answer.rows.map(([id, ...names]) => ({ type, id, label: String(names.find(Boolean) ?? id), group }));
}

/** The records of the types that users defined, of one of them or of several; what can't be read is left out. */
export async function _etGatherEntityRecordOptions(typeFilter?: string | readonly string[] | null): Promise<RecordOption[]> {
  const answer = await ask(typeList, {});
  const types = answer.ok ? answer.types : {};
  const options: RecordOption[] = [];
  for (const type of chosenTypes(types, typeFilter)) options.push(...(await optionsOf(type, types[type]?.label || type)));
  return options;
}
