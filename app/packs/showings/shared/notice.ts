// The mails of the service by which agents book showings of one another's listings: which mails they are, and what they say.
import type { Showing } from '#packs/homes/shared/home-records.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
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
const phone = /\(?\d{3}\)?[ .-]?\d{3}[ .-]\d{4}/;

/** What stands behind a label: the rest of its line, and the lines below it up to a gap or the next label. */
function under(lines: readonly string[], named: RegExp): string[] {
  const at = lines.findIndex((line) => named.test(line));
  if (at < 0) return [];
  const rest = lines[at]!.replace(named, '').trim();
  const below = lines.slice(at + 1, at + 6);
  const end = below.findIndex(
    (line, index) => (!line.trim() && (rest || index > 0)) || label.test(line.replace(/^\s*(?:phone|e-?mail|office|cell):/i, '')),
  );
  return [rest, ...(end < 0 ? below : below.slice(0, end))].map((line) => line.trim()).filter(Boolean);
}

function agentUnder(lines: readonly string[], named: RegExp): NoticeAgent {
  const block = under(lines, named);
  const all = block.join('\n');
  const email = firstAddress(all);
  const name = (block[0] ?? '')
    .replace(phone, '')
    .split(/[,|(<•]| - /)[0]!
    .trim();
  return { name: name.includes('@') ? '' : name, email, phone: phone.exec(all)?.[0] ?? '' };
}

const street = /^\d+\s+(?!(?:minutes?|hours?|am|pm)\b)[\p{L}\d][^:@]*\p{L}{2}/iu;

/** What a notice says; empty for what it leaves out. */
export function parseNotice(subject: string, body: string): ParsedNotice {
  const text = `${subject}\n${body}`.replaceAll('\r', '').replaceAll(/^[> ]+/gm, '');
  const lines = text.split('\n');
  const { day, after } = dateIn(text);
  const time = /\b\d\d?(?::\d\d)?\s*[ap]\.?m\b/i.exec(after)?.[0].replace('.', '') ?? '';
  const word =
    /(?:showing|appointment)(?: (?:is|was|has been))? (confirmed|declined|cancell?ed|requested|rescheduled)/i.exec(text)?.[1] ?? '';
  const state = word.toLowerCase().replace('canceled', 'cancelled');
  const named = under(lines, /^\s*(?:property(?: address)?|listing(?: address)?|address|location)\s*:/i)[0] ?? '';
  const buyerSide = agentUnder(lines, /^\s*(?:buyer[’']?s?[’']? agent|showing agent|requested by|agent showing)\s*:?/i);
  return {
    status: state.charAt(0).toUpperCase() + state.slice(1),
    date: day,
    time: _lsAt(time),
    address: named || (lines.find((line) => street.test(line.trim())) ?? '').trim(),
    mlsNumber: /\bMLS\s*(?:#|no\.?|number|id)?\s*:?\s*#?([A-Z\d-]*\d[A-Z\d-]{3,})/i.exec(text)?.[1] ?? '',
    confirmation: /\bconfirmation\s*(?:#|no\.?|number|code|id)?\s*:?\s*#?([A-Z\d-]*\d[A-Z\d-]{2,})/i.exec(text)?.[1] ?? '',
    agentName: buyerSide.name,
    agentEmail: buyerSide.email,
    agentPhone: buyerSide.phone,
    listingAgent: agentUnder(lines, /^\s*(?:listing|seller[’']?s?) agent\s*:?/i),
  };
}
