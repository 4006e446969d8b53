// How far a person is engaged, and what was promised to them, by the user's own notes.
import { unaccented } from '#core/shared/searched.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { withoutInitials } from '#book/contacts/shared/called-name.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { followUpDay } from '#book/notes/shared/follow-up.ts';
import { noteTime, noteWhen } from '#book/notes/shared/note-when.ts';
import { mentionsOf, textOf, type Note } from '#book/notes/shared/note.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { isAlsoAWord } from '#book/notes/shared/parse/names.ts';
import { firstText } from '#book/records/shared/first-text.ts';

const talk = `met|meet|meeting|call|called|spoke|speak|talk|talked|discuss|discussed|demo|on-?site|visit|conversation|interested|follow ?-?up|circle back|
  check(?:ed)? in|touch base|next steps?|proposal|quote|pricing|negotiat\\p{L}*|contract|concern|objection|champion|budget|timeline|decision|signed|
  closed|deal|replied|responded|agreed|push(?:ed)? back|hesitant|excited|frustrated|happy|unhappy|positive|negative|great|good|bad|
  left (?:a )?(?:vm|voicemail|message)|no answer|reached out|emailed|sent|intro|introduced|connected|referr?ed`;
const tellsOfTalk = new RegExp(`(?<![\\p{L}\\p{N}])(?:${talk.replace(/\n\s*/g, '')})(?![\\p{L}\\p{N}])`, 'iu');

const labels: ReadonlySet<string> = new Set(
  `email|e-mail|phone|mobile|cell|tel|telephone|title|job title|jobtitle|role|position|linkedin|linked in|company|account|organization|address|street|
  city|state|zip|postal|country|website|url|web|domain|department|dept|fax|name|first name|last name|contact|industry|revenue|employees`
    .replace(/\n\s*/g, '')
    .split('|'),
);
const labelled = /^([\p{L} ./-]{2,20}?) ?[:-] ?\S/u;
const email = String.raw`[^\s@]{1,64}@[^\s@.]{1,63}(?:\.[^\s@.]{1,63}){1,5}`;
const phone = String.raw`\+?\d[\d ().-]{6,24}\d`;
const bareValue = new RegExp(`^(?:(?:https?://|www\\.)\\S|${email}$|${phone}$)|linkedin\\.com/`, 'i');
const holdsValue = new RegExp(`(?<!\\S)${email}|(?<!\\d)${phone}|https?://|www\\.`, 'i');

const isData = (line: string): boolean => bareValue.test(line) || labels.has(labelled.exec(line)?.[1]?.trim().toLowerCase() ?? '');

/** Whether a note holds addresses and the like and nothing else: reference material, which tells of no engagement. */
export function _isContactDataNote(text: string): boolean {
  if (!text.trim()) return true;
  if (tellsOfTalk.test(text)) return false;
  const lines = text.split(/\r?\n/).flatMap((line) => line.trim() || []);
  const data = lines.filter(isData).length;
  if (data && data >= Math.ceil(lines.length * 0.6)) return true;
  return text.length <= 80 && lines.length <= 2 && holdsValue.test(text);
}

const reference: ReadonlySet<string> = new Set(['ai_summary', 'info', 'summary', 'analysis', 'account_info', 'readout']);

/** Whether a note may count as something that happened between the user and an account. */
export function _isScorableNote(note: (Note & { scorable?: unknown }) | null | undefined): boolean {
  return (
    Boolean(note) && !reference.has(firstText(note!, 'kind', 'noteType', 'type').toLowerCase()) && !note!.system && note!.scorable !== false
  );
}

export interface NoteEngagement {
  /** How many of the counting notes name the person. */
  mentions: number;
  /** When the newest of them happened; empty without any. */
  lastDate: string;
}

/** What notes call a person who is on file as "Dr. José" or "John Q.", as it is compared. */
export const firstNameInNotes = (contact: object): string =>
  unaccented(withoutInitials(withoutTitle(firstText(contact, 'firstName'))).trim());

/** A first name counts alone where nobody else on the account bears it, and it is no common word. */
function namePattern(contact: object, isShared: boolean): RegExp | undefined {
  const [first, last] = [firstNameInNotes(contact), unaccented(firstText(contact, 'lastName'))];
  const names = [first && last ? `${first} ${last}` : '', first.length >= 3 && !isShared && !isAlsoAWord(first) ? first : ''].filter(
    Boolean,
  );
  return names.length ? new RegExp(`(?<![\\p{L}\\p{N}])(?:${names.map(RegExp.escape).join('|')})(?![\\p{L}\\p{N}])`, 'u') : undefined;
}

export function _contactNoteEngagement(
  contact: Partial<Contact>,
  notes: readonly Note[],
  now: number = Date.now(),
  isNameShared = false,
): NoteEngagement {
  const id = firstText(contact, 'id', 'contactId');
  const name = namePattern(contact, isNameShared);
  const naming = notes.filter((note) => {
    const isTagged = mentionsOf(note).some((one) => Boolean(id) && one.id === id && (one.type ?? 'contact') === 'contact');
    return (isTagged || name?.test(unaccented(textOf(note)))) && _isScorableNote(note) && !_isContactDataNote(textOf(note));
  });
  const times = naming.map((note) => noteWhen(note, now)).toSorted();
  return { mentions: naming.length, lastDate: times.at(-1) ?? '' };
}

export interface Expectation {
  /** When the user meant to be in touch again, and when that was written; in milliseconds. */
  expectedTs: number;
  noteTs: number;
  offsetDays: number;
}

const day = 86_400_000;
const promises = /follow ?-?up|circle back|check ?back|check in|touch base|reconnect|reach back|next steps?/i;

/** The latest time until which the notes promise to come back to a person, or to anybody when none is given. */
export function _followupExpectation(
  notes: readonly Note[] | null | undefined,
  contact?: Partial<Contact> | null,
  now: number = Date.now(),
): Expectation | null {
  const id = contact && firstText(contact, 'id', 'contactId');
  let latest: Expectation | null = null;
  for (const note of notes ?? []) {
    if (id && note.contactId !== id && !mentionsOf(note).some((one) => one.id === id)) continue;
    const noteTs = noteTime(note, now);
    const promised = promises.test(textOf(note)) && !Number.isNaN(noteTs) && followUpDay(textOf(note), new Date(noteTs));
    if (!promised) continue;
    const offsetDays = Math.round((Date.parse(promised) - Date.parse(localDay(new Date(noteTs)))) / day);
    const expectedTs = noteTs + offsetDays * day;
    if (!latest || expectedTs > latest.expectedTs) latest = { expectedTs, noteTs, offsetDays };
  }
  return latest;
}
