/** Readers of what comes back: an absence, a departure, a signature. */
import { domOf } from '#core/shared/domain.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { anyPhoneIn, plainName } from '#mail/capture/shared/person-in-text.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';
import { _ebBoundaryAt } from '#mail/mailbox/shared/reading/boundary.ts';
import { withoutNotice } from '#mail/mailbox/shared/reading/added.ts';
import { _sigTitleLine, _titleNotTheirs, _zvFooterless, _CAP_SIGNOFF_RE } from '#mail/mailbox/shared/reading/signature.ts';
import { returnDay } from './return-day.ts';

const machineSubjects = [
  'auto(?:matic|mated)?[ -]?(?:reply|response)|out[ -]of[ -](?:the )?office|ooo\\b|vacation (?:reply|response|message)',
  rawLines`
    abwesen|au(?:ß|ss)er haus|auto(?:matische)?[ -]?antwort|réponse automatique|absence du bureau|message d.absence|
    respuesta automática|fuera de (?:la )?oficina
  `,
  'resposta automática|risposta automatica|fuori ufficio|automatisch antwoord|auto(?:matisk)?[ -]?svar|frånvaro:|automaattinen vastaus',
  rawLines`
    automatyczna odpowiedź|autoodpowiedź|automatická odpov[eě]ď|automatikus válasz|răspuns automat|otomatik yanıt|
    авто(?:матический |матична )?(?:ответ|відповідь)
  `,
  '自動応答|自動返信|不在(?:の?お知らせ|通知|連絡)|自动答复|自动回复|자동 회신',
];
/** A subject that only a machine writes. */
export const autoReplySubject: RegExp = new RegExp(`^[^\\p{L}]*(?:${machineSubjects.join('|')})`, 'iu');
const away = new RegExp(
  rawLines`
    out of (?:the )?office|on (?:vacation|holiday|(?:\w+ )?leave|pto)|(?:currently|i am|i'm|i’m|will be) (?:away|travell?ing)|
    away from (?:my desk|the office)|limited access to e-?mail|abwesend|nicht im (?:büro|haus)|im urlaub|en congés?\b|absente? d|
    fuera de la oficina|de vacaciones|fuori ufficio|in ferie|afwezig|op vakantie
  `,
  'i',
);
const firm = '(?:the|our|this) (?:company|firm|organi[sz]ation|business|group|team|agency|practice|school|university|bank)';
const departures = [
  `no longer (?:with\\b|(?:an )?employe|(?:a )?part of|at (?!\\d|(?:my|the|this|home|work)\\b)|at ${firm}|work(?:s|ing)? (?:at|for|here))`,
  `(?:not|\\p{L}+n['’]t) (?:work(?:ing)? (?:at|for|here)|employed|with)\\b.{0,40} any ?more`,
  `(?:am|is|has|have|i|i['’]m) (?:now |recently |since )?retired\\b(?! for)`,
  `(?:has|have|i['’]ve) (?:now |recently |since )?(?:moved on\\b|(?:left|departed)(?: ${firm}| us\\b|[.,;]| as of))`,
  `left ${firm}(?= (?:on|in|at the end|as of|effective)\\b|[.,;])`,
  'my last day (?:at (?!work|the office)|with\\b|was)|was my last day',
  'nicht mehr (?:(?:im|in unserem) unternehmen|(?:bei|für) .{1,40}(?:tätig|beschäftigt))|arbeitet nicht mehr (?:bei|für|hier)',
  rawLines`
    (?:unternehmen|firma|gmbh|ag) (?:bereits |leider )?(?:(?:zum|am|per|ende) \S+(?: \p{L}+| \d{4})* )?verlassen|
    aus dem unternehmen ausgeschieden
  `,
  'ne travaille plus|ne fai[ts] plus partie|(?:a|ai) quitté (?:la société|l.entreprise|notre)',
  'ya no (?:trabaj|form[ao] parte)|(?:ha|he) dejado la empresa|non (?:lavor[ao] più|fa(?:ccio)? più parte)|ha lasciato l.azienda',
  'niet (?:meer|langer) (?:werkzaam|in dienst)|não (?:trabalh[ao]|faz|faço) mais',
];
const departed = new RegExp(departures.map((words) => `(?<!\\p{L})(?:${words})`).join('|'), 'iu');
/** "Tom has left Harlow." */
const leftByName = /(?:\b(?:has|have|a|ai)|['’]ve) (?:left|quitté) \p{Lu}/u;
/** Who is only away says when they are there again. */
const comesBack = new RegExp(
  rawLines`
    \b(?:back|return(?:ing)?) (?:on|in|at|to (?:work|the office))\b|\bback (?:\d|\w+day\b)|while i.{1,4} away|\bwhen i return|
    zurück\b|de retour
  `,
  'i',
);

type Kind = Partial<Pick<Email, 'subject' | 'mailClass' | 'isBounce' | 'inReplyTo'>>;
/** Whether a received mail is somebody's own words, and so an answer: no absence note, failure report or newsletter is. */
export function isWritten({ subject = '', mailClass, isBounce, inReplyTo }: Kind): boolean {
  if (isBounce || autoReplySubject.test(subject)) return false;
  // The mail programs of some firms mark as bulk whatever their people send.
  return !mailClass || (mailClass === 'bulk' && Boolean(inReplyTo));
}

/** Whether an automatic answer says that somebody works there no more. */
export const hasLeft = (words: string): boolean => (departed.test(words) || leftByName.test(words)) && !comesBack.test(words);

/** The lines that the sender wrote, their signature included. */
function ownLines(body: string): string[] {
  const lines = _zvFooterless(body.slice(0, 8000)).split(/\r?\n/);
  const end = lines.findIndex((line, at) => line.startsWith('>') || _ebBoundaryAt(lines, at));
  return (end < 0 ? lines : lines.slice(0, end)).map((line) => line.trim()).filter(Boolean);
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

/** Whether a program answered in somebody's place, as its headers say. */
export const isAutoAnswer = ({ mailClass, inReplyTo }: Kind): boolean => mailClass === 'notification' && Boolean(inReplyTo);

/** Null for a mail that tells of no absence. An automatic answer that names a day of return does, in whichever words. */
export function _oooParse(subject: string, body: string, now: Date = new Date(), isAuto = false): Absence | null {
  const text = ownLines(body).join(' ');
  const returnAt = returnDay(`${text.replace(/\.$/, '')}. ${subject}`, now);
  if (!autoReplySubject.test(subject) && !away.test(text.slice(0, 400)) && !(isAuto && returnAt)) return null;
  return { returnAt, delegate: delegateIn(text) };
}

export type Signature = Record<'linkedIn' | 'phone' | 'title' | 'companyUrl', string>;

const longestSignature = 15;

const plainLetters = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[’‘`´]/g, "'")
    .toLowerCase();

/** "Dr. Ann M. Lee" as the record has her. */
const shortName = (line: string): string => withoutTitle(plainName(line)).replace(/^(\p{L}{2,})(?: \p{Lu}\.?)+ (?=\p{Lu})/u, '$1 ');

/** The lines below the sender's name, or below their sign-off. */
function signatureLines(body: string, givenName: string): string[] {
  const name = shortName(givenName);
  // As plain text, some mail programs write what is bold between asterisks.
  const lines = ownLines(withoutNotice(body))
    .slice(-longestSignature)
    .map((line) => line.replaceAll('*', '').trim());
  const key = plainLetters(name);
  // "Ann Lee will join" is no signature, nor is "Ann Lee's assistant".
  const isName = (line: string): boolean =>
    line.length < 100 && plainLetters(line).startsWith(key) && /^\s*(?:$|[^\p{L}\s'’]|\p{Lu}{2,5}(?!\p{L}))/u.test(line.slice(name.length));
  const named = name ? lines.findLastIndex((line) => isName(shortName(line))) : -1;
  if (named >= 0) return [shortName(lines[named]!).slice(name.length), ...lines.slice(named + 1)];
  const signed = lines.findLastIndex((line) => _CAP_SIGNOFF_RE.test(line) || /^--$/.test(line));
  const below = signed < 0 ? [] : lines.slice(signed + 1);
  // An assistant may have written it, and signed with their own name.
  const isTheirs = !key || key.split(/\s+/).some((part) => plainLetters(below[0] ?? '').includes(part));
  return isTheirs ? below : [];
}

/** Numbers that are no telephone's. */
const otherNumber = new RegExp(
  rawLines`
    fax|^f\b|https?:|
    \b(?:
      id|pin|vat|ust\S*|iban|hrb|siret|reg\S*|company n\S+|licen[sc]e|lic|order|invoice|customer|account|case|ticket|ref\S*|
      kunden\S*|auftrag\S*
    )\b
  `,
  'i',
);
/** A firm's or department's name, and its slogan, hold the words of titles too. */
const noTitle = /^[^,|]*\b(?:inc|llc|ltd|gmbh|corp|plc|department|dept)\b|^(?:we|our|your|i|the|call|book|meet|visit|ask)\b|:|[.!?]$/i;

export function _sigHarvest(body: string, html: string, email: string, name: string): Signature {
  const pieces = signatureLines(body, name).flatMap((line) => line.replace(/^[\s,]+/, '').split(/\s*[|·•]\s*/));
  const profile = /linkedin\.com\/in\/[\w%-]+/gi;
  const names = name.toLowerCase().match(/[a-z]{3,}/g) ?? [];
  // The HTML holds the quoted mails too, so a profile there must bear the person's name.
  const own =
    pieces.join(' ').match(profile)?.[0] ??
    html.match(profile)?.find((link) => names.some((part) => link.toLowerCase().includes(part, 16)));
  const domain = email.toLowerCase().replace(/^.*@/, '');
  const sites = pieces.flatMap((piece) => piece.match(/(?<![@\w.-])(?:https?:\/\/)?[\w-]+(?:\.[\w-]+)+/gi) ?? []).map(domOf);
  return {
    linkedIn: own ? `https://www.${own}` : '',
    phone: anyPhoneIn(pieces.filter((piece) => !otherNumber.test(piece)).join('\n')),
    title: pieces.slice(0, 4).find((piece) => _sigTitleLine(piece) && !noTitle.test(piece) && !_titleNotTheirs(piece, { name })) ?? '',
    companyUrl: !isFreeMail(domain) && sites.includes(domain) ? `https://${domain}` : '',
  };
}
