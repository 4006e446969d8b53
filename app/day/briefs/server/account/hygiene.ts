/** What keeps a brief true: events that are over, the user's own side, and which deal a fact belongs to. */
import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { domainName } from '#core/shared/domain.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { ownNames } from '#core/shared/self.ts';
import { withoutLegalForm } from '#book/companies/shared/company-name.ts';
import { isOpen, isWon } from '#book/deals/shared/stages.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { sentencesOf } from '#book/records/shared/sentences.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { teammates } from '#team/sync/server/door.ts';
import { _briefFactKey, factLists, factText, untagged, type AccountBrief, type Fact } from '../../shared/account-brief.ts';
import type { BriefItem } from '../door.ts';
import { addEvent, dealsOf } from './builder.ts';

export interface ContextDeal {
  id: string;
  name: string;
  stage: string;
  amount: number;
  closeDate: string;
  open: boolean;
  won: boolean;
}
export interface AccountContext {
  /** What the account is called. */
  name: string;
  deals: ContextDeal[];
  open: ContextDeal[];
  closed: ContextDeal[];
  /** The deal of each activity that has one. */
  actDeal: Map<string, string>;
  ownNames: string[];
  /** Whether a whole name is the user's or a colleague's: their signatures stand in the mail that customers quote. */
  isOwnPerson(name: string): boolean;
  now: number;
}

/** The names that stand for the user's own side, from their settings alone. */
export function ownNamesOf({ companyName, orgName, userEmail, gmailEmail, workEmail }: Config & { workEmail?: string }): string[] {
  const domains = [userEmail, gmailEmail, workEmail].map(_domainFromEmail).filter((domain) => domain && !isFreeMail(domain));
  const firms = [companyName, orgName].map((name = '') => withoutLegalForm(name, 1));
  return [...new Set([...firms, ...domains.map(domainName)].map(comparable))].filter((name) => name.length >= 3);
}

export async function contextOf(app: App, accountId: string, name: string): Promise<AccountContext> {
  const { store, loadConfig, now, use } = app;
  const called = new Set(ownNames(loadConfig()).map(comparable));
  const own = await dealsOf(app, accountId);
  const dealIds = own.map(({ id }) => id);
  // One that was made on a deal may name no account.
  const activities = await store.findAny('activity', { companyId: [accountId], opportunityId: dealIds, oppId: dealIds });
  const deals = own.map((deal): ContextDeal => {
    const stage = deal.stage ?? '';
    const won = isWon({ stage });
    const closeDate = (deal.closeDate ?? '').slice(0, 10);
    return {
      id: deal.id,
      name: deal.name || '(unnamed deal)',
      stage,
      amount: amountOf(deal),
      closeDate,
      open: isOpen({ stage }),
      won,
    };
  });
  const filed = activities.flatMap(({ id, opportunityId, oppId }) =>
    opportunityId || oppId ? [[id, opportunityId || oppId || ''] as const] : [],
  );
  return {
    name,
    deals,
    open: deals.filter(({ open }) => open),
    closed: deals.filter(({ open }) => !open),
    actDeal: new Map(filed),
    ownNames: ownNamesOf(loadConfig()),
    isOwnPerson: (name) => name.includes(' ') && (called.has(comparable(name)) || use(teammates).colleague(name) !== undefined),
    now: now(),
  };
}

/** The deal that an item belongs to; empty where it is about the account. */
export function dealOf({ kind, rec }: BriefItem, { actDeal, open }: Pick<AccountContext, 'actDeal' | 'open'>): string {
  const { opportunityId, oppId, dealId, entityType, entityId, activityId, id } = rec;
  const own = opportunityId || oppId || dealId || (entityType === 'opportunity' && entityId) || (kind === 'opportunity' && id);
  return String(own || actDeal.get(String(activityId ?? '')) || (open.length === 1 && open[0]!.id) || '');
}

