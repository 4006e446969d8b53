// The mails of the service by which agents book showings of one another's listings: which mails they are, and what they say.
import { SITE_SUFFIX } from '#packs/homes/shared/address-key.ts';
import type { Showing } from '#packs/homes/shared/home-records.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { _lsAt } from './clock.ts';

/** A mail as it is looked at; of a stored one the HTML may be fetched only when it is asked for. */
export interface NoticeMail {
  from?: string;
  addr?: string;
  fromAddr?: string;
  subject?: string;
  body?: string;
  readonly html?: string;
}

const serviceDomain = /[@.]showingtime\.com(?![\w.-])/i;
const serviceName = /showingtime|showingti\.me/i;
const said = /appointment details|showing (?:confirmed|declined|cancell?ed|requested|rescheduled)/i;
const about = /showing|appointment/i;
const isNotice = (text: string): boolean => serviceName.test(text) && said.test(text);

/** A forwarded notice comes from whoever forwarded it, so its text decides as well as its sender. */
export function _stIsShowingTime(mail: NoticeMail | null | undefined): boolean {
  if (!mail) return false;
  const { from = '', addr = '', fromAddr = '', subject = '', body = '' } = mail;
  if (serviceDomain.test(`${from} ${addr} ${fromAddr}`)) return true;
  const plain = `${body}\n${subject}`;
  if (isNotice(plain)) return true;
  if (body.trim() && !about.test(plain)) return false;
  return isNotice(`${plain}\n${mail.html ?? ''}`);
}

const ST_MONTHS =
  'january|february|march|april|may|june|july|august|september|october|november|december|jan|feb|mar|apr|jun|jul|aug|sept|sep|oct|nov|dec';
const byName = new RegExp(
  String.raw`(?:\b(?:mon|tue|wed|thu|fri|sat|sun)[a-z]*,?\s+)?\b(?<name>${ST_MONTHS})\.?\s+(?<day>\d\d?)(?:st|nd|rd|th)?,?\s+(?<year>\d{4})`,
  'i',
);
const byNumber = /\b(?<month>\d\d?)\/(?<day>\d\d?)\/(?<year>\d{4})\b/;
const firstLetters = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');

function dateIn(text: string): { day: string; after: string } {
  const found = byName.exec(text) ?? byNumber.exec(text);
  if (!found) return { day: '', after: text };
  const { name = '', month = String(firstLetters.indexOf(name.slice(0, 3).toLowerCase()) + 1), day = '', year } = found.groups!;
  return { day: [year, month.padStart(2, '0'), day.padStart(2, '0')].join('-'), after: text.slice(found.index + found[0].length) };
}
/** The first day that a notice names, month first. */
export const _stDate = (text: string): string => dateIn(text).day;

const anyDay = new RegExp(
  rawLines`
    \b(?<name>${ST_MONTHS})\.?\s+(?<day>\d\d?)(?:st|nd|rd|th)?\b(?!:)(?:,?\s+(?<year>\d{4})\b)?|
    \b(?<month>\d\d?)\/(?<date>\d\d?)\/(?<short>\d{4}|\d\d)\b
  `,
  'gi',
);
const nearlyAMonth = 28 * 86_400_000;

/** The days that a notice names, each with the text behind it. One without a year is the next after the mail was sent. */
function daysIn(text: string, sent: string): { day: string; after: string }[] {
  return [...text.matchAll(anyDay)].flatMap((found) => {
    const { name = '', day = '', year, month, date, short = '' } = found.groups!;
    const ofMonth = month ?? String(firstLetters.indexOf(name.slice(0, 3).toLowerCase()) + 1);
    const behind = [ofMonth, date ?? day].map((part) => part.padStart(2, '0')).join('-');
    const told = year ?? (short.length === 2 ? `20${short}` : short);
    if (!told && !sent) return [];
    const isPast = Date.parse(`${sent.slice(0, 4)}-${behind}`) < Date.parse(sent) - nearlyAMonth;
    const of = told || String(Number(sent.slice(0, 4)) + Number(isPast));
    return [{ day: `${of}-${behind}`, after: text.slice(found.index + found[0].length) }];
  });
}

/** Whether a showing on file is one that such mails told of, and no day of the user's holds it. */
export const isNoticed = ({ noticeAt, showingDayId }: Showing): boolean => Boolean(noticeAt) && !showingDayId;
/** Whether a showing was called off, or never granted. */
export const isOff = ({ showingStatus }: Showing): boolean => /declin|cancel/i.test(showingStatus ?? '');

export interface NoticeAgent {
  name: string;
  email: string;
  phone: string;
}
export interface ParsedNotice {
  /** `Confirmed` and the like. */
  status: string;
  date: string;
  /** Another day that it names; of an appointment that was moved the former one. */
  formerDate: string;
  /** `HH:MM`. */
  time: string;
  address: string;
  mlsNumber: string;
  confirmation: string;
  /** Who brings the buyer. */
  agentName: string;
  agentEmail: string;
  agentPhone: string;
  listingAgent: NoticeAgent;
}

