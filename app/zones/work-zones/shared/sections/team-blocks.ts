/** The sections of an account on a Work Zone, written from its records. */
import { phrase } from '#core/shared/phrase.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { isInactive, noLongerThere } from '#book/contacts/shared/contact-status.ts';
import { isLost, isOpen, listedCloseDay } from '#book/deals/shared/stages.ts';
import { isKeptToTeam, textOf, type Note } from '#book/notes/shared/note.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { AccountBrief, Fact } from '#day/briefs/shared/account-brief.ts';
import { firstOf, openingOf } from '#zones/hub/shared/cut.ts';
import type { AccountCall } from '#zones/hub/shared/material.ts';
import type { MeetingRow } from '../meetings.ts';
import { amountOf } from '../rules.ts';
import { bold, day, inLine, opening, plural, withoutSource } from './lines.ts';
import { liveSummary, stepsOf, type Deal } from './live-dates.ts';

type Brief = Partial<AccountBrief> | null | undefined;
export interface FiledDocument {
  name: string;
  kind: string;
  size: number;
  at: string;
  by: string;
}

const dayMs = 86_400_000;
const mostLogged = 40;
const dotted = (...bits: (string | false | undefined)[]): string => bits.filter(Boolean).join(' · ');

const briefLists = [
  ['Priorities', 'priorities'],
  ['Buying signals', 'signals'],
  ['Risks', 'risks'],
  ['What they run', 'tech'],
  ['What they do', 'whatTheyDo'],
] as const;

export function factLine(fact: Fact): string {
  const { text, label, what } = Object(fact) as Record<string, unknown>;
  return withoutSource(typeof fact === 'string' ? fact : String(text || label || what || ''));
}

/** `tell` is the owner's note to the reader. No line repeats one above it. */
export function briefBody(brief: Brief, tell: string | undefined, nowMs: number): string {
  const lines: string[] = [];
  if (tell?.trim()) lines.push(`**What I’d tell you:** ${inLine(tell, 600)}`, '');
  const summary = openingOf(liveSummary(brief?.summary ?? '', nowMs).text, 1200);
  if (summary) lines.push(summary, '');
  const said = new Set<string>();
  const isNew = (text: string): boolean => {
    const key = text
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, ' ')
      .trim();
    return key !== '' && !said.has(key) && Boolean(said.add(key)) && !summary.toLowerCase().includes(text.toLowerCase());
  };
  const list = (title: string, bullets: string[]): void => {
    if (bullets.length) lines.push(`### ${title}`, ...bullets.map((bullet) => `- ${bullet}`), '');
  };
  for (const [title, field] of briefLists)
    list(
      title,
      firstOf(brief?.[field], Infinity)
        .map((fact) => opening(factLine(fact), 240))
        .filter(isNew)
        .slice(0, 8),
    );
  const events = firstOf(brief?.timeline, Infinity)
    .filter(({ what }) => what)
    .slice(-6)
    .reverse();
  list(
    'Latest developments',
    events.map(({ date, what }) => [inLine(date, 10), opening(withoutSource(what), 220)].filter(Boolean).join(' — ')),
  );
  return lines.join('\n').trim();
}

/** Who is on a deal, its main contact first. */
export function dealPeople(deal: Deal, contacts: readonly Contact[]): string[] {
  const same = (a: string | undefined, b: string | undefined): boolean => Boolean(a && b) && a!.toLowerCase() === b!.toLowerCase();
  const nameOf = (contact: Contact): string => displayName('contact', contact);
  const known = contacts.filter((contact) => nameOf(contact) || contact.email);
  const lineOf = (contact: Contact): string => {
    const title = isInactive(contact) ? noLongerThere : inLine(contact.jobTitle || contact.title, 60);
    return inLine(nameOf(contact) || contact.email, 80) + (title && ` (${title})`);
  };
  const primary =
    known.find(({ id }) => id === deal.contactId) ??
    known.find(({ email }) => same(email, deal.contactEmail)) ??
    known.find((contact) => same(nameOf(contact), deal.contactName));
  const first = primary ? lineOf(primary) : inLine(deal.contactName, 80);
  const own = known.filter(({ id }) => deal.people?.includes(id));
  const others = own.length ? own : first ? [] : known.filter((contact) => !isInactive(contact));
  return [
    first,
    ...others
      .filter((contact) => contact !== primary)
      .slice(0, 5)
      .map(lineOf),
  ]
    .filter(Boolean)
    .slice(0, 6);
}

