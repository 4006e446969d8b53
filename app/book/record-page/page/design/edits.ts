import type { CardDesign } from '#book/records/shared/card-design.ts';

/** More stats than this don't fit under a record's name. */
export const mostStats = 4;
const columns = 12;
const usualSpan = 4;

/** Keys are the same whatever their capitals. */
export const isKey =
  (key: string) =>
  (one: string): boolean =>
    one.toLowerCase() === key.toLowerCase();

/** The group that holds a field, and the field's place in it. */
function placeIn({ groups }: CardDesign, key: string): { group: number; at: number } | undefined {
  const isIt = isKey(key);
  const group = groups.findIndex(({ fields }) => fields.some(([one]) => isIt(one)));
  return group < 0 ? undefined : { group, at: groups[group]!.fields.findIndex(([one]) => isIt(one)) };
}

/** Puts a field among the stats; it keeps its place in its group. Tells whether there was room. */
export function putOnTop(design: CardDesign, key: string, at: number = mostStats): boolean {
  const others = design.hero.filter((one) => !isKey(key)(one));
  if (others.length >= mostStats) return false;
  design.hero = others.toSpliced(at, 0, key);
  return true;
}

export function takeDown(design: CardDesign, key: string): void {
  design.hero = design.hero.filter((one) => !isKey(key)(one));
}

/** Takes a field out of its group; gives how wide it was there. */
export function takeOut(design: CardDesign, key: string): number | undefined {
  const from = placeIn(design, key);
  return from && design.groups[from.group]!.fields.splice(from.at, 1)[0]?.[1];
}

/** Puts a field into a group, from wherever it was. */
export function putInGroup(design: CardDesign, key: string, { group, at }: { group: number; at: number }, span: number = usualSpan): void {
  const from = placeIn(design, key);
  const target = design.groups[group];
  if (!target) return;
  const width = takeOut(design, key) ?? span;
  // What stood before the target has moved up.
  target.fields.splice(from?.group === group && from.at < at ? at - 1 : at, 0, [key, width]);
}

/** Moves a field one place on in the card, into the next group where its own one ends. */
export function nudge(design: CardDesign, key: string, by: 1 | -1): void {
  const from = placeIn(design, key);
  if (!from) return;
  const { fields } = design.groups[from.group]!;
  const next = from.at + by;
  if (next >= 0 && next < fields.length) fields.splice(next, 0, ...fields.splice(from.at, 1));
  else nudgeGroup(design, key, by);
}

/** Moves a field into the group before or after its own. */
export function nudgeGroup(design: CardDesign, key: string, by: 1 | -1): void {
  const group = (placeIn(design, key)?.group ?? -1) + by;
  const target = design.groups[group];
  if (target) putInGroup(design, key, { group, at: by > 0 ? 0 : target.fields.length });
}

export function widen(design: CardDesign, key: string, span: (now: number) => number): void {
  const from = placeIn(design, key);
  const field = from && design.groups[from.group]!.fields[from.at];
  if (field) field[1] = Math.max(1, Math.min(columns, span(field[1])));
}
