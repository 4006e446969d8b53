/** Readers of what comes back: an absence, a departure, a signature. */
import { localDay, readDay } from '#book/records/shared/calendar-day.ts';
import { domOf } from '#core/shared/domain.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';
import { _ebBoundaryAt } from '#mail/mailbox/shared/reading/boundary.ts';
import { _sigTitleLine, _titleNotTheirs, _zvFooterless, _CAP_SIGNOFF_RE } from '#mail/mailbox/shared/reading/signature.ts';

/** A subject that only a machine writes. */
export const autoReplySubject: RegExp =
  /^\W*(?:auto(?:matic|mated)?[ -]?(?:reply|response)|out of (?:the )?office|ooo\b|abwesen|auto(?:matische)?[ -]?antwort|réponse automatique|respuesta automática|resposta automática|risposta automatica|automatisch antwoord|auto(?:matisk)?[ -]?svar)/i;
const away =
  /out of (?:the )?office|on (?:vacation|holiday|(?:\w+ )?leave|pto)|(?:currently|i am|i'm|i’m|will be) (?:away|travell?ing)|away from (?:my desk|the office)|limited access to e-?mail|abwesend|nicht im (?:büro|haus)|im urlaub|en congés?\b|absente? d|fuera de la oficina|de vacaciones|fuori ufficio|in ferie|afwezig|op vakantie/i;
const departed =
  /no longer (?:with|at|employed|work(?:s|ing)?\b)|(?:has|have) (?:left|retired)\b(?! the office| for)|my last day (?:at|with|was)|nicht mehr (?:im unternehmen|(?:bei|für) .{1,40}(?:tätig|beschäftigt))|ne travaille plus|a quitté (?:la société|l.entreprise)|ya no trabaj|non lavor[ao] più|niet (?:meer|langer) werkzaam/i;

type Kind = Partial<Pick<Email, 'subject' | 'mailClass' | 'isBounce' | 'inReplyTo'>>;
/** Whether a received mail is somebody's own words, and so an answer: no absence note, failure report or newsletter is. */
export function isWritten({ subject = '', mailClass, isBounce, inReplyTo }: Kind): boolean {
  if (isBounce || autoReplySubject.test(subject)) return false;
  // The mail programs of some firms mark as bulk whatever their people send.
  return !mailClass || (mailClass === 'bulk' && Boolean(inReplyTo));
}

export const hasLeft = (words: string): boolean => departed.test(words);

/** The lines that the sender wrote, their signature included. */
function ownLines(body: string): string[] {
  const lines = _zvFooterless(body.slice(0, 8000)).split(/\r?\n/);
  const end = lines.findIndex((line, at) => line.startsWith('>') || _ebBoundaryAt(lines, at));
  return (end < 0 ? lines : lines.slice(0, end)).map((line) => line.trim()).filter(Boolean);
}

const weekdays = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];
const month = '(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*';
const date = String.raw`\d{4}-\d\d-\d\d|\d\d?[/.]\d\d?(?:[/.]\d{2,4})?|(?:${month} \d\d?|\d\d? ${month})\b(?:,? \d{4})?`;
const namedDay = new RegExp(String.raw`(?:(?:${weekdays.join('|')}),? (?:the )?)?\b(${date})|(${weekdays.join('|')})`);
/** The word of a return is surer than the end of a stay; after "through", the next day is meant. "From" may also begin the stay. */
const returnCues: readonly [cue: RegExp, daysLater: number][] = [
  [/\b(?:return(?:ing|s)?|back|zurück|de retour|regreso|vuelvo|terug|rientro)\b/g, 0],
  [/\b(?:until|till|bis|jusqu.au|hasta|fino|tot)\b/g, 0],
  [/\b(?:through|thru)\b/g, 1],
  [/\b(?:ab|partir|dal|vanaf)\b/g, 0],
];
/** The months as other languages begin them, where that isn't as in English. */
const foreignMonths: readonly [english: string, others: string][] = [
  ['jan', 'ene|gen'],
  ['feb', 'fév|fev'],
  ['mar', 'mär|maa'],
  ['apr', 'avr|abr'],
  ['may', 'mai|mei|mag'],
  ['jun', 'jui?n|giu'],
  ['jul', 'juil|lug'],
  ['aug', 'aoû|ago'],
  ['sep', 'set'],
  ['oct', 'okt|ott|out'],
  ['dec', 'dez|déc|dic'],
];
const monthWords = foreignMonths.map(
  ([english, others]) => [new RegExp(`(\\d\\.?(?:er)? (?:de )?)(?:${english}|${others})\\p{L}*`, 'gu'), english] as const,
);

