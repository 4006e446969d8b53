/** What an invitation is made of; nothing here touches the page. */
import { html, type Html } from '#core/page/html.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { SendRequest } from '#mail/mailbox/shared/sending.ts';
import { type InviteRequest, whenOf } from '../../shared/invites.ts';
import { slotOf } from '../../shared/slot.ts';

export interface InviteGuest {
  email: string;
  name: string;
  contactId: string;
}
export interface InviteForm {
  subject: string;
  day: string;
  time: string;
  duration: string;
  notes: string;
}
type Built = { error: string } | { error?: undefined; activity: Partial<Activity>; invite: InviteRequest };

/** The meeting as the user's own calendar has it, and what the guests are sent; else what is missing. */
export function buildInvite({ subject, day, time, duration, notes }: InviteForm, guests: readonly InviteGuest[], now: Date): Built {
  if (!subject) return { error: 'Give the meeting a title.' };
  if (!day || !time) return { error: 'Pick the day and the time.' };
  const minutes = Number.parseInt(duration, 10) || 30;
  const slot = slotOf(day, time, minutes);
  if (!slot || minutes < 0) return { error: 'That day or time is not one zovira can read.' };
  if (!guests.length) return { error: 'Add at least one guest. For something only you attend, use + Add task.' };
  const [start, end] = [slot.start.toISOString(), slot.end.toISOString()];
  const contactIds = guests.map(({ contactId }) => contactId).filter(Boolean);
  const activity = {
    activityType: 'meeting',
    subject,
    dueDate: day,
    meetingTime: time,
    meetingDurationMin: minutes,
    meetingStart: start,
    meetingEnd: end,
    status: 'open',
    date: now.toISOString(),
    ...(notes && { notes }),
    ...(contactIds[0] && { contactIds, contactId: contactIds[0] }),
  };
  const invite = { subject, start, end, contactIds, emails: guests.map(({ email }) => email), description: notes, video: '' };
  return { activity, invite };
}

const attached = 'The calendar invitation is attached. Open it to add this to your calendar and reply.';

function base64Of(text: string): string {
  const bytes = new TextEncoder().encode(text);
  return btoa(Array.from(bytes, (byte) => String.fromCodePoint(byte)).join(''));
}

/** The mail that brings the guests the calendar file. */
export function inviteMail({ subject, start, description = '', emails }: InviteRequest, file: string): SendRequest {
  // In the language of the mail, whatever the user's own is.
  const when = whenOf(start, 'en-US');
  const lines = (text: string): Html[] => text.split('\n').map((line, at) => html`${at > 0 && html`<br />`}${line}`);
  return {
    purpose: 'personal',
    to: emails.slice(0, 50),
    subject: `Invitation: ${subject} (${when})`,
    track: false,
    text: `${subject}\n${when}${description && `\n\n${description}`}\n\n${attached}`,
    html: html`<p><b>${subject}</b><br />${when}</p>${description && html`<p>${lines(description)}</p>`}<p>${attached}</p>`.text,
    attachments: [{ name: 'invite.ics', mime: 'text/calendar; method=REQUEST; charset=UTF-8', data: base64Of(file) }],
  };
}
