/** What counts as an event, and as a live zone of each kind. */

type Row<Field extends string> = { readonly [Key in Field]?: unknown };
export const eventFields = [
  'title',
  'name',
  'startsAt',
  'date',
  'status',
  'archivedAt',
  'deletedAt',
  'eventToken',
  'eventUrl',
  'unpublishedAt',
] as const;
export type EventRow = Row<'id' | (typeof eventFields)[number]>;
export type ZoneFields = Row<'roomToken' | 'unpublishedAt' | 'entityType' | 'variant'>;

/** An event that stands in both tables counts once, as the one that was planned. */
export function eventRows(generic: readonly EventRow[] = [], marketing: readonly EventRow[] = []): EventRow[] {
  const rows = new Map<unknown, EventRow>();
  for (const row of [...marketing, ...generic]) {
    if (!row || row.archivedAt || row.deletedAt || /^cancel/i.test(String(row.status ?? ''))) continue;
    const key = row.id || JSON.stringify([row.title || row.name, row.startsAt || row.date]);
    if (!rows.has(key)) rows.set(key, row);
  }
  return [...rows.values()];
}

export function eventsPublished(rows: readonly EventRow[]): number {
  return rows.filter((row) => (row.eventToken || row.eventUrl) && !row.unpublishedAt).length;
}

export type ZoneKind = 'prospect' | 'work' | 'team' | 'home' | 'booking';

export function zoneKind({ entityType, variant }: ZoneFields): ZoneKind {
  if (entityType === 'booking') return 'booking';
  if (entityType === 'work_zone' || variant === 'work') return 'work';
  if (variant === 'team') return 'team';
  return entityType === 'buyer_zone' ? 'home' : 'prospect';
}

export function zoneSplit(rooms: readonly ZoneFields[]): Record<'zonesProspect' | 'zonesWork' | 'zonesTeam' | 'zonesHome', number> {
  const live = rooms.filter(({ roomToken, unpublishedAt }) => roomToken && !unpublishedAt).map(zoneKind);
  const of = (kind: ZoneKind): number => live.filter((one) => one === kind).length;
  return { zonesProspect: of('prospect'), zonesWork: of('work'), zonesTeam: of('team'), zonesHome: of('home') };
}
