import type { Store } from '#core/server/store.ts';
import type { RecordOf } from '#core/shared/records.ts';

const day = 86_400_000;
type Starting = 'activity' | 'meeting';
const startFields: { readonly [Type in Starting]: keyof RecordOf<Type> } = { activity: 'meetingStart', meeting: 'startsAt' };

/** What begins between two moments, whoever has it; found by index. */
export async function startingBetween<Type extends Starting>(
  store: Store,
  type: Type,
  from: number,
  to: number,
): Promise<RecordOf<Type>[]> {
  const field = startFields[type];
  // A start written with a zone of its own stands up to a day from its place.
  const [first, last] = [from - day, to + day].map((at) => new Date(at).toISOString()) as [string, string];
  return (await store.findBetween(type, [field], first, last)).filter((one) => {
    const start = Date.parse(String(one[field]));
    return start >= from && start <= to;
  });
}
