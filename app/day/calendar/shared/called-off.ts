import { rawLines } from '#core/shared/raw-lines.ts';
import { calendarPrefix } from '#mail/mailbox/shared/reading/languages.ts';

const replies = String.raw`^\s*(?:(?:re|fwd?|aw|wg|sv)\s*:\s*)*`;

/** The subject of a mail that calls a meeting off, or declines it. */
export const calledOffSubject: RegExp = new RegExp(
  [
    String.raw`${replies}(?:cancel(?:l?ed|l?ing|lation)\b|${calendarPrefix('declined', 'cancelled')})`,
    rawLines`
      \b(?:meeting|call|demo|appointment|visit|invitation|event|booking|reservation|flight|train|trip|webinar|session)
      (?: cancel(?:l?ed|lation)\b|\b[^.?!]{0,80} (?:is|was|has been) cancel(?:l?ed)\b)
    `,
    rawLines`
      \b(?:termin|treffen|besprechung|buchung|flug)\b.{0,80} (?:abgesagt|storniert|annulliert)\b|
      \b(?:rendez-vous|réunion|réservation|vol)\b.{0,80} annulé|\b(?:cita|reunión|reserva)\b.{0,80} cancelada\b
    `,
  ].join('|'),
  'i',
);
/** One who declines leaves the meeting to the other guests. */
export const declinedSubject: RegExp = new RegExp(replies + calendarPrefix('declined'), 'i');

/** What Outlook calls a meeting that was called off, in its user's language. */
export const calledOffName: RegExp = new RegExp(`^\\s*${calendarPrefix('cancelled')}`, 'i');

/** Before the time that a meeting no longer has, where a mail tells that it was moved. */
export const formerTime: RegExp =
  /^[\s>*]*(?:former|previous|old|original|bisherige\w*|ursprüngliche\w*|alte\w*|ancien\w*|initial\w*|anterior)(?:ly)?\b[^:\n]{0,40}:/i;

const movedFrom = /\b(?:chang|mov|reschedul|shift|postpon|push)(?:e?[ds]?|ing)\b(?: [^.!?\n]{1,40}?)? from\s[^!?\n]{2,60}?\sto\s/gi;
/** A text without the times that it was "moved from". */
export const asItStands = (text: string): string => text.replace(movedFrom, 'is now ');
