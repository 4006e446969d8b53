/** When each field of a record was last written, as colleagues know it. */
import type { App } from '#core/server/app.ts';
import type { AnyRecord, BaseRecord } from '#core/shared/records.ts';
import type { Clock } from '../../shared/record-sync.ts';

/** Names a record wherever its type must be known with it. */
export const clockId = (type: string, id: string): string => `${type}:${id}`;
export const typeAndId = (name: string): [type: string, id: string] => [
  name.slice(0, name.indexOf(':')),
  name.slice(name.indexOf(':') + 1),
];

export const _rsClockGet = ({ store }: App, type: string, id: string): Clock | null => store.get('rec_clock', clockId(type, id));
export type ClockFields = Omit<Clock, keyof BaseRecord>;
export function _rsClockPut(
  { store }: App,
  type: string,
  id: string,
  { f, seen, deletedAt, under, erased, instead, aud }: ClockFields,
): void {
  void store.put('rec_clock', {
    id: clockId(type, id),
    f,
    ...(seen && { seen }),
    ...(deletedAt && { deletedAt }),
    ...(under && { under }),
    ...(erased && { erased }),
    ...(instead && { instead }),
    ...(aud && { aud }),
  });
}

const pairOf = (a: string, b: string): string => [a, b].toSorted().join('|');

/** When two records were last linked or parted, as colleagues know it; 0 where nobody noted it. */
export const linkedAt = (app: App, a: string, b: string): number => _rsClockGet(app, 'link', pairOf(a, b))?.f['at'] ?? 0;
export const noteLinkedAt = (app: App, a: string, b: string, at: number, under?: string): void =>
  _rsClockPut(app, 'link', pairOf(a, b), { f: { at }, under });

type KeptList = (own: unknown, theirs: unknown, since: number, record: AnyRecord) => unknown;
export const keptListsOf = (app: App, type: string): [field: string, join: KeptList][] =>
  app.gather('keptLists').flatMap((lists) => Object.entries(lists[type] ?? {}));

/** When a record was last written, for fields that have no clock yet. */
export function timeOf(record: AnyRecord): number {
  const times = [record.updatedAt, record['sentAt'], record.createdAt].map((time) => Date.parse(String(time ?? '')));
  return times.find((time) => time > 0) ?? 1;
}
