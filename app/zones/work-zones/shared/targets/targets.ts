/** The accounts on a Work Zone that its reader is to work on, and where each of them stands. */
import type { Company } from '#book/companies/shared/company.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { toCsv, type CsvMark } from '#book/records/shared/sheet-files.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { Lens, WorkZone } from '#zones/hub/shared/work-zone.ts';
import { mostBulkIds } from '#zones/hub/shared/work-forms.ts';
import { STATE_WORDS, STATES, type TargetState, type WorkPerson } from '#zones/hub/shared/work.ts';
import { day } from '../sections/lines.ts';

export interface TargetMark {
  state: TargetState;
  by: string;
  at: string;
}
/** A list of accounts that the reader asks for; it may come in several parts. */
export interface TargetAsk {
  id: string;
  by: string;
  at: string;
  names: string[];
  parts: string[];
  status: 'open' | 'done';
  doneAt?: string;
  site?: string;
  note?: string;
  /** How many of the names are one account on file, could be several, or are none. */
  found: number;
  unsure: number;
  missing: number;
}
declare module '#zones/hub/shared/work-zone.ts' {
  interface WorkZone {
    /** By account: where a target stands; one that nobody moved is not here. */
    targets?: { [cid: string]: TargetMark };
    targetAsks?: TargetAsk[];
  }
}

/** An account's id, as readers may send it. */
const CID = /^[\w.:@-]{1,48}$/;

/** Each id once; what is none goes. */
export function cidsOf(ids: readonly unknown[]): string[] {
  const known = ids.map((id) => String(id ?? '').trim()).filter((id) => CID.test(id));
  return [...new Set(known)].slice(0, mostBulkIds);
}

export function isTarget({ accounts }: Pick<WorkZone, 'accounts'>, cid: string): boolean {
  return accounts.some((one) => one.cid === cid && one.target === true);
}

/** A web address alone, and not a name with dots, such as "J.P. Orlick" or "Orlick.com". */
const siteAlone = /^(?:(?:https?:\/\/|www\.)\S+|[a-z\d-]+(?:\.[a-z\d-]+)*\.[a-z]{2,}(?:\/\S*)?)$/;
export const isSite = (text: string): boolean => siteAlone.test(text);

/** As it was first written; what differs in case alone is the same. */
export function eachOnce(names: readonly string[]): string[] {
  const said = new Set(['']);
  return names.filter((name) => !said.has(name.toLowerCase()) && said.add(name.toLowerCase()));
}

const isState = (word: string | undefined): word is TargetState => STATES.includes(word as TargetState);

export function standingOf({ targets }: Pick<WorkZone, 'targets'>, cid: string): TargetMark {
  const mark = targets && Object.hasOwn(targets, cid) ? targets[cid] : undefined;
  return { state: isState(mark?.state) ? mark.state : 'new', by: cut(mark?.by, 90), at: cut(mark?.at, 30) };
}

/** Moves a target on the record that is given; false where that changes nothing. */
export function applyState(wz: Pick<WorkZone, 'accounts' | 'targets'>, cid: string, state: string, by: string, at: string): boolean {
  const [id, moved] = [cid.trim(), state.trim().toLowerCase()];
  if (!isState(moved) || !isTarget(wz, id) || standingOf(wz, id).state === moved) return false;
  wz.targets = { ...wz.targets, [id]: { state: moved, by: cut(by, 90), at: cut(at, 30) } };
  return true;
}

export interface TargetRow extends TargetMark {
  cid: string;
  name: string;
  addedAt: string;
  hasDeal: boolean;
  /** Open and closed ones. */
  deals: number;
}

export function rowsOf(
  wz: Pick<WorkZone, 'accounts' | 'targets'>,
  companies: readonly Company[],
  oppsBy: ReadonlyMap<string, readonly Partial<Opportunity>[]>,
): TargetRow[] {
  const byId = new Map(companies.map((company) => [company.id, company]));
  // Two accounts that were merged are one.
  return [...new Map(wz.accounts.map((one) => [one.cid, one])).values()]
    .flatMap(({ cid, addedAt, target }): TargetRow | [] => {
      const company = target ? byId.get(cid) : undefined;
      if (!company) return [];
      const deals = oppsBy.get(cid) ?? [];
      const name = cut(displayName('company', company), 120);
      return { cid, name, ...standingOf(wz, cid), addedAt, hasDeal: deals.some(isOpen), deals: deals.length };
    })
    .sort((a, b) => a.name.localeCompare(b.name));
}

export function csv(rows: readonly TargetRow[], mark?: CsvMark): string {
  const headings = ['Account', 'Where it stands', 'Last moved by', 'Last moved', 'Added', 'Has a deal'];
  const cells = rows.map(({ name, state, by, at, addedAt, deals }) => [
    name,
    STATE_WORDS[state],
    by,
    at && day(at),
    addedAt && day(addedAt),
    deals > 0 ? 'yes' : '',
  ]);
  return toCsv({ name: 'Targets', headings, rows: cells }, mark);
}

/** A partner learns who works at a target, and no address. */
export function contactsFor(contacts: readonly WorkPerson[], lens: Lens | string | undefined, target: boolean): WorkPerson[] {
  if (lens !== 'partner' || !target) return [...contacts];
  return contacts
    .filter(({ name }) => name && !name.includes('@'))
    .map(({ name, title }) => ({ name: cut(name, 80), title: cut(title, 80), email: '' }));
}
