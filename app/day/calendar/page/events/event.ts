/** What is done with one event: its time in words, onto a calendar, into a mail. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { isWithinLine } from '#core/page/within-line.ts';
import { html, type Html } from '#core/page/html.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { type KeptEvent, markInserted } from '../../shared/events.ts';
import { addGoogleEvent } from '../../shared/google.ts';
import { makeInvite } from '../../shared/invites.ts';
import { endAfter, momentOf, zoneIn } from '../../shared/written-time.ts';
import { openFile } from '../invites/calendar-file.ts';

/** A time of day on the 12-hour clock. */
export function _evtFmt12(time: string): string {
  const [hours = 0, minutes = ''] = [Number(time.slice(0, 2)), time.slice(3, 5)];
  return `${hours % 12 || 12}:${minutes} ${hours < 12 ? 'AM' : 'PM'}`;
}

export function _evtFmtWhen({ startsAt = '', endsAt = '' }: { startsAt?: string; endsAt?: string }): string {
  const [day = '', from = ''] = startsAt.split('T');
  if (!day) return '';
  const date = new Date(`${day}T12:00`);
  const form = { weekday: 'short', month: 'short', day: 'numeric', year: 'numeric' } as const;
  const shown = Number.isNaN(date.getTime()) ? day : date.toLocaleDateString(undefined, form);
  const until = endsAt.split('T')[1];
  return `${shown}${from && ` · ${_evtFmt12(from)}${until ? `–${_evtFmt12(until)}` : ''}`}`;
}

export interface EventForCalendar {
  name: string;
  startsAt: string;
  endsAt?: string;
  url?: string;
  when?: string;
  timezone?: string;
  notes?: string;
  venue?: string;
}

const nextDay = (day: string): string => new Date(Date.parse(`${day}T00:00Z`) + 86_400_000).toISOString().slice(0, 10);

/** Puts an event into the user's calendar: on Google where that is connected, else by the calendar program. */
export async function _evtAddToCal(event: EventForCalendar): Promise<void> {
  const { name, startsAt, endsAt = '', url, when = '', timezone = '', notes, venue = '' } = event;
  const description = [notes, url].filter(Boolean).join('\n\n');
  const failed = (msg: string): void => void on.showToast({ kind: 'error', title: 'Could not add', msg });
  if (!startsAt) return failed('This event has no date and time.');
  const isTimed = startsAt.includes('T');
  if (isTimed) {
    const answer = await ask(addGoogleEvent, { subject: name, description, location: venue, start: startsAt, end: endsAt, timezone, when });
    if (answer.ok) return void on.showToast({ kind: 'success', title: 'On your Google calendar', msg: name });
    if (!('notConnected' in answer)) return failed(answer.error);
  }
  // The zone written beside the time decides, and not this computer's.
  const zone = zoneIn(timezone) || zoneIn(when);
  const start = isTimed ? momentOf(startsAt, zone) : startsAt;
  const until = endAfter(Date.parse(start), Date.parse(momentOf(endsAt, zone))) || Date.parse(start) + 3_600_000;
  const lastDay = endsAt.slice(0, 10) > startsAt ? endsAt.slice(0, 10) : startsAt;
  const end = isTimed ? new Date(until).toISOString() : nextDay(lastDay);
  const made = await ask(makeInvite, { subject: name, start, end, emails: [], description, location: venue, allDay: !isTimed });
  if (!made.ok) return failed(made.error);
  if (made.url) await openFile(made.url);
  on.showToast({ kind: 'success', title: 'Opening in your calendar', msg: name });
}

/** An event as a mail shows it, plain enough for every mail program. */
export function _evtBlockHtml(event: Partial<KeptEvent>): Html {
  const { id, name, description, venue, url, registrationUrl, eventUrl, locationUrl } = event;
  const [when, link] = [_evtFmtWhen(event), url || registrationUrl || eventUrl || locationUrl];
  return html`<div data-zvevent="${id}"><b>${name}</b>${description && html`<br />${description}`}${when && html`<br /><b>When:</b> ${when}`}${venue && html`<br /><b>Where:</b> ${venue}`}${link && html`<br /><a href="${wholeAddress(link)}">Register here</a>`}</div>`;
}

/** Puts a block at the caret, below the words of its line. */
export function insertBlock(block: Html): void {
  const lineBreak = on._evtSavedRange && isWithinLine(on._evtSavedRange) && html`<br />`;
  on._evtInsertAtCaret('insertHTML', html`${lineBreak}${block}`.text);
}

export function _evtInsertEvent(id: string): void {
  const event = on._evtCache[id];
  if (!event) return;
  insertBlock(html`${_evtBlockHtml(event)}<br />`);
  void ask(markInserted, { id });
}
