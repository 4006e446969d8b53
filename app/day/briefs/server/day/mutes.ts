/** What the user took off the brief: a mute holds everywhere, a snooze in its own section. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { isTableName, type BaseRecord } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { briefMutes, briefSnooze, unmute, type ItemRef, type MuteMode } from '../../shared/morning-brief.ts';

interface BriefDismissal extends BaseRecord {
  entityType: string;
  entityId: string;
  mode: MuteMode;
  /** When the person was last written to as the mute was made. */
  anchor: string;
  day: string;
}
interface BriefSnooze extends BaseRecord {
  until: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    brief_dismissal: BriefDismissal;
    brief_snooze: BriefSnooze;
  }
}
const keyOf = (type: string, id: string): string => `${type}:${id}`;

export interface Hidden {
  /** Whether anything is muted or snoozed that could be on this list, so that a long one need not be asked through. */
  touches(section: string, type: string): boolean;
  /** For those to whom no mail has gone. */
  isMutedUntouched(type: string, id: string): boolean;
  /** `lastOut` tells when the person was last written to; it is asked for only where a mute ends with the next mail. */
  _isDismissed(type: string, id: string, lastOut: () => Promise<string>): Promise<boolean>;
  isSnoozed(section: string, id: string): boolean;
}

const holdsFor = ({ mode, anchor, day }: BriefDismissal, today: string, lastOut: string): boolean =>
  mode === 'forever' || (mode === 'untilContact' ? lastOut <= anchor : day === today);
async function holds(mute: BriefDismissal, today: string, lastOut: () => Promise<string>): Promise<boolean> {
  return holdsFor(mute, today, mute.mode === 'untilContact' ? await lastOut() : '');
}

/** The mutes and snoozes as they stand, for one answer. */
export function hiddenNow({ store, now }: App): Hidden {
  const [today, time] = [localDay(new Date(now())), new Date(now()).toISOString()];
  const mutes = new Map<string, BriefDismissal>();
  for (const mute of store.getAll('brief_dismissal')) {
    const muted = keyOf(mute.entityType, mute.entityId);
    if (mutes.get(muted)?.mode !== 'forever') mutes.set(muted, mute);
  }
  const snoozed = new Set(store.getAll('brief_snooze').flatMap(({ id, until }) => (until > time ? id : [])));
  return {
    touches: (section, type) =>
      [...mutes.keys()].some((key) => key.startsWith(`${type}:`)) || [...snoozed].some((key) => key.startsWith(`${section}:`)),
    isMutedUntouched(type, id) {
      const mute = mutes.get(keyOf(type, id));
      return mute !== undefined && holdsFor(mute, today, '');
    },
    async _isDismissed(type, id, lastOut) {
      const mute = mutes.get(keyOf(type, id));
      return mute !== undefined && holds(mute, today, lastOut);
    },
    isSnoozed: (section, id) => snoozed.has(keyOf(section, id)),
  };
}

/** The items of a list that were neither muted nor snoozed there. */
export async function visible<Item extends { id: string }>(
  hidden: Hidden,
  section: string,
  type: string,
  items: readonly Item[],
): Promise<Item[]> {
  if (!hidden.touches(section, type)) return [...items];
  const shown: Item[] = [];
  for (const item of items)
    if (!hidden.isSnoozed(section, item.id) && !(await hidden._isDismissed(type, item.id, async () => ''))) shown.push(item);
  return shown;
}

export async function mute({ store, now }: App, { type, id }: ItemRef, mode: MuteMode, anchor: string): Promise<void> {
  const day = localDay(new Date(now()));
  await store.put('brief_dismissal', { id: keyOf(type, id), entityType: type, entityId: id, mode, anchor, day });
}

/** Drops what has run out, so that neither table grows. */
export async function forgetOld({ store, now }: App): Promise<void> {
  const [today, time] = [localDay(new Date(now())), new Date(now()).toISOString()];
  for (const { id, mode, day } of store.getAll('brief_dismissal'))
    if (mode === 'day' && day < today) await store.remove('brief_dismissal', id);
  for (const { id, until } of store.getAll('brief_snooze')) if (until <= time) await store.remove('brief_snooze', id);
}

export function makeMuteRoutes(lastOutOf: (app: App, item: ItemRef) => Promise<string>): Answered[] {
  return [
    answer(briefMutes, {}, async (_, app) => {
      const today = localDay(new Date(app.now()));
      const dismissals: (ItemRef & { name: string; mode: MuteMode })[] = [];
      for (const row of app.store.getAll('brief_dismissal')) {
        const [type, id] = [row.entityType, row.entityId];
        if (!(await holds(row, today, () => lastOutOf(app, { type, id })))) continue;
        const record = isTableName(type) ? app.store.get(type, id) : null;
        dismissals.push({ type, id, mode: row.mode, name: (record && displayName(type, record)) || 'A record that was deleted' });
      }
      return { ok: true, dismissals };
    }),
    answer(unmute, { type: z.string(), id: z.string() }, async ({ type, id }, { store }) => {
      // Those of records that were merged into this one have ids of their own.
      for (const { id: muteId, entityType, entityId } of store.getAll('brief_dismissal'))
        if (entityType === type && entityId === id) await store.remove('brief_dismissal', muteId);
      return { ok: true };
    }),
    answer(
      briefSnooze,
      { section: z.string().min(1), id: z.string().min(1), days: z.number().int().min(0).max(365) },
      async ({ section, id, days }, { store, now }) => {
        const until = new Date(now());
        if (!days) {
          await store.remove('brief_snooze', keyOf(section, id));
          return { ok: true, until: until.toISOString() };
        }
        until.setDate(until.getDate() + days);
        // The brief of that morning has it again.
        until.setHours(0, 0, 0, 0);
        await store.put('brief_snooze', { id: keyOf(section, id), until: until.toISOString() });
        return { ok: true, until: until.toISOString() };
      },
    ),
  ];
}