/** A day without a year is the next one of its name, or one that has only just passed. */
function dayFrom(written: string, now: Date): Date | undefined {
  const mark = /[/.]/.exec(written)?.[0] ?? ' ';
  const readings = [written, ...[0, 1].map((more) => written + mark + (now.getFullYear() + more))];
  const days = readings.flatMap((text) => readDay(text) || []).map((day) => new Date(`${day}T00:00`));
  return days.find((day) => day.getTime() > now.getTime() - 7 * 86_400_000);
}

function returnIn(text: string, now: Date): string {
  let plain = text
    .toLowerCase()
    .replace(/(\d)(?:st|nd|rd|th)\b(?: of)?/g, '$1')
    .replace(/([a-z])\. (?=\d)/g, '$1 ');
  // "5. Januar", "1er janvier" and "5 de enero" become "5 jan".
  for (const [word, english] of monthWords) plain = plain.replace(word, (_, day: string) => `${parseInt(day, 10)} ${english}`);
  for (const [cue, daysLater] of returnCues) {
    for (const { index } of plain.matchAll(cue)) {
      const [, written, weekday = ''] = namedDay.exec(plain.slice(index, index + 70).split(/[.!] /)[0]!) ?? [];
      const ahead = ((weekdays.indexOf(weekday) - now.getDay() + 6) % 7) + 1;
      const day = written ? dayFrom(written, now) : weekday && new Date(now.getFullYear(), now.getMonth(), now.getDate() + ahead);
      if (day) return localDay(new Date(day.setDate(day.getDate() + daysLater)));
    }
  }
  return '';
}

function delegateIn(text: string): string {
  const [, after = ''] =
    /\b(?:contact|reach out to|write to|e-?mail|wenden sie sich(?: bitte)? an|contacte[rz]?) (?!me\b)(.{1,120})/i.exec(text) ?? [];
  return firstAddress(after) || (/^\p{Lu}[\p{L}'’-]+(?: \p{Lu}[\p{L}'’-]+){1,2}/u.exec(after)?.[0] ?? '');
}

export interface Absence {
  /** `YYYY-MM-DD`, or empty. */
  returnAt: string;
  delegate: string;
}

/** Null for a mail that tells of no absence. */
export function _oooParse(subject: string, body: string, now: Date = new Date()): Absence | null {
  const text = ownLines(body).join(' ');
  if (!autoReplySubject.test(subject) && !away.test(text.slice(0, 400))) return null;
  return { returnAt: returnIn(`${text}. ${subject}`, now), delegate: delegateIn(text) };
}

export type Signature = Record<'linkedIn' | 'phone' | 'title' | 'companyUrl', string>;

const longestSignature = 15;

/** The lines below the sender's name, or below their sign-off. */
function signatureLines(body: string, name: string): string[] {
  const lines = ownLines(body).slice(-longestSignature);
  const named = name ? lines.findLastIndex((line) => line.length < 100 && line.toLowerCase().startsWith(name.toLowerCase())) : -1;
  if (named >= 0) return [lines[named]!.slice(name.length), ...lines.slice(named + 1)];
  const signed = lines.findLastIndex((line) => _CAP_SIGNOFF_RE.test(line) || /^--$/.test(line));
  return signed < 0 ? [] : lines.slice(signed + 1);
}

export function _sigHarvest(body: string, html: string, email: string, name: string): Signature {
  const pieces = signatureLines(body, name).flatMap((line) => line.replace(/^[\s,]+/, '').split(/\s*[|·•]\s*/));
  const profile = /linkedin\.com\/in\/[\w%-]+/gi;
  const names = name.toLowerCase().match(/[a-z]{3,}/g) ?? [];
  // The HTML holds the quoted mails too, so a profile there must bear the person's name.
  const own =
    pieces.join(' ').match(profile)?.[0] ??
    html.match(profile)?.find((link) => names.some((part) => link.toLowerCase().includes(part, 16)));
  const phones = pieces
    .filter((piece) => !/\bfax\b|^f\b|https?:/i.test(piece))
    .flatMap((piece) => piece.match(/\+?\(?\d[\d ().-]{8,20}\d/) ?? []);
  const domain = email.toLowerCase().replace(/^.*@/, '');
  const sites = pieces.flatMap((piece) => piece.match(/(?:https?:\/\/|www\.)[\w.-]+/gi) ?? []).map(domOf);
  return {
    linkedIn: own ? `https://www.${own}` : '',
    phone: phones.find((phone) => /^\d{10,15}$/.test(phone.replace(/\D/g, ''))) ?? '',
    title: pieces.slice(0, 4).find((piece) => _sigTitleLine(piece) && !/[.!?]$/.test(piece) && !_titleNotTheirs(piece, { name })) ?? '',
    companyUrl: !isFreeMail(domain) && sites.includes(domain) ? `https://${domain}` : '',
  };
}
