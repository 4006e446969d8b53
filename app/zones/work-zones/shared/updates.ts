/** What changed on a page's accounts: the entries, their lists for the page and the mail, and when a mail is due. */
import { cleanName } from '#day/calendar/shared/meeting-name.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import { NOTIFY, type UpdateEntry, type WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { Work, WorkFact, WorkUpdate } from '#zones/hub/shared/work.ts';
import { momentOf } from './meetings.ts';
import { notifyOf } from './rules.ts';
import { day, plural } from './sections/lines.ts';

export { NOTIFY };

const minute = 60_000;
const hour = 60 * minute;
const dayMs = 24 * hour;
export const MAIL_GAP_MS: number = 4 * hour;
/** Between two mails about new accounts, and after the last change of a burst. */
export const NEW_GAP_MS: number = 20 * minute;
export const SETTLE_MS: number = 15 * minute;
export const PAGE_DAYS = 21;
export const PAGE_MAX = 60;
/** Rises with each change in how mail, calls or meetings are counted. */
export const MAIL_V = 3;

/** Before a task that the reader is offered. */
export const forYou = 'For you: ';
export const longestTodo = 140;

const major = new Set(['account_new', 'deal_new', 'deal_stage', 'deal_won', 'deal_lost', 'meeting_new', 'meeting_held', 'call', 'todo']);
const counted = new Set(['mail', 'call', 'note']);
const ofMeeting = /^(Meeting (?:booked|held)): (.*)$/s;

/** The line of a counted kind. */
export function countedText(kind: string, { nin = 0, nout = 0, n = 0 }: Partial<UpdateEntry>): string {
  if (kind !== 'mail') return `${n} new ${plural(n, kind)}${kind === 'call' ? ' logged' : ''}`;
  const ways = [nin > 0 && `${nin} in`, nout > 0 && `${nout} out`].filter(Boolean).join(', ');
  return `${nin + nout} new ${plural(nin + nout, 'email')} (${ways})`;
}

const hasCounts = ({ kind, nin, n }: UpdateEntry): boolean => (kind === 'mail' ? nin !== undefined : n !== undefined);
const together = (later: readonly string[] = [], earlier: readonly string[] = [], most: number): string[] =>
  [...new Set([...later, ...earlier])].slice(0, most);

/** Both counts in one entry. */
function added(kept: UpdateEntry, later: UpdateEntry, detail: Partial<UpdateEntry>): UpdateEntry {
  const sum = (field: 'nin' | 'nout' | 'n'): number => (kept[field] ?? 0) + (later[field] ?? 0);
  const counts = kept.kind === 'mail' ? { nin: sum('nin'), nout: sum('nout') } : { n: sum('n') };
  return { ...kept, ...counts, ...detail, text: countedText(kept.kind, counts) };
}

function cleanedText(text: string): string {
  const [, what, subject = ''] = ofMeeting.exec(text) ?? [];
  return what ? `${what}: ${cleanName(subject)}` : text;
}

/** One line for each account, day and kind. */
export function tidy(list: readonly UpdateEntry[]): UpdateEntry[] {
  const dayAt = ({ kind, on, at }: UpdateEntry): string => day(kind.startsWith('meeting') ? on || at : at);
  const entries = list.filter(({ kind }) => kind).map((entry) => ({ ...entry, text: cleanedText(entry.text) }));
  const held = new Set(entries.filter(({ kind }) => kind === 'meeting_held').map((entry) => `${entry.cid} ${dayAt(entry)}`));
  const byKey = new Map<string, UpdateEntry>();
  for (const [at, entry] of entries.entries()) {
    const { kind, cid } = entry;
    // The meeting's own write-up.
    if (kind === 'call' && held.has(`${cid} ${dayAt(entry)}`)) continue;
    const own = counted.has(kind) ? '' : /^meeting_(?:held|new)$/.test(kind) ? entry.text.toLowerCase() : String(at);
    const key = [cid, dayAt(entry), kind, own].join('|');
    let kept = byKey.get(key);
    if (!kept) {
      byKey.set(key, entry);
      continue;
    }
    if (counted.has(kind) && hasCounts(kept) && hasCounts(entry)) {
      const detail = kind === 'call' ? {} : { detail: together(entry.detail, kept.detail, kind === 'mail' ? 3 : 2) };
      kept = added(kept, entry, detail);
    }
    if (entry.at > kept.at) {
      byKey.delete(key);
      kept = { ...kept, at: entry.at, id: entry.id };
    }
    byKey.set(key, kept);
  }
  return [...byKey.values()];
}