export function dealsBody(deals: readonly Deal[], contacts: readonly Contact[], brief: Brief, nowMs: number): string {
  return deals
    .filter((deal) => !isLost(deal))
    .slice(0, 12)
    .map((deal) => {
      const amount = amountOf(deal);
      const closes = phrase('close ', listedCloseDay(deal));
      const facts = dotted(inLine(deal.stage, 40), amount ? fullMoney(amount) : '', closes);
      const people = dealPeople(deal, contacts);
      // What was to be done for a deal that is won has been done.
      const next = isOpen(deal) ? opening(stepsOf(deal, brief as AccountBrief, nowMs).join('; '), 200) : '';
      return [
        `- ${bold(inLine(deal.name || deal.title, 120) || 'Deal')}${facts && ` — ${facts}`}`,
        ...(people.length ? [`  - with: ${people.join(', ')}`] : []),
        ...(next ? [`  - next: ${next}`] : []),
      ].join('\n');
    })
    .join('\n');
}

function sizeText(bytes: number): string {
  if (bytes >= 1_048_576) return `${(bytes / 1_048_576).toFixed(1)} MB`;
  return bytes >= 1024 ? `${Math.round(bytes / 1024)} KB` : bytes > 0 ? `${bytes} B` : '';
}

/** What is on file; the files themselves stay where they are. */
export function docsBody(documents: readonly FiledDocument[]): string {
  const rows = documents
    .filter(({ name, kind }) => name && !kind.startsWith('message/') && !/\.eml$/i.test(name))
    .toSorted((a, b) => b.at.localeCompare(a.at))
    .slice(0, 12)
    .map(({ name, kind, size, at, by }) => {
      const ending = /\.([a-z\d]{1,5})$/i.exec(name)?.[1]?.toUpperCase() ?? kind.slice(0, 12);
      return `- ${bold(inLine(name, 120))} — ${dotted(ending, sizeText(size), at && `filed ${day(at)}`, by && `by ${inLine(by, 60)}`)}`;
    });
  return rows.length ? [...rows, '', 'These stay on the record; ask under Questions and one comes to you.'].join('\n') : '';
}

interface Logged {
  at: string;
  line: string;
  kind: number;
}
const logNouns = ['email thread', 'meeting held', 'call', 'note'];

/** What happened within the window, after a line that counts it. */
export function logsBody(
  threads: readonly { subject: string; lastAt: string; count: number }[],
  notes: readonly Partial<Note & { at: string }>[],
  calls: readonly Partial<AccountCall & { title: string }>[],
  meetings: readonly MeetingRow[],
  { windowDays, includeInternal, nowMs }: { windowDays: number; includeInternal: boolean; nowMs: number },
): string {
  const told = (title: string, rest = ''): string => title + (rest && `: ${rest}`);
  const rows: Logged[] = [
    ...threads.map(({ subject, lastAt, count }) => ({
      at: lastAt,
      line: `Email — “${inLine(subject, 120)}”${count > 1 ? ` (${count} messages)` : ''}`,
      kind: 0,
    })),
    ...meetings.filter(({ done }) => done).map(({ at, label }) => ({ at, line: `Meeting held — ${inLine(label, 160)}`, kind: 1 })),
    ...calls.map(({ at = '', subject, title, summary }) => ({
      at,
      line: `Call — ${told(inLine(subject || title, 120), inLine(summary, 240))}`,
      kind: 2,
    })),
    ...notes
      .filter((note) => textOf(note) && (includeInternal || !isKeptToTeam(note)))
      .map((note) => ({ at: note.at || note.createdAt || '', line: `Note — ${inLine(textOf(note), 220)}`, kind: 3 })),
  ]
    .filter(({ at }) => Date.parse(at) >= nowMs - windowDays * dayMs)
    .sort((a, b) => Date.parse(b.at) - Date.parse(a.at));
  if (!rows.length) return '';
  const counts = logNouns.flatMap((noun, kind) => {
    const count = rows.filter((row) => row.kind === kind).length;
    return count ? `**${count}** ${plural(count, noun, noun === 'meeting held' ? 'meetings held' : undefined)}` : [];
  });
  const listed = rows.slice(0, mostLogged).map(({ at, line }) => `- ${day(at)} · ${line}`);
  return [`${counts.join(' · ')} · last ${day(rows[0]!.at)}`, '', ...listed].join('\n');
}
