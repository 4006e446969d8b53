import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { type NewNames, withNewKeys } from '#book/records/shared/new-names.ts';
import { clockId } from './clocks.ts';

/** What stood under an old name takes the place of what is under the new one. */
function moved<Value>(names: NewNames, given: { [field: string]: Value }): { [field: string]: Value } {
  const [others, named] = [false, true].map((isNamed) =>
    Object.entries(given).filter(([field]) => Object.hasOwn(names, field) === isNamed),
  );
  return withNewKeys(names, Object.fromEntries([...others!, ...named!]));
}

/** A field that got another name was last written when it was: else a value that only moved would win over a colleague's edit. */
export async function moveClocks({ store }: App, type: string, names: NewNames): Promise<void> {
  const all = Object.fromEntries(
    Object.entries(names).flatMap(([from, to]) => [
      [from, to],
      [`${from}Ref`, `${to}Ref`],
    ]),
  );
  const isNamed = (fields: object): boolean => Object.keys(fields).some((field) => Object.hasOwn(all, field));
  await eachInSteps(await store.findLiteSoon('rec_clock', []), ({ id }) => {
    const clock = id.startsWith(clockId(type, '')) ? store.get('rec_clock', id) : null;
    if (clock && isNamed(clock.f)) void store.put('rec_clock', { ...clock, f: moved(all, clock.f) });
  });
  // What still waits to leave says in its definition that the fields have their new names.
  for (const { id, change } of store.getAll('rec_outbox'))
    if (change.k === 'rec' && change.type === type && isNamed(change.ft))
      void store.put('rec_outbox', { id, change: { ...change, f: moved(all, change.f), ft: moved(all, change.ft) } });
}
