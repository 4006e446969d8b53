/** The lists of account names that a reader sends, kept until the owner has worked through them. */
import { cut } from '#zones/hub/shared/cut.ts';
import { listedNames, mostListedNames } from '#zones/hub/shared/work-forms.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { Work } from '#zones/hub/shared/work.ts';
import { eachOnce, type TargetAsk } from './targets.ts';

const MAX_NAMES = mostListedNames;
const MAX_ASKS = 20;
const shownNames = 8;

interface ListForm {
  fields: Readonly<Record<string, string>>;
  by: string;
  at: string;
}
/** How many of the names are one account on file, could be several, or are none. */
export type Count = (names: readonly string[]) => Pick<TargetAsk, 'found' | 'unsure' | 'missing'>;

/** Files the parts of lists on the record that is given; gives the lists that are new. */
export function takeLists(wz: Pick<WorkZone, 'targetAsks'>, forms: readonly ListForm[], count: Count, nowIso: string): TargetAsk[] {
  const lists = new Map((wz.targetAsks ?? []).map((list) => [list.id, list]));
  const opened: string[] = [];
  for (const { fields, by, at } of forms) {
    const { key, part = '', site = '', note = '' } = fields;
    const names = listedNames({ ...fields }).map((name) => cut(name.trim(), 200));
    const id = cut(key || at || nowIso, 40);
    const before = lists.get(id);
    const partName = cut(part, 6);
    if (!names.some(Boolean) || before?.parts.includes(partName)) continue;
    if (!before) opened.push(id);
    const list: Omit<TargetAsk, keyof ReturnType<Count>> = before ?? {
      id,
      by: cut(by, 90),
      at: cut(at || nowIso, 30),
      names: [],
      parts: [],
      status: 'open',
    };
    const kept = eachOnce([...list.names, ...names]).slice(0, MAX_NAMES);
    lists.set(id, {
      ...list,
      names: kept,
      parts: [...list.parts, partName],
      site: list.site || cut(site, 200),
      note: list.note || cut(note, 300),
      ...count(kept),
    });
  }
  wz.targetAsks = [...lists.values()].slice(-MAX_ASKS);
  return opened.flatMap((id) => lists.get(id) ?? []);
}

const listed = ({ targetAsks = [] }: Pick<WorkZone, 'targetAsks'>): TargetAsk[] =>
  targetAsks.filter(({ id, names }) => id && names.length > 0);

/** What the page shows of the lists that wait. */
export function pageAsks(wz: Pick<WorkZone, 'targetAsks'>): NonNullable<Work['targetAsks']> {
  return listed(wz)
    .filter(({ status }) => status !== 'done')
    .slice(-MAX_ASKS)
    .map(({ id, names, at }) => ({
      id,
      names: names.slice(0, shownNames).map((name) => cut(name, 120)),
      more: Math.max(0, names.length - shownNames),
      status: 'open',
      at,
    }));
}

export type ShownAsk = Omit<TargetAsk, 'parts' | 'doneAt'>;

export function asksOf(wz: Pick<WorkZone, 'targetAsks'>): ShownAsk[] {
  return listed(wz).map(({ id, by, at, site, note, names, found = 0, unsure = 0, missing = 0, status }) => ({
    id,
    by,
    at,
    ...(site && { site }),
    ...(note && { note }),
    names: names.slice(0, MAX_NAMES),
    found,
    unsure,
    missing,
    status: status === 'done' ? 'done' : 'open',
  }));
}
