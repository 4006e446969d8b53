/** Tells the answers of people from those of machines, and reads in these who is away or has left. */
import { firstAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';
import { _ebBoundaryAt } from '#mail/mailbox/shared/reading/boundary.ts';
import { _zvFooterless } from '#mail/mailbox/shared/reading/signature.ts';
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
export function ownLines(body: string): string[] {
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
