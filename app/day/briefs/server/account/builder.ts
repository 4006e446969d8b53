/** What is known exactly, put into words and dates, so that no model has to work it out. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { cardContext } from '#ai/models/server/door.ts';
import { dealsAt } from '#book/companies/server/door.ts';
import { closedAt } from '#book/deals/shared/closed-at.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { isLost, isOpen, isWon } from '#book/deals/shared/stages.ts';
import { _cfDayOf, localDay, localDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { zoneMaterial } from '#zones/hub/server/door.ts';
import type { AccountCall, Submission } from '#zones/hub/shared/material.ts';
import { quoteRequests } from '#zones/quotes/server/door.ts';
import { briefStamp } from '#zones/quotes/shared/requests.ts';
import { _briefFactKey, briefIdOf, factText, type AccountBrief, type Milestone } from '../../shared/account-brief.ts';
import type { BriefItem } from '../door.ts';
import { _dealRecordLines, squeeze } from './record-lines.ts';

const dayMs = 86_400_000;
export const mostEvents = 12;

/** A date with its age worked out: `Closed: 2026-03-02 (5 days ago)`. */
export function _briefWhen(given: unknown, label = 'Date', now: number = Date.now()): string {
  const value = String(given ?? '').trim();
  if (!value) return '';
  const [day, today] = [localDayOf(value), localDay(new Date(now))];
  const line = `${label}: ${day}`;
  // What was said last evening is of yesterday, though it is no whole day old.
  const days = Math.round((Date.parse(`${today}T12:00`) - Date.parse(`${day}T12:00`)) / dayMs);
  if (Number.isNaN(days)) return line;
  if (days === 0) return `${line} (today)`;
  if (Math.abs(days) === 1) return `${line} (${days > 0 ? 'yesterday' : 'TOMORROW'})`;
  const span = Math.abs(days);
  const length = span < 31 ? `${span} days` : span < 365 ? `${Math.round(span / 30)} months` : `${(span / 365).toFixed(1)} years`;
  return `${line} (${days > 0 ? `${length} ago` : `STILL TO COME — in ${length}`})`;
}

/** What a company or a partner buys or bought, without what an AI only proposed. */
export async function dealsOf({ store }: App, accountId: string): Promise<Opportunity[]> {
  return (await dealsAt(store, accountId)).filter((deal) => !isUnderReview(deal));
}

/** What the account's readers sent in its zones, the newest of them, but for what the brief has read. */
export async function _briefZoneItems({ store }: App, accountId: string, limit = 12, folded: object = {}): Promise<BriefItem[]> {
  const account = store.get('company', accountId) as { roomIntake?: Submission[] } | null;
  const sent = account?.roomIntake?.slice(-limit) ?? [];
  if (!sent.length) return [];
  const [deals, zones] = await Promise.all([
    store.find('opportunity', { companyId: accountId }),
    store.find('prospect_room', { entityId: accountId }),
  ]);
  return sent.flatMap(({ at = '', name = '', formTitle = '', fields = {} }): BriefItem[] => {
    const id = `zone:${at}:${name.trim().toLowerCase()}:${formTitle.trim().toLowerCase()}`;
    if (`zone:${id}` in folded) return [];
    const isPricing = /^quote/i.test(formTitle);
    const who = name.trim().toLowerCase();
    const filled = deals.find(({ pricingAnswers = {} }) =>
      Object.values(pricingAnswers).some((metric) => metric.source === 'zone' && (!who || metric.who?.trim().toLowerCase() === who)),
    );
    const deal = isPricing ? (filled ?? (deals.length === 1 ? deals[0] : undefined)) : undefined;
    const zone = zones.find(({ activity = [] }) => activity.some((act) => act.at === at)) ?? (zones.length === 1 ? zones[0] : undefined);
    const rec = {
      id,
      title: `${name || 'A visitor'} — ${formTitle || 'form'}`.slice(0, 120),
      name,
      formTitle,
      fields,
      at,
      requested: /requested/i.test(formTitle),
      oppId: deal?.id,
      oppName: deal?.name,
      zoneTitle: zone && (zone.title || firstText(zone, 'rootLabel')),
    };
    return [{ kind: 'zone', at, rec }];
  });
}

const firstDay = ({ date = '' }: Milestone): string => date;
/** The newest dated events, the oldest of them first. */
export const newest = (events: readonly Milestone[]): Milestone[] =>
  events.toSorted((a, b) => firstDay(a).localeCompare(firstDay(b))).slice(-mostEvents);

/** Calls and meetings go by the same name week after week. */
const recurs = ({ what }: Milestone): boolean => what.endsWith('[meeting]');