/** After a change in how these are counted, the first build must not tell of a flood. */
export function settleMail(
  zone: Pick<WorkZone, 'updates' | 'snapMailV'>,
  fresh: UpdateEntry[],
  nowMs: number,
): { fresh: UpdateEntry[]; updates: UpdateEntry[]; snapMailV: number } {
  const { updates = [], snapMailV } = zone;
  if (snapMailV === MAIL_V) return { fresh, updates, snapMailV };
  const isCatchUp = ({ kind, at, nin = 0, nout = 0 }: UpdateEntry): boolean =>
    kind === 'mail' && nowMs - Date.parse(at) < 3 * hour && nin + nout >= 10;
  const isCounted = ({ kind }: UpdateEntry): boolean => /^(?:mail|call|meeting)/.test(kind);
  return { fresh: fresh.filter((entry) => !isCounted(entry)), updates: updates.filter((entry) => !isCatchUp(entry)), snapMailV: MAIL_V };
}

export interface AccountSnap {
  name: string;
  status: string;
  opps: { [id: string]: { name: string; stage: string; amount: number; closeDate: string } };
  oppsFull: boolean;
  up: string;
  held: string;
  n: { in: number; out: number; calls: number; notes: number; held: number };
  closed: string[];
  todos: string[];
  /** The times of the latest mails and notes. */
  tops?: { mail: string[]; note: string[] };
}
/** By company. */
export type Snapshot = { [cid: string]: AccountSnap };

export const meetingKey = ({ at, label }: { at: string; label: string }): string =>
  `${at.slice(0, 16)}${label.toLowerCase().slice(0, 120)}`;

/** What the next build is compared with. */
export function snapOf({ accounts = [] }: Work): Snapshot {
  const timesOf = (facts: readonly WorkFact[] = []): string[] => facts.map(({ at = '' }) => at);
  const meetings = (list: readonly { at: string; label: string }[] = []): string => list.map(meetingKey).join('|');
  return Object.fromEntries(
    accounts.map(({ cid, name, status, opps = [], upcoming, held, counts = {}, closed = [], todos = [], mailTop, noteTop }) => [
      cut(cid, 48),
      {
        name: cut(name, 120),
        status: cut(status, 12),
        opps: Object.fromEntries(
          opps.map((deal) => [
            cut(deal.id, 48),
            { name: cut(deal.name, 120), stage: cut(deal.stage, 40), amount: deal.amount ?? 0, closeDate: cut(deal.closeDate, 10) },
          ]),
        ),
        oppsFull: opps.length >= 6,
        up: meetings(upcoming),
        held: meetings(held),
        n: {
          in: counts.emailsIn ?? 0,
          out: counts.emailsOut ?? 0,
          calls: counts.calls ?? 0,
          notes: counts.notes ?? 0,
          held: counts.meetingsHeld ?? 0,
        },
        closed: closed.map(({ id }) => id),
        todos: todos.filter(({ own }) => !own).map(({ id }) => id),
        tops: { mail: timesOf(mailTop), note: timesOf(noteTop) },
      },
    ]),
  );
}

const shortDay = localFormat('en-US', { month: 'short', day: 'numeric' });
export function dayText(time: string | undefined): string {
  const at = new Date(time?.length === 10 ? `${time}T12:00` : (time ?? ''));
  return Number.isNaN(at.getTime()) ? '' : shortDay.format(at);
}