const label = /^\s*[A-Z][\w’'/# ]{1,30}:/;
const phone = /\(?\b\d{3}\)?[ .-]?\d{3}[ .-]?\d{4}\b/;

/** What stands behind a label: the rest of its line, and the lines below it up to a gap or the next label. */
function under(lines: readonly string[], named: RegExp): string[] {
  const at = lines.findIndex((line) => named.test(line));
  if (at < 0) return [];
  const rest = lines[at]!.replace(named, '').trim();
  const below = lines.slice(at + 1, at + 6);
  const end = below.findIndex(
    (line, index) =>
      (!line.trim() && (rest || index > 0)) ||
      label.test(line.replace(/^\s*(?:tele)?(?:phone|e-?mail|office|cell|mobile|direct|tel|text):/i, '')),
  );
  return [rest, ...(end < 0 ? below : below.slice(0, end))].map((line) => line.trim()).filter(Boolean);
}

function agentUnder(lines: readonly string[], named: RegExp): NoticeAgent {
  const block = under(lines, named);
  const all = block.join('\n');
  const email = firstAddress(all);
  const name = (block[0] ?? '')
    .replace(phone, '')
    .replace(/^(\p{L}[\p{L}'’-]+), (\p{L}+)(?=\s*(?:$|[|(<•]| - ))/u, '$2 $1')
    .split(/[,|(<•]| - /)[0]!
    .trim();
  return { name: name.includes('@') ? '' : name, email, phone: phone.exec(all)?.[0] ?? '' };
}

const noStreet = rawLines`
  minutes?|hours?|days?|weeks?|months?|years?|am|pm|more|of|on|or|to|in|showings?|appointments?|requests?|buyers?|people|agents?|
  listings?|properties|beds?|bedrooms?|bd|baths?|bathrooms?|ba|sq
`;
/** These begin the names of streets too: "1 new request", but "1200 New York Ave". */
const seldomStreet = String.raw`(?:new|star|homes?)\b(?!(?:[^\S\n]+[\p{L}’'-]+)?[^\S\n]+(?:${[...SITE_SUFFIX].join('|')})\b)`;
/** In some towns the number of the cross street stands before that of the house: 42-15. */
const number = String.raw`(?:\d{1,3}-\d\d|\d\d-\d{3,4}|\d+(?:-?[a-z])?|(?:[nsew]\d+){1,2})[^\S\n]+(?!(?:${noStreet})\b|${seldomStreet})`;
const street = new RegExp(String.raw`^${number}[\p{L}\d][^:@]*\p{L}{2}`, 'iu');
/** The home within a sentence or a subject: "your showing at 12 Fern Street on Saturday". */
const inSentence = new RegExp(
  rawLines`
    (?:\b(?:at|for|of)|[-–—:|])\s+(${number}[\p{L}\d][^\n:@]*?)
    (?=\s+(?:on|from|has|have|is|was|at|by|will|scheduled)\b|\s+[-–—|(]|[.!?;](?:\s|$)|\n|$)
  `,
  'iu',
);
const townLine = /^\p{L}[\p{L} .'’-]*,\s*[A-Z]{2}\b/u;

function addressIn(lines: readonly string[]): string {
  // Of a table, the cells of a row stand beside one another.
  const labelled = /^\s*(?:property(?: address)?|listing(?: address)?|address|location)(?:\s*:|(?=\s+[nsew]?\d))/i;
  const [named = ''] = under(lines, labelled);
  const at = lines.findIndex((line) => (named ? line.includes(named) && labelled.test(line) : street.test(line.trim())));
  const found = named || (lines[at] ?? '').trim();
  if (!found) return inSentence.exec(lines.join('\n'))?.[1]?.trim() ?? '';
  // The town may stand on a line of its own.
  const below = (lines[at + 1] ?? '').trim();
  return at >= 0 && !found.includes(',') && townLine.test(below) ? `${found}, ${below}` : found;
}

const headLine = /^\W*(?:from|sent|date|to|cc|reply-to|subject)\W*:/i;

/** Without what a mail program writes above a forwarded notice: when that was sent is not when the home is shown. */
function withoutHead(lines: readonly string[]): string[] {
  let isHead = false;
  return lines.flatMap((line, at) => {
    isHead = headLine.test(line) && (isHead || (/^\W*from\W*:.*@/i.test(line) && headLine.test(lines[at + 1] ?? '')));
    if (!isHead) return line;
    return /^\W*subject\W*:/i.test(line) ? line.replace(headLine, '').trim() : [];
  });
}

const states = 'confirmed|declined|cancell?ed|requested|rescheduled|moved';
/** How an appointment stands, by the plainest words that the mail has for it. */
const stateWords: readonly RegExp[] = [
  new RegExp(String.raw`^\s*(?:appointment |showing )?status\s*:?\s*(${states})\b`, 'im'),
  new RegExp(String.raw`(?:showing|appointment)(?: (?:is|was|has been))? (${states})`, 'i'),
  // The home and the hour may stand between: "your showing at 12 Fern Street has been cancelled".
  new RegExp(String.raw`(?:showing|appointment)\b(?:[^\n]|\n(?!\n)){0,200}?\s(?:is|was|been)\s(?:now\s)?(${states})\b`, 'i'),
  new RegExp(String.raw`\b(${states})\s(?:your|the|this|an?)\s(?:[\w-]+\s)?(?:showing|appointment)`, 'i'),
  /\b(?:showing|appointment) (request|confirmation|cancellation)\b(?!\s*(?:#|no\b|number|code|id\b|:))/i,
  new RegExp(String.raw`^(?:(?:fwd?|re):\s*)*(${states})\b`, 'i'),
  /\b(?:showing|appointment)(?:[’']s)? (?:time|date|day) (?:is |was |has |been )*(changed)\b/i,
];
const stateOf: readonly (readonly [start: string, state: string])[] = [
  ['confirm', 'Confirmed'],
  ['declin', 'Declined'],
  ['cancel', 'Cancelled'],
  ['request', 'Requested'],
  ['resched', 'Rescheduled'],
  ['moved', 'Rescheduled'],
  ['changed', 'Rescheduled'],
];

/** What leads to the new day of an appointment that was moved. */
const movedTo = new RegExp(
  rawLines`
    \bnew (?:date|time|appointment)\b|\n\s*(?:now|new)\s*:|\b(?:rescheduled|moved|changed)\b[^\n]*? to\b|
    \bfrom\b[^\n]*?(?:\b(?:${ST_MONTHS})\b|\d\/\d)[^\n]*? to\b
  `,
  'i',
);

/** "2:00 - 2:30 PM" says of its end alone which half of the day it is in. */
function withHalves(text: string): string {
  return text.replaceAll(
    /\b(\d\d?)(:\d\d)(?=\s*(?:[-–—]|to)\s*(\d\d?):\d\d\s*([ap])\.?m\b)/gi,
    (start, from: string, _, to: string, half: string) => {
      const isBefore = Number(from) % 12 > Number(to) % 12;
      return `${start} ${isBefore === (half.toLowerCase() === 'p') ? 'AM' : 'PM'}`;
    },
  );
}

/** What a notice says; empty for what it leaves out. `sent` is when the mail was. */
export function parseNotice(subject: string, body: string, sent: string = ''): ParsedNotice {
  const lines = withoutHead(
    `${subject}\n${body}`
      .replaceAll('\r', '')
      .replaceAll(/^[> ]+/gm, '')
      // Bold type, as the plain text of a mail has it.
      .replaceAll(/^\*(.+?)\*/gm, '$1')
      .split('\n'),
  );
  const text = withHalves(lines.join('\n'));
  // What a visitor thought of a home tells nothing of how the appointment stands.
  const isFeedback = /\bfeedback\b/i.test(subject);
  const word = (isFeedback ? [] : stateWords).map((words) => words.exec(text)?.[1]?.toLowerCase()).find(Boolean) ?? '';
  const status = stateOf.find(([start]) => word.startsWith(start))?.[1] ?? '';
  const days = daysIn(text, sent);
  const moved = movedTo.exec(text);
  const isNew = ({ after }: { after: string }): boolean => moved !== null && text.length - after.length > moved.index + moved[0].length;
  const { day = '', after = text } = (status === 'Rescheduled' && days.find(isNew)) || days[0] || {};
  const hour = /\b\d\d?(?::\d\d)?\s*[ap]\.?m\b|\b\d\d?:\d\d\s?[ap]\b/i;
  const time = (hour.exec(after) ?? hour.exec(text))?.[0].replace('.', '') ?? '';
  const buyerSide = agentUnder(
    lines,
    /^\s*(?:buyer[’']?s?[’']? agent|showing agent|requested by|agent showing|agent(?: name)?(?=\s*:))\s*:?/i,
  );
  return {
    status,
    date: day,
    formerDate: days.find((one) => one.day !== day)?.day ?? '',
    time: _lsAt(time),
    address: addressIn(lines),
    mlsNumber: /\b(?:MLS|ML(?=\s*#)|listing (?=id|#))\s*(?:#|no\.?|number|id)?\s*:?\s*#?([A-Z\d-]*\d[A-Z\d-]{3,})/i.exec(text)?.[1] ?? '',
    confirmation: /\bconfirmation\s*(?:#|no\.?|number|code|id)?\s*:?\s*#?([A-Z\d-]*\d[A-Z\d-]{2,})/i.exec(text)?.[1] ?? '',
    agentName: buyerSide.name,
    agentEmail: buyerSide.email,
    agentPhone: buyerSide.phone,
    listingAgent: agentUnder(lines, /^\s*(?:listing|seller[’']?s?) agent\s*:?/i),
  };
}