/** Adds an event unless one says the same; it also stays among the milestones, which have no limit. */
export function addEvent(brief: AccountBrief, event: Milestone): void {
  const isKnown = (all: readonly Milestone[] = []): boolean =>
    all.some(({ what, date }) => _briefFactKey(what) === _briefFactKey(event.what) && (!recurs(event) || date === event.date));
  if (!isKnown(brief.timeline)) brief.timeline = newest([...(brief.timeline ?? []), event]);
  if (!isKnown(brief.milestones))
    brief.milestones = [...(brief.milestones ?? brief.timeline ?? []).filter((one) => one !== event), event].toSorted((a, b) =>
      firstDay(a).localeCompare(firstDay(b)),
    );
}

/** Writes what was sent in zones onto a brief: what a form says needs no model. */
export function _briefZoneStamp(brief: AccountBrief, items: readonly BriefItem[]): void {
  for (const { kind, at, rec } of items) {
    if (kind !== 'zone') continue;
    const { name, formTitle, requested, oppName, oppId } = rec as { [field: string]: unknown };
    const title = String(formTitle ?? '');
    const isPricing = /^quote/i.test(title);
    const did = requested
      ? 'requested a quote and submitted pricing metrics'
      : isPricing
        ? 'submitted pricing metrics for a quote'
        : `submitted ${title || 'a form'}`;
    const what = `${String(name || 'A visitor')} ${did}${oppName ? ` on ${String(oppName)}` : ''} via the zone [zone]`;
    addEvent(brief, { date: _cfDayOf(at), what, ...(oppId ? { deal: String(oppId) } : {}) });
    const isKnown = brief.signals?.some((fact) => _briefFactKey(factText(fact)) === _briefFactKey(what));
    if (isPricing && !isKnown) brief.signals = [what, ...(brief.signals ?? [])].slice(0, 12);
  }
}

const quoted = (text: unknown, most: number): string => squeeze(String(text ?? '')).slice(0, most);

function questionLines(record: AnyRecord): string[] {
  const asked = (Array.isArray(record['faq']) ? record['faq'] : []) as { q?: string; a?: string }[];
  if (!asked.length) return [];
  const told = asked.slice(0, 8).map(({ q, a }) => `Q: ${quoted(q, 120)}${a ? ` A: ${quoted(a, 160)}` : ' (unanswered)'}`);
  return [`QUESTIONS ASKED ABOUT IT (${asked.length}): ${told.join(' | ')}`];
}

/** One item that describes a record which is neither an account nor a person. */
export async function _briefRecordItem(app: App, type: string, id: string): Promise<BriefItem | null> {
  const record = isTableName(type) && !['company', 'contact'].includes(type) ? (app.store.get(type, id) as AnyRecord | null) : null;
  if (!record) return null;
  const packs = await Promise.all(
    app
      .gather('briefLines')
      .map((linesOf) => linesOf(type, record, app).catch((error: unknown) => (app.log(`[brief] ${type}: ${reasonOf(error)}`), []))),
  );
  const known = (await app.use(cardContext).buildCardAIContext(type, id)).trim();
  const lines = [
    ..._dealRecordLines(record, `THE RECORD (${type.replaceAll('_', ' ')})`),
    ...questionLines(record),
    ...packs.flat(),
    ...(known ? ['WHAT THE APP HAS WORKED OUT:', ...known.split('\n').map((line) => `  ${line}`)] : []),
  ];
  if (!lines.length) return null;
  const name = displayName(type, record) || firstText(record, 'address') || id;
  return { kind: 'record', at: record.updatedAt || record.createdAt || '', rec: { id, type, name, text: lines.join('\n') } };
}

export interface DealFact {
  id: string;
  name: string;
  amount: number;
  stage: string;
  closeDate: string;
  won: boolean;
  lost: boolean;
  open: boolean;
  /** When a closed deal closed. */
  closedAt: string;
  closedDay: string;
}

export async function _briefDealFacts(app: App, accountId: string): Promise<DealFact[]> {
  const deals = await dealsOf(app, accountId);
  return deals.map((deal) => {
    const stage = deal.stage ?? '';
    const [won, lost, open] = [isWon({ stage }), isLost({ stage }), isOpen({ stage })];
    const ended = open ? '' : closedAt(deal);
    const closeDate = (deal.closeDate ?? '').slice(0, 10);
    return {
      id: deal.id,
      name: deal.name || '(unnamed deal)',
      amount: amountOf(deal),
      stage,
      closeDate,
      won,
      lost,
      open,
      closedAt: ended,
      closedDay: _cfDayOf(ended),
    };
  });
}

