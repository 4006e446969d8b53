// What explains a rep's numbers: the AI reads, why deals closed as they did, and the conversations.
import { rawLines } from '#core/shared/raw-lines.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { REASONS, reasonWords, saidOf, type CloseReview } from '#book/deals/shared/close-reason.ts';
import * as fiscal from '#book/deals/shared/fiscal-quarters.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { readsLikeMail } from '#mail/mailbox/shared/dragged-mail.ts';
import { toldOf } from '#zones/builder/shared/transcript.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import type { PageRead, ReviewDeal, SalesRecord } from '#zones/hub/shared/work.ts';
import type { Evaluation } from './activity.ts';
import { timeOf, type Record_ } from './review.ts';

export const MAX_READS = 24;
export const MAX_TALKS = 120;
export const TALK_SUM = 1200;
export const TALK_LONG = 30;
const shortTalk = 280;
const lastResort = 'Engagement';
const notStated = 'Not stated';

/** A read as the Team page keeps it. */
export interface StoredRead {
  metric?: string;
  metricLabel?: string;
  rep?: string;
  since?: string;
  until?: string;
  windowLabel?: string;
  runAt?: string;
  createdAt?: string;
  headline?: string;
  evaluation?: string;
  keyAccounts?: readonly { account?: string; status?: string }[];
  highlights?: readonly string[];
  nextSteps?: readonly string[];
}

const dayMs = 86_400_000;

/** The fiscal quarter that a read is of; empty for a longer stretch, and for the last few days of one. */
export function periodOf({ since = '', until = '' }: StoredRead, from?: Partial<fiscal.FiscalStart> | null): string {
  const [begins, ends] = [Date.parse(since), Date.parse(until)];
  if (!(begins <= ends)) return '';
  const quarter = fiscal.of(ends, from);
  return Math.abs(begins - quarter.start) < dayMs ? quarter.key : '';
}

const texts = (list: readonly unknown[] | undefined): string[] =>
  firstOf(list, 8)
    .map((text) => cut(text, 300).trim())
    .filter(Boolean)
    .slice(0, 5);

export function cleanReads(reads: readonly Partial<PageRead>[] | undefined): PageRead[] {
  return firstOf(reads, Infinity)
    .filter(({ evaluation }) => evaluation?.trim())
    .slice(0, MAX_READS)
    .map((read) => ({
      metric: cut(read.metric, 40),
      label: cut(read.label, 40) || 'Overview',
      rep: cut(read.rep, 90),
      per: /^\d{4}-Q[1-4]$/.test(read.per ?? '') ? cut(read.per, 7) : '',
      window: cut(read.window, 60),
      at: cut(read.at, 30),
      headline: cut(read.headline, 300),
      evaluation: cut(read.evaluation, 2400),
      keyAccounts: firstOf(read.keyAccounts, Infinity)
        .filter(({ account, status }) => account && status)
        .slice(0, 6)
        .map(({ account, status }) => ({ account: cut(account, 120), status: cut(status, 400) })),
      highlights: texts(read.highlights),
      nextSteps: texts(read.nextSteps),
    }));
}

/** The newest read of each view: its metric, rep and period. */
export function readsOf(stored: readonly StoredRead[], from?: Partial<fiscal.FiscalStart> | null): PageRead[] {
  const best = new Map<string, { ran: string; read: StoredRead; per: string }>();
  for (const read of stored) {
    if (!read.evaluation?.trim()) continue;
    const [per, ran] = [periodOf(read, from), read.runAt || read.createdAt || ''];
    const view = [cut(read.metric, 40), cut(read.rep, 90).toLowerCase(), per].join('|');
    const before = best.get(view);
    if (!before || ran > before.ran) best.set(view, { ran, read, per });
  }
  const newest = [...best.values()].sort((a, b) => b.ran.localeCompare(a.ran));
  return cleanReads(
    newest.map(({ ran, read, per }) => {
      const { metricLabel = '', windowLabel: window = '', ...fields } = read;
      return { ...(fields as Partial<PageRead>), label: metricLabel, per, window, at: ran };
    }),
  );
}

/** Which reason a narrative speaks of most. Every close review names meetings and replies, so those alone say little. */
export function reasonOf(narrative: string): string {
  if (!narrative.trim()) return '';
  let [best, most] = ['', 0];
  for (const [label, words] of reasonWords) {
    const count = label === lastResort ? 0 : (narrative.match(words)?.length ?? 0);
    if (count > most) [best, most] = [label, count];
  }
  const isLast = reasonWords.some(([label, words]) => label === lastResort && narrative.match(words));
  return best || (isLast ? lastResort : notStated);
}

export type Why = Pick<ReviewDeal, 'why' | 'reason' | 'vs' | 'cycle' | 'meet' | 'product'>;
const whole = (value: unknown, most = Infinity): number => Math.min(most, Math.max(0, Math.round(Number(value)) || 0));

export function whysOf(reviews: readonly Partial<CloseReview>[]): Map<string, Why> {
  return new Map(
    reviews.flatMap(({ oppId, narrative = '', competition, cycleDays, meetings, product }): [string, Why][] =>
      oppId
        ? [
            [
              cut(oppId, 60),
              {
                why: cut(narrative, 600),
                reason: reasonOf(narrative),
                vs: cut(competition, 120),
                cycle: whole(cycleDays),
                meet: whole(meetings),
                product: cut(product, 80),
              },
            ],
          ]
        : [],
    ),
  );
}

