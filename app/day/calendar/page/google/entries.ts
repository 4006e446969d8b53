/** What the calendar shows of a meeting that Google holds too. */
import { copyText } from '#core/page/copy-text.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, row, sectionHead } from '#core/page/kit.ts';
import { calendarUid } from '../../shared/meeting.ts';
import type { Entry } from '../panel/entries.ts';
import { answerOf } from './answers.ts';

/** The names by which calendars know a meeting on the books: Google's own, and that of its invitation on this day. It may have begun late. */
function namesOf({ ref, dateKey }: Entry): string[] {
  const uids = ref ? [calendarUid(ref), `${ref.id}@zovira`].filter(Boolean) : [];
  return [...(ref?.gcalEventId ? [ref.gcalEventId] : []), ...uids.map((uid) => `${uid}|${dateKey}`)];
}

/** Hides the calendars' copies of the meetings on the books; each gives what it knows to the meeting itself. */
export function _zvCalMerge(entries: Entry[]): Entry[] {
  const own = new Map(entries.flatMap((entry) => namesOf(entry).map((name) => [name, entry] as const)));
  return entries.filter((entry) => {
    const { kind, gid = '', uid = '', dateKey } = entry;
    const meeting = kind === 'feed' ? (own.get(gid) ?? own.get(`${uid}|${dateKey}`)) : undefined;
    if (!meeting) return true;
    meeting.meetUrl ||= entry.meetUrl;
    meeting.url ||= entry.url;
    if (!meeting.guests?.length) meeting.guests = entry.guests;
    if (meeting.ref?.gcalEventId) meeting.onGoogle = entry.calName || 'Google Calendar';
    return false;
  });
}

const webAddress = (text: string | undefined): string => (text && /^https?:$/.test(URL.parse(text)?.protocol ?? '') ? text : '');
const mostGuests = 30;

function linkBlock(link: string): Html {
  const label = URL.parse(link)?.hostname === 'meet.google.com' ? 'Google Meet' : 'Video link';
  return html`<div class="cal-join"><b>${label}</b><span class="cut grow">${link}</span>
    ${button({ label: 'Join', small: true, press: call('_zvCalOpen', link) })}${button({ label: 'Copy link', small: true, press: call('_zvCalCopy', link) })}
  </div>`;
}

type EntryGuest = { email: string; name: string; response?: string; organizer?: boolean };

function guestRow({ name, email, response, organizer }: EntryGuest): Html {
  const { word, tone } = answerOf(response);
  const who = name ? `${name} (${email})` : email;
  return row({
    title: html`<span class="cut">${who}</span>${organizer && html` <span class="muted">organizer</span>`}`,
    figure: html`<span class="${tone}">${word}</span>`,
  });
}

/** The guests of a meeting with their answers, from Google or by mail; none while nobody was heard of. */
export function answeredBy({ guests, ref }: Entry): EntryGuest[] {
  if (guests?.length || ref?.gcalResponses?.length) return guests?.length ? guests : (ref?.gcalResponses ?? []);
  const invited = (Array.isArray(ref?.attendees) ? ref.attendees : []) as (Partial<EntryGuest> | string)[];
  if (!invited.some((guest) => typeof guest !== 'string' && guest.response)) return [];
  return invited.map((guest) =>
    typeof guest === 'string' ? { email: guest, name: '' } : { ...guest, email: guest.email ?? '', name: guest.name ?? '' },
  );
}

/** The video link, the guests with their answers, and the way to Google's own page. */
export function _zvCalDetailHtml(entry: Entry): Html | '' {
  const { kind, ref, meetUrl, url, source, onGoogle, description } = entry;
  const link = webAddress(ref?.meetingUrl) || webAddress(meetUrl);
  const invited = answeredBy(entry);
  const page = webAddress(ref?.gcalLink) || (source === 'google-api' ? webAddress(url) : '');
  const isSent = Boolean(onGoogle || ref?.gcalEventId);
  const text = kind === 'activity' ? '' : (description ?? '').slice(0, 1200);
  if (!isSent && !link && !invited.length && !text && !page) return '';
  return html`${isSent && html`<p class="muted">Sent through Google Calendar: this is the same meeting your guests have.</p>`}
    ${link && linkBlock(link)}
    ${invited.length > 0 && html`${sectionHead({ title: 'Guests' })}${invited.slice(0, mostGuests).map(guestRow)}${invited.length > mostGuests && html`<p class="hint">and ${invited.length - mostGuests} more</p>`}`}
    ${text && html`<div class="cal-notes cal-scroll">${text}</div>`}
    ${page && button({ label: 'Open in Google Calendar', icon: 'external', kind: 'quiet', small: true, press: call('_zvCalOpen', page) })}`;
}

export function _zvCalOpen(link: string): void {
  if (webAddress(link)) window.open(link, '_blank', 'noopener');
}

export async function _zvCalCopy(link: string): Promise<void> {
  if (await copyText(link)) on.showToast({ kind: 'success', title: 'Link copied' });
}
