import type { App } from '#core/server/app.ts';
import type { Incoming } from '#core/server/store.ts';
import { firstText } from '../shared/first-text.ts';
import { heldUnder } from '../shared/type-definition.ts';
import { customTypes } from './door.ts';

/** In place: whichever way a record of an own type comes in, its name stands where all look for it. */
export function keepNameInPlace({ table, record }: Incoming, { use }: App): void {
  if (!use(customTypes).all().has(table)) return;
  const named = record as { [field: string]: unknown };
  for (const field of Object.keys(named)) {
    if (heldUnder(field) === field) continue;
    named['name'] = firstText(named, field, 'name');
    delete named[field];
  }
}