const eventWords = new RegExp(
  rawLines`
    \b(?:
      attend\w*|conference|congress|demo|event|expo|fair|forum|kick-?off|meet(?:ing|up)?|open house|seminar|session|showcase|show|
      summit|symposium|tour|trade ?show|visit|webinar|workshop
    )\b
  `,
  'i',
);
const months = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
/** Whole names and short forms alone: "decision 3" names no day. */
const month = rawLines`
  (
    jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|
    dec(?:ember)?
  )\b\.?
`;
const dayNumber = '(\\d{1,2})(?:st|nd|rd|th)?\\b';
const yearAfter = '(?:,?\\s+(20\\d\\d)\\b)?';
const forms: readonly (readonly [form: RegExp, parts: readonly ('y' | 'm' | 'd')[]])[] = [
  [/\b(20\d\d)-(\d{1,2})-(\d{1,2})\b/g, ['y', 'm', 'd']],
  [/\b(\d{1,2})\/(\d{1,2})\/(20\d\d|\d\d)\b/g, ['m', 'd', 'y']],
  [new RegExp(`\\b${month}\\s+${dayNumber}${yearAfter}`, 'gi'), ['m', 'd', 'y']],
  // The last day of "March 4-6".
  [new RegExp(`\\b${month}\\s+\\d{1,2}(?:st|nd|rd|th)?\\s?[-–]\\s?${dayNumber}${yearAfter}`, 'gi'), ['m', 'd', 'y']],
  [new RegExp(`\\b${dayNumber}\\s+(?:of\\s+)?${month}${yearAfter}`, 'gi'), ['d', 'm', 'y']],
];
const day = 86_400_000;

/**
 * The days that a text names, in milliseconds. A day without a year is the next one from about when it was written; where
 * nobody knows that, the latest one that is not over a month ahead.
 */
function daysIn(text: string, now: number, writtenAt: number): number[] {
  const thisYear = new Date(writtenAt || now).getUTCFullYear();
  return forms.flatMap(([form, order]) =>
    [...text.matchAll(form)].flatMap((found) => {
      const part = (which: 'y' | 'm' | 'd'): string => found[order.indexOf(which) + 1] ?? '';
      const named = months.indexOf(part('m').slice(0, 3).toLowerCase());
      const [monthAt, date, year] = [named < 0 ? Number(part('m')) - 1 : named, Number(part('d')), part('y')];
      const at = (y: number): number => Date.UTC(y, monthAt, date);
      const full = year.length === 2 ? 2000 + Number(year) : Number(year);
      // In December, January is the next one.
      const guessed = writtenAt
        ? ([thisYear - 1, thisYear].find((one) => at(one) >= writtenAt - 30 * day) ?? thisYear + 1)
        : ([thisYear + 1, thisYear].find((one) => at(one) - now <= 30 * day) ?? thisYear - 1);
      const time = at(full || guessed);
      return new Date(time).getUTCDate() === date && new Date(time).getUTCMonth() === monthAt ? time : [];
    }),
  );
}

/** A month or a year without a day: "go-live in June 2027". */
const vague = new RegExp(`(?:(?<!\\d(?:st|nd|rd|th)?(?: of)? )\\b${month}\\s+)?\\b(20\\d\\d)\\b`, 'gi');

/** Whether a text also tells of a month or a year that is not over, or still to come. */
function looksAhead(text: string, today: number): boolean {
  return [...text.matchAll(vague)].some(([, named = '', year]) => {
    const monthAt = months.indexOf(named.slice(0, 3).toLowerCase());
    return (monthAt < 0 ? Date.UTC(Number(year), 0) : Date.UTC(Number(year), monthAt + 1, 0)) >= today;
  });
}

/** The day of an event that a fact tells of, once even its latest day is over; else empty. `writtenOn` is the fact's own day. */
export function pastEventDate(fact: string, now: number, writtenOn: string = ''): string {
  const text = untagged(fact);
  if (!eventWords.test(text)) return '';
  // As if this computer's clock showed UTC: today is over when the user's own day is.
  const clock = now - new Date(now).getTimezoneOffset() * 60_000;
  const latest = Math.max(...daysIn(text, clock, Date.parse(writtenOn) || 0));
  const today = Math.floor(clock / day) * day;
  return latest > 0 && latest < today && !looksAhead(text, today) ? new Date(latest).toISOString().slice(0, 10) : '';
}

function countOf(text: string, name: string): number {
  const word = name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
  return text.match(new RegExp(`(?<![\\p{L}\\p{N}])${word}(?![\\p{L}\\p{N}])`, 'gu'))?.length ?? 0;
}

/** Whether a document is the user's own, such as a quote that went out, and says nothing of the customer. */
export function ourDocument(document: { [field: string]: unknown }, ownNames: readonly string[], accountName: string): boolean {
  const category = comparable(document['docCategory']);
  if (['proposal', 'pricing', 'quote'].includes(category) && document['source'] === 'proposal') return true;
  const text = ` ${String(document['extractedText'] || document['text'] || '')
    .slice(0, 30_000)
    .toLowerCase()} `;
  const customer = comparable(accountName);
  const own = ownNames.reduce((sum, name) => sum + countOf(text, name), 0);
  // "The" stands everywhere.
  const first = customer.replace(/^the /, '').split(/[ ,]/)[0]!;
  const theirs = customer ? countOf(text, first) + countOf(text, customer) : 0;
  return own >= 3 && own > 1.5 * theirs;
}