/** By company: where it stands, for the mail. */
export function contextOf({ accounts = [] }: Work): Map<string, { line: string; todos: string[] }> {
  const dotted = (...parts: (string | 0 | false | undefined)[]): string => parts.filter(Boolean).join(' · ');
  const money = (amount?: number): string => (amount ? fullMoney(amount) : '');
  return new Map(
    accounts
      .filter(({ cid }) => cid)
      .map((account) => {
        const { cid, headline, wonDeal, wonAt, openNext, closed, status, why, stage, amount, closeDate, next, todos = [] } = account;
        const win = closed?.find(({ won, name }) => won && name === wonDeal);
        const nextDeal = openNext && `next: ${cut(openNext.name, 80)}${openNext.stage ? ` (${cut(openNext.stage, 30)})` : ''}`;
        const stands =
          headline === 'won'
            ? dotted('Closed Won', money(win?.amount), dayText(wonAt), nextDeal)
            : status === 'previous'
              ? cut(why, 40) || 'previous'
              : dotted(cut(stage, 40), money(amount), closeDate && `closes ${dayText(closeDate)}`);
        const offered = todos
          .filter(({ own }) => !own)
          .map(({ text, subject }) => cut(text || subject, longestTodo))
          .filter(Boolean);
        return [cid, { line: cut(dotted(stands, next && `next meeting ${dayText(next)}`), 220), todos: offered.slice(0, 3) }];
      }),
  );
}

/** The newest first. */
export function forPage(list: readonly UpdateEntry[], nowMs: number): WorkUpdate[] {
  return list
    .filter(({ at }) => nowMs - Date.parse(at) < PAGE_DAYS * dayMs)
    .slice(-PAGE_MAX)
    .toReversed()
    .map(({ id, at, cid, account, kind, text, on, by, detail }) => ({
      id: cut(id, 24),
      at: cut(at, 30),
      cid: cut(cid, 48),
      account: cut(account, 120),
      kind: cut(kind, 16),
      text: cut(text, 260),
      on: cut(on, 30),
      by: cut(by, 60),
      detail: firstOf(detail, 3).map((line) => cut(line, 320)),
    }));
}

/** A weekday morning on which no mail went yet. */
function isMorning(nowMs: number, lastMs: number): boolean {
  const now = new Date(nowMs);
  const isWeekday = now.getDay() > 0 && now.getDay() < 6;
  return isWeekday && now.getHours() >= 7 && now.getHours() < 12 && new Date(lastMs).toDateString() !== now.toDateString();
}

export interface DueMail {
  events: UpdateEntry[];
  /** How many of them are major. */
  major: number;
  now?: 'new account';
}

export function dueMail(
  zone: Pick<WorkZone, 'email' | 'url' | 'notify' | 'updates' | 'updatesMailedAt' | 'updatesFrom'>,
  nowMs: number,
  restoredAt: number = 0,
): DueMail | undefined {
  const mode = notifyOf(zone);
  if (mode === 'off' || !zone.email || !zone.url) return undefined;
  const mailedAt = Date.parse(zone.updatesMailedAt ?? '') || 0;
  // What changed while the mails were off is old news, and so is what a backup holds that was put back: it has been mailed since, most likely.
  const since = Math.max(mailedAt, Date.parse(zone.updatesFrom ?? '') || 0, restoredAt);
  const events = (zone.updates ?? []).filter(({ gone, at }) => !gone && Date.parse(at) > since);
  const weighty = events.filter(({ kind }) => major.has(kind));
  if (!weighty.length) return undefined;
  const due = { events, major: weighty.length };
  if (weighty.some(({ kind }) => kind === 'account_new'))
    return nowMs - mailedAt >= NEW_GAP_MS ? { ...due, now: 'new account' } : undefined;
  if (mode === 'daily') return isMorning(nowMs, mailedAt) ? due : undefined;
  const newest = Math.max(...weighty.map(({ at }) => momentOf(at)));
  return nowMs - since >= MAIL_GAP_MS && nowMs - newest >= SETTLE_MS ? due : undefined;
}

/** The mail's list: one entry for each account and counted kind. */
export function fold(events: readonly UpdateEntry[]): UpdateEntry[] {
  const folded: UpdateEntry[] = [];
  for (const entry of events) {
    const at = counted.has(entry.kind) ? folded.findIndex(({ cid, kind }) => cid === entry.cid && kind === entry.kind) : -1;
    const kept = folded[at];
    if (!kept || !hasCounts(kept) || !hasCounts(entry)) {
      folded.push({ ...entry });
      continue;
    }
    const detail = entry.kind === 'mail' ? { detail: together(entry.detail, kept.detail, 3) } : {};
    folded[at] = { ...added(kept, entry, detail), at: entry.at > kept.at ? entry.at : kept.at };
  }
  return folded;
}
