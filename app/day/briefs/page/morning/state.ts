/** What the morning brief's page holds between two drawings. */
import { wasTouched } from '#core/page/rewrite.ts';
import type { BriefExtras, ItemRef, LinkedinTouch, MorningBrief, Muted } from '../../shared/morning-brief.ts';

/** The brief that was drawn last; `_briefSel` holds the ticked lines of each section, and `_briefExtras` what stands beside them. */
export let _briefData: MorningBrief | undefined;
export let _briefExtras: BriefExtras | undefined;
export let _briefMuted: Muted[] = [];
export const _briefSel: Map<string, Set<string>> = new Map();
export const _briefLiCache: Map<string, LinkedinTouch> = new Map();

/** Something on the page was ticked or taken away by hand, so the next drawing can't leave it as it is. */
export function briefTouched(): void {
  wasTouched(document.getElementById('briefBody'));
}

export function keepBrief(brief: MorningBrief): void {
  // The tiles at the head, which are made of the summary, come after the drawing.
  if (JSON.stringify(brief.summary) !== JSON.stringify(_briefData?.summary)) briefTouched();
  _briefData = brief;
  _briefLiCache.clear();
  for (const touch of brief.linkedin) _briefLiCache.set(touch.id, touch);
}
export function keepExtras(extras: BriefExtras): void {
  _briefExtras = extras;
}
export function keepMuted(muted: Muted[]): void {
  _briefMuted = muted;
}

/** The sections whose lines can be ticked, with the type of those that don't say it themselves. */
export const selectable = { hot: '', stalling: 'opportunity' } as const;
export type Selectable = keyof typeof selectable;

export function itemsOf(section: Selectable): ItemRef[] {
  const items: readonly { id: string; type?: string }[] = _briefData?.[section] ?? [];
  return items.map(({ id, type }) => ({ type: type ?? selectable[section], id }));
}

export const keyOf = ({ type, id }: ItemRef): string => `${type}|${id}`;

/** What is ticked stays so while the page is drawn anew, as long as it is listed. */
export function keepPicked(): void {
  for (const section of Object.keys(selectable) as Selectable[]) {
    const listed = new Set(itemsOf(section).map(keyOf));
    for (const key of _briefSel.get(section) ?? []) if (!listed.has(key)) _briefSel.get(section)?.delete(key);
  }
}

/** Takes an item out of every list, as a snooze does without another look at the server. */
export function _briefPurgeEverywhere(id: string): void {
  if (!_briefData) return;
  const lists = _briefData as object as Record<string, unknown>;
  for (const [key, items] of Object.entries(lists)) {
    if (!Array.isArray(items)) continue;
    const left = (items as { id?: string; activityId?: string }[]).filter((one) => (one.id ?? one.activityId) !== id);
    // Of a long list the page holds the first alone.
    if (key in _briefData.summary) _briefData.summary[key]! -= items.length - left.length;
    lists[key] = left;
  }
  if (_briefExtras) _briefExtras.closing = _briefExtras.closing.filter((deal) => deal.id !== id);
  for (const idea of _briefData.bizIdeas) idea.people = idea.people.filter((person) => person.id !== id);
}
