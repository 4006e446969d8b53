import type { Incoming } from '#core/server/store.ts';
import { dayKey, dayLabel } from '#packs/registry/shared/fields.ts';
import type { DuesPayment, Practice, RaceEntry } from '../shared/club.ts';
import { money, num, str } from './records.ts';

/** What the club's records are called that the app makes. */
export const titles = {
  dues_payment: ({ payer, amount }: Pick<DuesPayment, 'payer' | 'amount'>) => `${str(payer)} · ${money(num(amount))}`,
  practice: ({ series, practiceDate }: Pick<Practice, 'series' | 'practiceDate'>) => `${str(series)} · ${dayLabel(dayKey(practiceDate))}`,
  race_entry: ({ member, race }: Pick<RaceEntry, 'member' | 'race'>) => `${str(member)} · ${str(race)}`,
};

/** A practice that is moved to another day says so in its name, as a payment does whose amount is corrected; unless somebody gave it one. */
export function followTitle({ table, record, previous }: Incoming): void {
  if (!previous || !Object.hasOwn(titles, table)) return;
  const title = titles[table as keyof typeof titles] as (record: object) => string;
  const [now, before] = [record, previous] as { name?: string }[];
  const next = title(record);
  const isWhole = !/^ ·|· $/.test(next);
  if (isWhole && now!.name === before!.name && before!.name === title(previous)) now!.name = next;
}
