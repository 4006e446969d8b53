/** Finds the event that a mail announces. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { foreignThanks, subjectPrefixes } from '#mail/mailbox/shared/reading/languages.ts';
import type { EventCandidate } from '../../shared/events.ts';
import { asItStands } from '../../shared/called-off.ts';
import { chrome, signsOff } from './lines.ts';
import { _eventParse } from './parse.ts';

const noEvent = new RegExp(
  rawLines`
    \b(?:
      by|before|until|no later than|due(?: on)?|
      (?:booked|ordered|issued|purchased|paid|printed|created|updated|sent|renews|expires|ends) on|
      (?:booking|order|invoice|issue|due) date:?|date of issue:?
    )\s+(?:\p{L}+,?\s+)?$
  `,
  'iu',
);
const invites = new RegExp(
  [
    'itinerary|\\be-?tickets?\\b|(?:flight|trip|travel|train) confirmation',
    "regist|rsvp|you(?:['’]re| are) invited|invit(?:e|ation)|join us|save the date|attend|appointment|reschedul",
    'book(?:ing|ed)|reserv(?:ation|ed)|consultation|scheduled (?:for|on|at)|see you on',
    rawLines`
      invitasjon|inbjud|indbyd|invitación|(?<!\p{L})invito|uitnodig|termin|einlad|buchung|gebucht|reservier|anmeld|rendez-vous|
      réserv|reserva|(?<!\p{L})cita(?!\p{L})|prenotazione|appuntamento|afspraak
    `,
  ].join('|'),
  'iu',
);
/** How letters begin, and what they begin with in place of a title. */
const greets = new RegExp(
  rawLines`
    ^(?:
      (?:hello|hi|hey|dear|sincerely|regards|thanks|thank you)\b|
      (?:hallo|guten tag|sehr geehrte|liebe|bonjour|madame|monsieur|chère?|hola|estimad|buongiorno|gentile|beste|geachte|hej)
      (?!\p{L}{3})|
      (?:${foreignThanks})(?!\p{L})
    )
  `,
  'iu',
);
/** One leg of a journey, what a line is about, an address, or the beginning of a sentence: the mail's subject says more. */
const noTitle = new RegExp(
  rawLines`
    ^(?:
      (?:
        your|please|i|we|our|ihre?|wir|hiermit|votre|nous|vous|su|outbound|inbound|return|hinfahrt|hinflug|aller|departure|arrival|
        pick-?up|drop-?off|check-?(?:in|out)|scheduled|(?:new|updated) (?:date|time|departure)
      )(?!\p{L})|
      \p{L}[\p{L} ]{1,20}:\s|.*\b\d{4,5} \p{Lu}
    )
  `,
  'iu',
);

/** What somebody booked is called as their mail is: its lines name a leg or a room. */
const ownBooking = /\b(?:appointment|reservation|itinerary|e-?tickets?|train tickets?|trip|flight|check[- ]in)\b/i;
const nearDay = /\b(?:today|tonight|(tomorrow))(?=,? at \d)/gi;

/** The event that a mail announces; null for a mail that merely names a day and a time. */
export function _eventDetect(given: string, subject: string, now: Date = new Date()): EventCandidate | null {
  const isAnswer = subjectPrefixes.test(subject);
  if (!invites.test(isAnswer ? given : `${subject}\n${given}`)) return null;
  const dayAfter = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
  const text = asItStands(given).replace(nearDay, (_, tomorrow) => localDay(tomorrow ? dayAfter : now));
  const event = _eventParse(text, now, 0, noEvent, localDay(now));
  if (!event.date || !event.timeStart) return null;
  if (chrome.test(event.venue) || greets.test(event.venue) || signsOff(event.venue)) event.venue = '';
  const isNamed = event.name && ![chrome, greets, noTitle].some((list) => list.test(event.name));
  if (isNamed && (isAnswer || !ownBooking.test(subject))) return event;
  const name = subject.replace(subjectPrefixes, '').trim();
  return name.length < 4 ? null : { ...event, name: name.slice(0, 140) };
}