/** What a customer runs is theirs, whoever makes it. */
const theyRun =
  /\b(?:currently (?:on|use|uses|using|run|runs|running)|is on|are on|runs? on|uses?|using|live on|migrating from|replac(?:e|es|ing))\b/i;

export function isOurs(fact: string, ownNames: readonly string[]): boolean {
  const text = ` ${untagged(fact).toLowerCase()} `;
  return !theyRun.test(text) && ownNames.some((name) => name.length >= 3 && countOf(text, name) > 0);
}

/** The facts and events of a brief, to be compared after a fold. */
export interface Snapshot {
  facts: Set<string>;
  events: Set<string>;
  texts: Map<string, string>;
}
export function snap(brief: AccountBrief): Snapshot {
  const texts = new Map<string, string>();
  for (const list of factLists) for (const fact of brief[list] ?? []) texts.set(`${list}|${_briefFactKey(factText(fact))}`, factText(fact));
  const events = new Set((brief.timeline ?? []).map(({ what }) => _briefFactKey(what)));
  return { facts: new Set(texts.keys()), events, texts };
}

const wordsOf = (fact: string): Set<string> => new Set(_briefFactKey(fact).split(' ').filter(Boolean));

/** Whether one fact says all that another said, or nearly the same. */
function covers(added: string, removed: string): boolean {
  const [more, less] = [wordsOf(added), wordsOf(removed)];
  const shared = [...less].filter((word) => more.has(word)).length;
  const isFuller = shared >= 2 && shared / less.size >= 0.8 && more.size >= less.size;
  return isFuller || shared / new Set([...more, ...less]).size >= 0.6;
}

export interface Difference {
  added: string[];
  removed: string[];
  reworded: number;
}
/** What came and went between two versions of a list; a removed fact that another covers was only reworded. */
export function quietDiff(added: readonly string[], removed: readonly string[]): Difference {
  const gone = removed.filter((fact) => !added.some((one) => covers(one, fact)));
  return { added: [...added], removed: gone, reworded: removed.length - gone.length };
}

const troubled = new RegExp(
  rawLines`
    \b(?:
      at risk|delay\w*|hold|jeopard\w*|pending|phased|postpon\w*|push(?:ed|ing)?|risk\w*|slip\w*|stall\w*|uncertain|
      waiting (?:for|on)
    )\b
  `,
  'i',
);

/** Without the sentences that call a won deal troubled: they were true before it closed. One that tells of the win was not. */
export function withoutOldWorries(summary: string, won: readonly ContextDeal[]): string {
  const names = won.map(({ name }) => comparable(name)).filter((name) => name.length >= 3);
  const kept = sentencesOf(summary).filter(
    (one) => !troubled.test(one) || /\bwon\b/i.test(one) || !names.some((name) => countOf(comparable(one), name) > 0),
  );
  return kept.join(' ');
}

/** Takes out or moves what a model's answer must not leave in a brief: events that are over, our own side, won deals at risk. */
export function tidy(brief: AccountBrief, context: AccountContext): void {
  const won = context.deals.filter((deal) => deal.won);
  const ours: Fact[] = [];
  for (const list of ['whatTheyDo', 'priorities', 'tech', 'signals', 'risks'] as const) {
    brief[list] = (brief[list] ?? []).filter((fact) => {
      const text = factText(fact);
      const { deal, at } = brief.meta?.[_briefFactKey(text)] ?? {};
      const over = pastEventDate(text, context.now, at);
      // What came out of it is still true of that day.
      if (over) addEvent(brief, { date: over, what: text, ...(deal && { deal }) });
      if (over) return false;
      const said = comparable(untagged(text));
      if (list === 'risks' && won.some(({ id, name }) => id === deal || (name.length >= 3 && countOf(said, comparable(name)) > 0)))
        return false;
      if (list === 'signals' || !isOurs(text, context.ownNames)) return true;
      ours.push(fact);
      return false;
    });
  }
  const known = new Set((brief.ours ?? []).map((fact) => _briefFactKey(factText(fact))));
  brief.ours = [...ours.filter((fact) => !known.has(_briefFactKey(factText(fact)))), ...(brief.ours ?? [])];
  if (brief.summary) brief.summary = withoutOldWorries(brief.summary, won);
}
