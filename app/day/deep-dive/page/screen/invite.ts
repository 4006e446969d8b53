/** The meeting that a mail or a note of the account asks for, as an invitation that only needs a look. */
import { atWork } from '#core/page/at-work.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, select } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { textOf } from '#book/notes/shared/note.ts';
import { extractDate } from '#book/notes/shared/parse/day.ts';
import { _zvTodayLocal, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { slotOf } from '#day/calendar/shared/slot.ts';
import { _zvBareAddr } from '#mail/inbox/shared/turns/names.ts';
import { _ddState, type DeepDiveMessage } from '../state.ts';
import { peopleHere } from './contacts.ts';
import { filedHere } from './save.ts';
import { addActivity, durations } from './tasks.ts';

export interface InviteSuggestion {
  subject: string;
  contactId: string;
  contactEmail: string;
  contactName: string;
  /** When it was written. */
  when: string;
  /** `YYYY-MM-DD` and `HH:MM`, where the text says so. */
  date: string;
  time: string;
}
export let _ddInviteSuggestion: InviteSuggestion | null = null;

const asks = [
  new RegExp(
    rawLines`
      \b(?:
        (?<!\byou (?:also )?)(?:can|could)|shall|should|let['’]?s|would (?:like|love) to|want to|happy to|able to|
        (?<!\bfeel )free to|time (?:to|for)|schedule|set up|arrange|book|propose|suggest
      )\b[^.?!\n]{0,60}\b(?:meet|meeting|call|demo|chat|catch up|catch-up|visit|talk)\b
    `,
    'i',
  ),
  // "Call me at 360-555-0123" stands below every other mail.
  new RegExp(
    rawLines`
      \b(?:meet|meeting|call|demo|visit|talk)\b[^.?!\n]{0,40}\b
      (?:on|at(?! [+(]?\d{3})|next|this|tomorrow|monday|tuesday|wednesday|thursday|friday)\b
    `,
    'i',
  ),
  /\b(?:does|would|will)\b[^?!\n]{0,40}\bwork\b[^.?!\n]{0,20}\bfor (?:a|the|our|your) (?:[\w-]+ )?(?:meeting|call|demo|chat|visit|talk)\b/i,
  /\b(?:are you|i am|i['’]m|we are|we['’]re) (?:free|available)\b(?! (?:if|to (?:help|answer)|for any)\b)/i,
];

const meeting = '(?:meet|meeting|call|demo|chat|visit|talk)';
const some = String.raw`(?:(?!(?:and|but|so|can|could|let)\b)[\w'’]+ )`;
const met = String.raw`(?:needs?|requirements?|prices?|budget|deadlines?|expectations?|specifications?|specs|standards?|targets?|goals?|demand)`;
/** "Thanks for the call on Monday", "I missed your call" and "we can meet your deadline" tell of no meeting to come. */
const noRequest = new RegExp(
  rawLines`
    \b(?:
      thank(?:s| you)(?: again| so much| very much| a lot)? for ${some}{0,6}${meeting}|
      (?:missed|enjoyed|following|was (?:great|good|nice|lovely|a pleasure)) ${some}{0,3}${meeting}|
      (?:great|good|nice|lovely) (?:meeting|call|chat|demo|visit)|
      meet (?:(?:all|any|your|our|their|the|this|that|these|those) ){1,2}(?:\w+ )?${met}
    )\b
  `,
  'gi',
);

/** Where a text asks for a meeting or proposes one; -1 where it does neither. */
function requestIn(text: string): number {
  const open = text.replace(noRequest, (found) => '_'.repeat(found.length));
  return asks.map((form) => open.search(form)).find((index) => index >= 0) ?? -1;
}

/** Whether a text asks for a meeting or proposes one. */
export function _ddMeetingIntent(text: string): boolean {
  return requestIn(text) >= 0;
}

/** A text from the sentence on that asks for the meeting. */
function fromRequest(text: string): string {
  const at = Math.max(requestIn(text), 0);
  return text.slice(/[^.?!\n]*$/.exec(text.slice(0, at))?.index ?? 0);
}

/** A time of day, and where it is a span, how that ends: "2:30", "2-3 pm", "11:00 to 1:00 PM". */
const clock = new RegExp(
  rawLines`
    \b(\d{1,2})(?!\d)(?::(\d\d))?(?:\s?([ap])\.?m\b)?\.?(?:\s?(?:[-–]|to|and)\s?(\d{1,2})(?!\d)(?::(\d\d))?(?:\s?([ap])\.?m\b)?)?|
    \bnoon\b
  `,
  'gi',
);

/** "At 3" is in the afternoon, where people work. */
const bareHour = new RegExp(
  rawLines`
    \b(?:at|around) (\d{1,2})(?= ?
      (?:[?.,;!)\n]|$|(?:on|or|if|then|works?|sharp|at|in|for|to|with|tomorrow|today|this|next|(?:mon|tues|wednes|thurs|fri)day)\b)
    )
  `,
  'i',
);

const afternoonFrom = (hour: number): number => (hour > 0 && hour < 8 ? hour + 12 : hour);

/** "2.30pm", "14h30" and "at 14.30", which is no price. */
const otherColon =
  /(?<=\b\d{1,2})(?:\.(?=\d\d\s?[ap]\.?m\b)|h(?=\d\d\b))|(?<=\bat \d{1,2})\.(?=(?:00|15|30|45)\b(?! ?(?:[%€$£]|per\b|each\b|an?\b)))/gi;

function clockIn(written: string): string {
  const text = written.replace(otherColon, ':');
  for (const [found, hour = '', minutes, half, end, endMinutes, endHalf] of text.matchAll(clock)) {
    if (!hour) return '12:00';
    if (!(minutes || half || endMinutes || endHalf)) continue;
    // "11-1 pm" begins in the morning.
    const crosses = !half && Number(hour) % 12 > Number(end) % 12;
    const isAfternoon = ((half || endHalf)?.toLowerCase() === 'p') !== crosses;
    const inTwelve = (Number(hour) % 12) + (isAfternoon ? 12 : 0);
    const at = half || endHalf ? inTwelve : found.startsWith('0') ? Number(hour) : afternoonFrom(Number(hour));
    if (at < 24 && Number(minutes ?? 0) < 60) return `${String(at).padStart(2, '0')}:${minutes ?? '00'}`;
  }
  const bare = Number(bareHour.exec(text)?.[1] ?? 0);
  return bare > 0 && bare <= 12 ? `${String(afternoonFrom(bare)).padStart(2, '0')}:00` : '';
}

/** The day and the time that a text states for the meeting, counted from when it was written. */
export function _ddExtractDateTime(text: string, written: string): { date: string; time: string } {
  const now = new Date(written || Date.now());
  const dayIn = (part: string): string => extractDate(part, Number.isNaN(now.getTime()) ? new Date() : now)?.date ?? '';
  // What stands before the request may tell of another day.
  const request = fromRequest(text);
  return { date: dayIn(request) || dayIn(text), time: clockIn(request) || clockIn(text) };
}

const accountName = (): string => displayName(_ddState.entityType, _ddState.record ?? {});

interface Candidate {
  text: string;
  when: string;
  person: Pick<InviteSuggestion, 'contactId' | 'contactEmail' | 'contactName'>;
}

function ofMail(message: DeepDiveMessage): Candidate {
  const { segments, body, text, snippet, dir, from, to, at, contactId = '', contactEmail = '', contactName = '' } = message;
  const address = contactEmail || _zvBareAddr(dir === 'in' ? from : to);
  return {
    text: segments?.[0]?.text || body || text || snippet || '',
    when: at,
    person: { contactId, contactEmail: address, contactName },
  };
}

/** The invitation that the loaded mail or notes ask for; nothing when none does, or when its day has passed. */
export function _ddRecommendInvite(section: 'emails' | 'notes'): InviteSuggestion | null {
  const nobody = { contactEmail: '', contactName: '' };
  const candidates =
    section === 'emails'
      ? _ddState.threadsAll.flatMap(({ msgs }) => msgs.map(ofMail))
      : _ddState.notesAll.map((note): Candidate => ({
          text: textOf(note),
          when: note.createdAt ?? '',
          person: { ...nobody, contactId: note.contactId ?? '' },
        }));
  const found = candidates.find(({ text }) => _ddMeetingIntent(text));
  if (!found) return null;
  const name = accountName();
  return {
    subject: name ? `${name} — meeting` : 'Meeting',
    ...found.person,
    when: found.when,
    ..._ddExtractDateTime(found.text, found.when),
  };
}

export function suggestInvite(section: 'emails' | 'notes'): InviteSuggestion | null {
  return (_ddInviteSuggestion = _ddRecommendInvite(section));
}

/** Tomorrow; on a weekend the Monday after it. */
export function nextWorkday(now: Date): string {
  const day = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
  const more = { 6: 2, 0: 1 }[day.getDay()] ?? 0;
  return localDay(new Date(day.getFullYear(), day.getMonth(), day.getDate() + more));
}

export function _ddCreateInviteFromRec(): void {
  const known = _ddInviteSuggestion;
  const today = _zvTodayLocal();
  const isToCome = known !== null && known.date >= today;
  const attendee = known?.contactName || known?.contactEmail;
  const isStated = isToCome || known?.time;
  on._ddModal(
    'Create meeting invite',
    html`${attendee && html`<p>Attendee: ${attendee}</p>`}${isStated && html`<p class="hint">📅 Date/time picked up from the message — adjust if needed.</p>`}
      ${field({ label: 'Subject', value: known?.subject || `${accountName()} — meeting`, more: { id: 'ddInvSubj', placeholder: 'Meeting subject' } })}
      ${field({ label: 'Day', type: 'date', value: isToCome ? known.date : nextWorkday(new Date()), more: { id: 'ddInvDate' } })}
      ${field({ label: 'Time', type: 'time', value: known?.time || '10:00', more: { id: 'ddInvTime' } })}
      ${select({ label: 'Duration', value: '30', choices: durations, more: { id: 'ddInvDur' } })}
      <p class="dd-acts"><span class="grow"></span>${button({ label: 'Cancel', press: call('_ddCloseModal') })}${button({ label: 'Create invite', icon: 'calendar', kind: 'primary', press: call('_ddInviteSave', element) })}</p>`,
  );
}

/** Puts the meeting on the record and invites whom it is with. */
export async function _ddInviteSave(pressed: HTMLButtonElement): Promise<void> {
  const slot = slotOf(typed('ddInvDate'), typed('ddInvTime'), Number(typed('ddInvDur')));
  if (pressed.disabled) return;
  if (!slot) return void showToast({ kind: 'error', title: 'Choose a day and a time first' });
  const { contactId = '', contactEmail } = _ddInviteSuggestion ?? {};
  const meeting = {
    activityType: 'meeting',
    subject: typed('ddInvSubj') || 'Meeting',
    dueDate: typed('ddInvDate'),
    meetingStart: slot.start.toISOString(),
    meetingEnd: slot.end.toISOString(),
    meetingTime: typed('ddInvTime'),
    ...(contactId && { contactId, contactIds: [contactId] }),
  };
  const [here, done] = [filedHere(), atWork(pressed, 'Creating…')];
  // A note names a person without their address.
  const email = contactEmail || firstText((await peopleHere()).find(({ id }) => id === contactId) ?? {}, 'email');
  const failed = await addActivity(meeting, [{ email }], here);
  done();
  if (failed) return void showToast({ kind: 'error', title: 'The meeting was not created', msg: failed });
  on._ddCloseModal();
}