const recentlyClosedMs = 540 * dayMs;

function dealLine({ name, amount, stage, closeDate }: DealFact, now: number): string {
  return [name, stage, amount > 0 && fullMoney(amount), _briefWhen(closeDate, 'expected to close', now)].filter(Boolean).join(', ');
}

/** The deals as facts that outrank whatever an item says of them; empty without any. */
export function _briefDealBlock(deals: readonly DealFact[], now: number = Date.now()): string {
  const open = deals.filter((deal) => deal.open);
  const closed = deals.filter((deal) => !deal.open && !(now - Date.parse(deal.closedAt) > recentlyClosedMs));
  if (!open.length && !closed.length) return '';
  const lines = open.length
    ? [
        'DEALS ON RECORD (from the database -- these outrank any figure in the items below):',
        ...open.map((deal) => `- ${dealLine(deal, now)} [deal ${deal.id}]`),
        '',
      ]
    : [];
  if (closed.length) {
    const when = (deal: DealFact): string => _briefWhen(deal.closedAt, 'closed', now).replace(/^closed: /, '');
    lines.push(
      'DEALS ALREADY CLOSED (from the database -- final, and newer than any item that says otherwise):',
      ...closed.map(
        (deal) =>
          `- ${[deal.name, deal.stage, deal.amount > 0 && fullMoney(deal.amount)].filter(Boolean).join(', ')} (${when(deal)}) [deal ${deal.id}]`,
      ),
      'A deal listed as Closed Won is SIGNED. Anything in the items about that deal being delayed, phased, pushed, at risk, stalled or waiting on approval was written before it closed and is history: never describe a Closed Won deal as delayed, pending or at risk, and do not list such things under risks. The summary must say that it closed won and when. A deal listed as Closed Lost is over: say so, and never describe it as in progress.',
      '',
    );
  }
  return lines.join('\n');
}

/** The calls and meetings that were held on an account, the newest first; null when they could not be read. */
export async function _briefMeetingsHeld(app: App, accountId: string): Promise<AccountCall[] | null> {
  try {
    return await app.use(zoneMaterial)._roomEntityCalls('company', accountId);
  } catch (error) {
    app.log(`[brief] meetings on record ${accountId}: ${reasonOf(error)}`);
    return null;
  }
}

function callEvent({ subject, at, meeting }: AccountCall): Milestone {
  const saysSo = /^(?:call|meeting)\b/i.test(subject);
  return { date: _cfDayOf(at), what: `${saysSo ? '' : meeting ? 'Meeting: ' : 'Call: '}${subject || 'no subject'} [meeting]` };
}

/** What the database says of the account, stamped onto a brief after each run: no model has a say in it. */
export async function _briefStampRun(app: App, recordId: string, full: boolean): Promise<void> {
  const { store } = app;
  const [deals, calls, open] = await Promise.all([
    _briefDealFacts(app, recordId).catch(() => null),
    _briefMeetingsHeld(app, recordId),
    app
      .use(quoteRequests)(recordId)
      .catch(() => []),
  ]);
  const brief = store.get('account_brief', briefIdOf(recordId));
  if (!brief) return;
  const held = calls?.map(callEvent);
  // A deal that was closed by mistake, or a call, is deleted, renamed, or moved to another account.
  const isOver = ({ date, what }: Milestone): boolean =>
    (deals !== null && what.endsWith('[deal]')) ||
    (held !== undefined && what.endsWith('[meeting]') && !held.some((call) => call.what === what && call.date === date));
  const calledBefore = brief.milestones?.filter(({ what }) => what.endsWith('[meeting]')).length ?? 0;
  for (const list of ['timeline', 'milestones'] as const) if (brief[list]) brief[list] = brief[list].filter((event) => !isOver(event));
  for (const { id, name, won, open: isStillOpen, closedDay } of deals ?? [])
    if (!isStillOpen && closedDay) addEvent(brief, { date: closedDay, what: `${name} closed ${won ? 'won' : 'lost'} [deal]`, deal: id });
  for (const event of held?.slice(0, Math.max(mostEvents, calledBefore)).toReversed() ?? []) addEvent(brief, event);
  briefStamp(brief, open);
  const now = new Date(app.now()).toISOString();
  const { timeline, milestones, summary = '', quoteLead } = brief;
  const run = { lastRunAt: now, lastMode: full ? ('full' as const) : ('update' as const), ...(full && { lastFullAt: now }) };
  const events = { ...(timeline && { timeline }), ...(milestones && { milestones }) };
  await store.patch('account_brief', brief.id, { ...events, summary, quoteLead, ...run } as Partial<AccountBrief>, { actor: 'system' });
}
