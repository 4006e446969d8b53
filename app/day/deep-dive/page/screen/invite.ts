/** The meeting that a mail or a note of the account asks for, as an invitation that only needs a look. */
import { atWork } from '#core/page/at-work.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, select } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { textOf } from '#book/notes/shared/note.ts';
import { _zvTodayLocal, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _ddExtractDateTime, _ddMeetingIntent } from '#day/calendar/shared/asked-time.ts';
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
