import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { _emailHeaderAddrs, isFullAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { newId } from '#core/shared/records.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { linkedWords } from '#mail/composer/shared/text.ts';
import { plainAddress } from '../../shared/account-query.ts';
import { foreignEndings } from '../../shared/reading/languages.ts';
import { plainOf } from '../mime/strip-html.ts';
import { compose } from '../send/compose.ts';

// What a model writes when it is asked for a mail becomes a message file that the user's mail program opens as a draft.

/** A contact, as far as it is looked at. */
export type Person = { readonly [Field in 'email' | 'firstName' | 'lastName' | 'name']?: unknown };

export interface DraftInput {
  subject: string;
  /** Plain text with blank lines between paragraphs, or HTML. */
  body: string;
  /** May be empty, or made up. */
  toEmail?: string;
  toName?: string;
  /** Between commas or semicolons. */
  cc?: string;
  sigHtml?: string;
  /** Those among whom the recipient is looked for. */
  contacts?: readonly Person[];
  now?: Date;
  /** For the file, when the recipient has neither name nor address. */
  fallbackName?: string;
}
export interface ChatDraft {
  eml: string;
  html: string;
  text: string;
  toEmail: string;
  toName: string;
  cc: string[];
  now: Date;
  fileName: string;
}

const reservedDomain = /(?:^|\.)(?:example\.(?:com|org|net|edu)|test|invalid|example|localhost)$/;
const placeholderDomain = /^(?:domain|company|yourcompany|yourdomain|theircompany|mycompany|placeholder|sample|unknown)\.(?:com|org|net)$/;
const placeholderNames = new Set(['email', 'name', 'recipient', 'someone', 'user', 'firstname', 'first.last', 'contact']);

/** Whether a text is no address, or looks like one that a model made up. One that a contact holds is real whatever it looks like. */
export function invented(addr: string, contacts: readonly Person[] = []): boolean {
  const address = plainAddress(addr);
  if (!address) return false;
  if (!isFullAddress(address) || _emailHeaderAddrs(address)[0]?.email !== address) return true;
  const [name = '', domain = ''] = address.split('@');
  const looksMadeUp = reservedDomain.test(domain) || placeholderDomain.test(domain) || placeholderNames.has(name);
  return looksMadeUp && !contacts.some(({ email }) => plainAddress(email) === address);
}

/** Case, accents, titles and what stands between the words don't count: "ann.lee" is "Dr. Ann Lee". */
export function normalName(name: string): string {
  return (
    withoutTitle(name)
      .normalize('NFD')
      .replace(/\p{M}/gu, '')
      .toLowerCase()
      .match(/[\p{L}\p{N}]+/gu) ?? []
  ).join(' ');
}

export const fullName = (person: Person): string =>
  `${firstText(person, 'firstName')} ${firstText(person, 'lastName')}`.trim() || firstText(person, 'name');

/** Who goes by a name as people say it: "Ann Lee", "Ann", "Ms. Lee". Only those with an address. */
export function peopleCalled(name: string, contacts: readonly Person[]): Person[] {
  const given = withoutTitle(name.trim());
  const [wanted, isTitled] = [normalName(given), given !== name.trim()];
  const named = (nameOf: (person: Person) => string): Person[] =>
    contacts.filter((person) => normalName(nameOf(person)) === wanted && isFullAddress(firstText(person, 'email')));
  const whole = wanted ? named(fullName) : [];
  if (!wanted || whole.length || (!isTitled && /\s/.test(given))) return whole;
  const [first, last] = ['firstName', 'lastName'].map((field) => named((person) => firstText(person, field))) as [Person[], Person[]];
  const [usual, other] = isTitled ? [last, first] : [first, last];
  return usual.length ? usual : other;
}

/** The recipient: the address given where it is real, else that of the one contact by that name. Never a guess between two. */
export function pickTo(email: string, name: string, contacts: readonly Person[]): { email: string; name: string } {
  if (email.trim() && !invented(email, contacts)) return { email: email.trim(), name };
  const hits = peopleCalled(withoutTitle(name.trim()) ? name : email.split('@')[0]!, contacts);
  const isOne = new Set(hits.map((person) => plainAddress(person.email))).size === 1;
  return isOne ? { email: firstText(hits[0]!, 'email'), name: name || fullName(hits[0]!) } : { email: '', name };
}

const holdsHtml = /<(?:p|br|div|table|ul|ol|a)(?:\s[^<>]*)?\/?>/i;
const placeholders = /\[(?:your|my|sender's|senders?|insert)\b[^\]\n]{0,50}\]|\{\{\s*(?:your|sender)[^}\n]{0,40}\}\}/gi;
const greeting = /^((?:hi|hello|hey|dear|good (?:morning|afternoon|evening))\b[^\n,:!?]{0,60}[,:!])\s*(?=\S)/i;
const signOffs = rawLines`
  (?:
    (?:best|kind|warm|warmest) (?:regards|wishes)|all the best|many thanks|thank you|thanks again|thanks|sincerely|regards|cheers|
    talk soon|warmly|best
  )
`;
/** What follows the sign-off is a name or nothing: "Thanks for your time" is a sentence. */
const runInSignOff = new RegExp(String.raw`([.!?]) +((?:${signOffs}|${foreignEndings})(?:[,!]|$)) *([^\n.!?]{0,60})$`, 'iu');
const signOffLine = new RegExp(`^(?:${signOffs}|${foreignEndings})[,!]?$`, 'iu');
/** With the sender's name, or without. */
const signedOff = new RegExp(String.raw`\n+(?:${signOffs}|${foreignEndings})[,!]?(?:\n+[^\n.!?]{1,60})?$`, 'iu');

/** The body without placeholders, greeting and sign-off set apart, and the sender's name left to the signature. */
export function tidy(body: string, sigFirstLine = ''): string {
  const clean = body
    .replace(/\r\n?/g, '\n')
    .replace(placeholders, '')
    .replace(/[ \t]{2,}/g, ' ')
    .replace(/[ \t]\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
  if (holdsHtml.test(clean)) return clean;
  const laidOut = clean.replace(greeting, '$1\n\n').replace(runInSignOff, '$1\n\n$2\n$3').trim();
  // Many signatures begin with the sign-off.
  if (signOffLine.test(sigFirstLine)) return laidOut.replace(signedOff, '');
  const [before = '', last = ''] = laidOut.split(/\n+/).slice(-2);
  const signsTwice = sigFirstLine && normalName(last) === normalName(sigFirstLine) && signOffLine.test(before.trim());
  return signsTwice ? laidOut.slice(0, -last.length).trim() : laidOut;
}

function sigLine1(sigHtml: string): string {
  const text = sigHtml.replace(/<br\b[^<>]*>|<\/(?:p|div|tr)>/gi, '\n').replace(/<[^<>]*>|&nbsp;/gi, ' ');
  return (
    text
      .split('\n')
      .map((line) => line.trim())
      .find((line) => line.length >= 3) ?? ''
  );
}

const anchor = (url: string, label: string): string => `<a href="${xmlText(url)}">${label}</a>`;

/** `[Our plan](https://…)` */
const namedLink = /\[([^[\]]+)\]\((https?:\/\/[^\s()]+)\)/gi;

export function toHtml(body: string): string {
  if (holdsHtml.test(body)) return body.replace(namedLink, (_, label: string, url: string) => anchor(url, label));
  const linked = (text: string): string => {
    // Each such link gives two pieces: its words and its address.
    const pieces = text.split(namedLink);
    const written = (piece: string, at: number): string =>
      at % 3 === 0 ? linkedWords(piece) : at % 3 === 1 ? anchor(pieces[at + 1] ?? '', xmlText(piece)) : '';
    return pieces.map(written).join('');
  };
  const paragraphs = body
    .split(/\n\s*\n/)
    .map((paragraph) => paragraph.trim())
    .filter(Boolean);
  return paragraphs.map((paragraph) => `<p style="margin:0 0 12px">${linked(paragraph).replaceAll('\n', '<br>')}</p>`).join('\n');
}

export function fileName(who: string, now: Date, tail: string = newId('', 3)): string {
  const name = who.replace(/[^\p{L}\p{M}\p{N}_-]/gu, '_').slice(0, 40) || 'draft';
  return `ai_draft_${name}_${now.toISOString().replace(/[:.]/g, '-').slice(0, 19)}_${tail}.eml`;
}

export async function build(input: DraftInput): Promise<ChatDraft> {
  const { subject, body, sigHtml = '', contacts = [], now = new Date() } = input;
  const { email: toEmail, name: toName } = pickTo(input.toEmail ?? '', input.toName ?? '', contacts);
  const cc = (input.cc ?? '')
    .split(/[,;]/)
    .map((copy) => (copy.includes('@') ? typedAddress(copy) : /\S\s+\S/.test(copy) ? pickTo('', copy, contacts).email : ''))
    .filter((copy) => copy && !invented(copy, contacts));
  const inner = toHtml(tidy(body, sigLine1(sigHtml))) + (sigHtml && `\n<br>\n${sigHtml}`);
  const html = `<div style="font-family:Aptos,Calibri,Helvetica,Arial,sans-serif;font-size:11pt;line-height:1.45">${inner}</div>`;
  const text = plainOf(inner);
  const shownName = toName.replace(/["\\\r\n]/g, '');
  const to = toEmail ? [shownName ? `"${shownName}" <${toEmail}>` : toEmail] : [];
  const message = compose({ from: '', to, cc, subject: subject.replace(/[\r\n]+/g, ' '), html, text, headers: { 'X-Unsent': '1' } });
  const eml = (await message.setHeader('Date', now.toUTCString()).build()).toString();
  return { eml, html, text, toEmail, toName, cc, now, fileName: fileName(toName || toEmail || input.fallbackName || '', now) };
}

export async function write(input: DraftInput & { outDir: string }): Promise<ChatDraft> {
  const draft = await build(input);
  await mkdir(input.outDir, { recursive: true });
  await writeFile(join(input.outDir, draft.fileName), draft.eml);
  return draft;
}
