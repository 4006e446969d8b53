/** The stops of the showing day on screen as they are typed. What is not saved yet outlives a redraw and a look elsewhere. */
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import { newId } from '#core/shared/records.ts';
import type { TeamPerson } from '#packs/events/shared/routes.ts';
import { mostStops } from '../../shared/plan.ts';
import type { ShowingDay, Stop } from '../../shared/showing-day.ts';
import { usualMins } from '../../shared/stops.ts';

export const _SD_MAX_STOPS: number = mostStops;
/** As the rows show them: in the order of typing until they are saved. */
export let _sdStops: Stop[] = [];
export let _sdRec: ShowingDay | null = null;
export let _sdPeopleList: TeamPerson[] = [];

export function holdPeople(people: TeamPerson[]): void {
  _sdPeopleList = people;
}

/** Where the day's page is changed, if not here. */
export let pageKept = '';
export function holdKept(kept: string): void {
  pageKept = kept;
}

/** What is not saved, by day: the stops as typed, and as they were stored when the typing began. */
const unsaved = new Map<string, { base: Stop[]; stops: Stop[] }>();

/** Its id is made here, so that what is typed while it is being saved finds it again. */
export const _sdBlankStop = (): Stop => ({ id: newId('stop-'), mins: usualMins });

const typedFields = { addr: 'address', town: 'town', head: 'headline', blurb: 'blurb' } as const;
/** These stand in the row unseen; a place that is picked fills them. */
export const heldFields = {
  id: 'id',
  lid: 'listingId',
  ltype: 'listingType',
  price: 'price',
  beds: 'beds',
  baths: 'baths',
  agent: 'agentContactId',
  photo: 'photo',
} as const;

/** Reads the stops back from the page. The card may stand there twice, so each row counts once. */
export function _sdCollect(): Stop[] {
  if (!document.getElementById('sdRows')) return _sdStops;
  const rows = new Map<string, HTMLElement>();
  for (const row of document.querySelectorAll<HTMLElement>('[data-sdrow]')) {
    const at = row.dataset['sdrow'] ?? '';
    if (!rows.has(at)) rows.set(at, row);
  }
  return [...rows].map(([at, row]) => {
    const read = (stem: string): string => row.querySelector<HTMLInputElement>(`#sd_${stem}_${at}`)?.value ?? '';
    const id = read('id');
    const stop: Stop = { ..._sdStops.find((one) => one.id === id), id, at: read('at') };
    for (const [stem, field] of Object.entries(typedFields)) stop[field] = read(stem).trim();
    for (const [stem, field] of Object.entries(heldFields)) stop[field] = read(stem);
    const mins = Number.parseInt(read('mins'), 10);
    return { ...stop, mins: Number.isNaN(mins) ? usualMins : mins };
  });
}

/** The fields in which a stop differs from what it was. */
export const changesOf = (stop: Stop, before: Stop | undefined): Partial<Stop> =>
  Object.fromEntries(Object.entries(stop).filter(([field, value]) => value !== (before?.[field as keyof Stop] ?? '')));

/** The stored stops with what was changed here since `base`. */
export function mergeStops(base: readonly Stop[], mine: readonly Stop[], stored: readonly Stop[]): Stop[] {
  const before = new Map(base.map((stop) => [stop.id, stop]));
  const own = new Map(mine.map((stop) => [stop.id, stop]));
  const kept = stored.flatMap((stop) => {
    const typed = own.get(stop.id);
    if (typed) return { ...stop, ...changesOf(typed, before.get(stop.id)) };
    return before.has(stop.id) ? [] : stop;
  });
  const isOnlyHere = (stop: Stop): boolean =>
    !stored.some(({ id }) => id === stop.id) && (!before.has(stop.id) || Object.keys(changesOf(stop, before.get(stop.id))).length > 0);
  return [...kept, ...mine.filter(isOnlyHere)];
}

/** A row that was only opened is no loss. */
const isLoss = ({ base, stops }: { base: Stop[]; stops: Stop[] }): boolean => {
  const filled = stops.filter(({ address, headline, blurb, listingId }) => address || headline || blurb || listingId);
  const isOther = (stop: Stop): boolean =>
    Object.keys(
      changesOf(
        stop,
        base.find(({ id }) => id === stop.id),
      ),
    ).length > 0;
  return filled.length !== base.length || filled.some(isOther);
};
asksBeforeLeaving(() => [...unsaved.values()].some(isLoss));

export const isUnsaved = (dayId: string): boolean => unsaved.has(dayId);

/** Takes a day in hand as it is stored now, with what was typed on it before. */
export function holdDay(day: ShowingDay): void {
  const stored = day.stops ?? [];
  const typed = unsaved.get(day.id);
  _sdRec = day;
  _sdStops = typed ? mergeStops(typed.base, typed.stops, stored) : stored;
  if (typed) unsaved.set(day.id, { base: stored, stops: _sdStops });
}

/** The stops in hand were changed. */
export function holdStops(stops: Stop[]): void {
  if (_sdRec) unsaved.set(_sdRec.id, { base: _sdRec.stops ?? [], stops });
  _sdStops = stops;
}

/** What a day would be saved with: read from the page where the day is on screen. */
export function typedStops(dayId: string): Stop[] | undefined {
  return _sdRec?.id === dayId ? _sdCollect() : unsaved.get(dayId)?.stops;
}

/** The stops as they were stored when the typing began. */
export function storedBefore(dayId: string): Stop[] {
  return (_sdRec?.id === dayId ? _sdRec.stops : unsaved.get(dayId)?.base) ?? [];
}

/** After a save of `sent`: the stored stops take over, with what was typed meanwhile. */
export function holdSaved(dayId: string, sent: readonly Stop[], stored: Stop[]): void {
  const typed = typedStops(dayId) ?? sent;
  const stops = mergeStops(sent, typed, stored);
  const isMore = stops.length !== stored.length || stops.some((stop, at) => Object.keys(changesOf(stop, stored[at])).length > 0);
  if (isMore) unsaved.set(dayId, { base: stored, stops });
  else unsaved.delete(dayId);
  if (_sdRec?.id !== dayId) return;
  _sdRec = { ..._sdRec, stops: stored };
  _sdStops = stops;
}

/** Sets fields of the day in hand that the server has stored. */
export function patchDay(fields: Partial<ShowingDay>): void {
  if (_sdRec) _sdRec = { ..._sdRec, ...fields };
}
