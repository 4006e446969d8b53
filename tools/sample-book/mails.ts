import type { AnyRecord } from '#core/shared/records.ts';
import { accounts, marsvik } from './accounts.ts';
import type { Client } from './book.ts';
import type { Calendar } from './calendar.ts';
import { emailOf } from './companies.ts';
import { conversations, notices } from './conversations.ts';
import { sentFiles } from './files.ts';
import { makeFiller } from './fill.ts';
import { randomOf, type Random } from './random.ts';
import { colleagues, own } from './words.ts';

const user = { name: colleagues[0]?.name ?? '', email: emailOf(colleagues[0]?.name ?? '', own.domain) };

interface Person {
  id?: string | undefined;
  name: string;
  email: string;
}
interface Turn {
  from: Person | 'user';
  text: string;
  date: string;
}

export interface Thread {
  subject: string;
  /** With whom the user writes; the first is the one that the user answers. */
  people: Person[];
  companyId?: string;
  turns: Turn[];
}

function fileFor(text: string, random: Random): object {
  if (!/attached|inside/.test(text)) return {};
  const { name, mime, bytes } = random.pick(sentFiles);
  const file = { name, mime, size: Math.ceil(bytes.length / 3) * 4, inline: false };
  return { attachments: [{ ...file, hasFile: true, b64: bytes.toString('base64') }], attMeta: [{ ...file, hasFile: true }] };
}

function htmlOf(text: string, signed: string): string {
  return `<div style="font-family:sans-serif;font-size:14px"><p>${text.replaceAll('&', '&amp;')}</p><p>Best regards<br>${signed}</p></div>`;
}

/** A thread as the mailbox keeps it: each message names the one it answers. */
export function threadMails(key: string, thread: Thread, calendar: Calendar): AnyRecord[] {
  const random = randomOf('mail', key);
  const ids = thread.turns.map((_, turn) => `<${key}.${turn + 1}@${own.domain}>`);
  const listener = thread.people[0] as Person;
  return thread.turns.map(({ from, text, date }, turn) => {
    const isOut = from === 'user';
    const other = isOut ? listener : from;
    const [sender, receiver] = isOut ? [user, other] : [other, user];
    const isLast = turn === thread.turns.length - 1;
    return {
      id: `mail-${key}-${turn + 1}`,
      messageId: ids[turn],
      ...(turn && { inReplyTo: ids[turn - 1], references: ids.slice(0, turn).join(' ') }),
      accountEmail: user.email,
      from: `${sender.name} <${sender.email}>`,
      fromName: sender.name,
      to: `${receiver.name} <${receiver.email}>`,
      addr: other.email,
      dir: isOut ? 'out' : 'in',
      date,
      subject: turn ? `Re: ${thread.subject}` : thread.subject,
      body: `${text}\n\nBest regards\n${sender.name}`,
      html: htmlOf(text, sender.name),
      snippet: text.slice(0, 140),
      ...fileFor(text, random),
      inboxUnread: !isOut && isLast && date > calendar.at(-2, 0, 0) && random.chance(0.7),
      ...(thread.companyId && { companyId: thread.companyId, contactId: other.id, contactEmail: other.email }),
      createdAt: date,
      updatedAt: date,
    };
  });
}

function personOf({ id, name = '', email = '' }: Client['people'][number]): Person {
  return { id, name, email };
}

/** What the accounts of every book wrote last. */
export function toldThread(client: Client, calendar: Calendar): Thread | undefined {
  const account = accounts[client.at];
  const people = client.people.map(personOf);
  if (!account || !people[0]) return undefined;
  const random = randomOf('told', client.at);
  if (client.at === 0) {
    const turns = marsvik.thread.map(([who, daysAgo, hour, minute, text]): Turn => {
      const from = people.find(({ name }) => name === who) ?? 'user';
      return { from, text, date: calendar.past(-daysAgo, hour, minute) };
    });
    return { subject: account.wrote[0], people, companyId: client.company.id, turns };
  }
  const [subject, text, daysAgo] = account.wrote;
  return { subject, people, companyId: client.company.id, turns: [{ from: people[0], text, date: calendar.working(-daysAgo, random) }] };
}

/** `inCompany` counts the threads of one company, so that none comes twice before all have come. */
export function inventThread(at: number, inCompany: number, client: Client, calendar: Calendar): Thread {
  const random = randomOf('thread', at);
  const plan = conversations[(client.at * 7 + inCompany) % conversations.length] as (typeof conversations)[number];
  const fill = makeFiller(client.company, random);
  const partner = personOf(random.pick(client.people));
  let date = calendar.working(-Math.floor(random.next() ** 1.4 * 360), random);
  const turns: Turn[] = [];
  for (const [turn, text] of plan.turns.entries()) {
    if (date > calendar.now.toISOString()) break;
    const isTheirs = (turn % 2 === 0) === (plan.begins === 'them');
    turns.push({ from: isTheirs ? partner : 'user', text: fill(text), date });
    date = calendar.later(date, random.pick([0.4, 1.5, 3, 22, 26, 47]));
  }
  return { subject: fill(plan.subject), people: [partner], companyId: client.company.id, turns };
}

/** A mail that belongs to no account. */
export function noticeThread(at: number, calendar: Calendar): Thread {
  const random = randomOf('notice', at);
  const [name, email, subject, text] = notices[at % notices.length] as (typeof notices)[number];
  const from = { name, email };
  return { subject, people: [from], turns: [{ from, text, date: calendar.working(-random.whole(0, 350), random) }] };
}