export function applyWhys<Kept extends Pick<Record_, 'deals'>>(record: Kept, whys: ReadonlyMap<string, Why>): Kept {
  for (const deal of Array.isArray(record.deals) ? record.deals : []) Object.assign(deal, onlyFilled(whys.get(deal.id) ?? {}));
  return record;
}

/** Why a deal closed is what the rep said of it; the rest of its review counts meetings and mails. */
export function applySaid<Kept extends Pick<Record_, 'deals'>>(record: Kept, deals: readonly Opportunity[]): Kept {
  const said = new Map(deals.map((deal) => [cut(deal.id, 60), saidOf(deal)]));
  for (const deal of record.deals.filter(({ why }) => why)) {
    const reason = reasonOf(said.get(deal.id) ?? '') || notStated;
    deal.reason = reason === notStated && said.get(deal.id) ? 'Other' : reason;
  }
  return record;
}

/** What the rep picked when they closed a deal outranks what its words are read as. */
export function applyPicked<Kept extends Pick<Record_, 'deals'>>(
  record: Kept,
  deals: readonly Pick<Opportunity, 'id' | 'closeReason'>[],
): Kept {
  const picked = new Map(
    deals.flatMap(({ id, closeReason }) => (REASONS.includes(cut(closeReason, 40)) ? [[cut(id, 60), cut(closeReason, 40)]] : [])),
  );
  for (const deal of Array.isArray(record.deals) ? record.deals : []) {
    const reason = picked.get(deal.id);
    if (reason) Object.assign(deal, { reason, picked: true });
  }
  return record;
}

export function cleanWhy(deal: Why): Why {
  const fields: Why = {
    why: cut(deal.why, 600),
    reason: cut(deal.reason, 40),
    vs: cut(deal.vs, 120),
    cycle: whole(deal.cycle, 9999),
    meet: whole(deal.meet, 999),
    product: cut(deal.product, 80),
  };
  return onlyFilled(fields) as Why;
}

export type Talk = NonNullable<SalesRecord['talks']>[number];
export interface TalkInput {
  name: string;
  evals: readonly Evaluation[];
  calls: readonly { at: string; meeting: boolean; subject?: string; title?: string; summary?: string; text?: string }[];
  meetings: readonly { at: string; done: boolean; label: string }[];
}

const pastedWords = new RegExp(
  rawLines`
    _{8}|-::~|
    \b(?:
      unsubscribe|join (?:(?:zoom|the) meeting|with google meet|on your computer)|(?:meeting |besprechungs-)id:|
      id de (?:la )?réunion
    )
  `,
  'i',
);

/** A pasted mail or invitation is no summary of a call. */
const isPasted = (text: string): boolean =>
  readsLikeMail(text) || /^(?:to|sent|when|where|organizer):/im.test(text) || pastedWords.test(text);

export function talksOf(accounts: readonly TalkInput[], now: number = 0): Talk[] {
  const until = now || Date.now();
  const dayAt = (time: number): string => localDay(new Date(time));
  const talks: (Talk & { time: number })[] = [];
  for (const { name: account, evals, calls, meetings } of accounts) {
    const own: { time: number; kind: Talk['kind']; title: string; text: string; isAi: boolean }[] = [];
    const covered = new Set<string>();
    for (const { at, meeting, subject, title, summary, text = '' } of calls) {
      const time = timeOf(at);
      if (!(time <= until)) continue;
      if (meeting) covered.add(dayAt(time));
      const told = toldOf({ summary: summary?.trim(), text: isPasted(text) ? '' : text }).trim();
      const kind = meeting ? 'meeting' : 'call';
      own.push({ time, kind, title: subject || title || (meeting ? 'Meeting' : 'Call'), text: told, isAi: Boolean(summary?.trim()) });
    }
    for (const { at, done, label } of meetings) {
      const time = timeOf(at);
      if (time <= until && (done || time < until) && !covered.has(dayAt(time)))
        own.push({ time, kind: 'meeting', title: label || 'Meeting', text: '', isAi: false });
    }

    const evaluated = new Map(evals.flatMap(({ at, text }) => (text.trim() && timeOf(at) ? [[dayAt(timeOf(at)), text.trim()]] : [])));
    const days = Map.groupBy(own, ({ time }) => dayAt(time));
    for (const { time, kind, title, text, isAi } of own) {
      const at = dayAt(time);
      // Of several on one day, each keeps its own words: the evaluation may be of another.
      const evaluation = text && days.get(at)!.length > 1 ? undefined : evaluated.get(at);
      const sum = evaluation ?? text;
      talks.push({ time, at, kind, account, title, sum, ...(sum && (evaluation || isAi) && { ai: true }) });
    }
  }
  const newest = talks.sort((a, b) => b.time - a.time);
  return cleanTalks(newest);
}

export function cleanTalks(talks: readonly Partial<Talk>[] | undefined): Talk[] {
  return firstOf(talks, Infinity)
    .filter(({ at }) => /^\d{4}-\d\d-\d\d$/.test(at ?? ''))
    .slice(0, MAX_TALKS)
    .map(({ at = '', kind, account, title, sum, ai }, place) => ({
      at,
      kind: kind === 'meeting' ? 'meeting' : 'call',
      account: cut(account, 120),
      title: cut(title, 160),
      sum: cut(sum, place < TALK_LONG ? TALK_SUM : shortTalk),
      ...(ai && { ai: true }),
    }));
}
