import type { Store } from '#core/server/store.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Lookup, TaskWho } from './door.ts';

export function _taskWhoCtx(
  { get }: Pick<Store, 'get'>,
  { nameOf = (person) => displayName('contact', person) }: Partial<Pick<TaskWho, 'nameOf'>> = {},
): TaskWho {
  return {
    peopleById: lookup((id) => get('lead', id) ?? get('contact', id)),
    coById: lookup((id) => {
      const company = get('company', id);
      return company && String(company.companyName || company.name || '');
    }),
    oppsById: lookup((id) => get('opportunity', id)),
    notesById: lookup((id) => get('note', id)),
    nameOf,
  };
}

function lookup<Value>(read: (id: string) => Value | null): Lookup<Value> {
  const known = new Map<string, Value | undefined>();
  return {
    get(id) {
      if (!known.has(id)) known.set(id, read(id) ?? undefined);
      return known.get(id);
    },
    set: (id, value) => void known.set(id, value),
  };
}
