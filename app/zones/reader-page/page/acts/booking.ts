// A booking page: a zone whose payload lists open slots.
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { gliding } from '#core/page/gliding.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import type { Slot } from '#zones/hub/shared/extras.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { readBookingLink, type BookingLink } from '../../shared/links.ts';
import { act, element } from '../base/act.ts';
import { readZone } from '../base/api.ts';
import { busy, byId, formOf, say } from '../base/controls.ts';
import { monthAndDay, timeOfDay, weekDay } from '../base/dates.ts';
import { sendAct } from '../base/live.ts';
import { _linkify, button, chip, dotted, errorLine, form, inRow, input, noteLine, portrait, submit, textBox } from '../base/markup.ts';
import { _whoName, holdPayload, inBrowser, query, randomId, redraw, zone } from '../base/state.ts';
import { noteSent } from '../base/typed.ts';

const link = readBookingLink(query.get('bk') ?? '');
const timeZone = Intl.DateTimeFormat().resolvedOptions().timeZone;
const timesIn = timeZone && `Times in ${timeZone.replaceAll('_', ' ')}`;
const takenMeanwhile = 'That time was just taken — pick another.';
/** Many open their mail on the phone first, and on a computer later. */
const goneOrTheirs =
  'That time is not open any more. If it was you who booked it, your invitation is in your mail. Otherwise pick another.';

const booking: {
  chosen?: Slot;
  booked?: { slot: Slot; email: string };
  isBookingFromLink?: boolean;
  /** Why the slot that the visitor wanted was not booked. */
  failure?: string;
} = {};

const bookedMarker = ({ s }: Slot): string => `zvbk_${zone.TOKEN}_${s}`;
/** Somebody else had it first: the host's computer tells so when it looks. */
const wasLost = (slot: Slot): boolean => zone.PAYLOAD?.booking?.lost?.includes(inBrowser.get(bookedMarker(slot)) ?? '') ?? false;
const lastBooked = `zvbk_${zone.TOKEN}`;
const labelOf = ({ s }: Slot): string => `${weekDay(s)} · ${timeOfDay(s)}`;
const isOpen = ({ s }: Slot): boolean => _bkSlotsNow().some(({ ms }) => ms === Date.parse(s));

export function _bkSlotsNow(payload: ZonePayload | undefined = zone.PAYLOAD): (Slot & { ms: number })[] {
  const slots = (payload?.booking?.slots ?? []).map(({ s, e }) => ({ s, e, ms: Date.parse(s) }));
  return slots.filter(({ ms }) => ms > Date.now()).sort((a, b) => a.ms - b.ms);
}

export function _bkDecode(): BookingLink | undefined {
  return link;
}

function slotPicker(): Html {
  const days = new Map<string, Html[]>();
  for (const { s, e } of _bkSlotsNow()) {
    const marks = { 'data-key': s, 'data-bkslot': s, 'data-bkend': e, 'aria-pressed': String(s === booking.chosen?.s) };
    days.set(weekDay(s), [...(days.get(weekDay(s)) ?? []), button(timeOfDay(s), act('_bkPick', element), marks)]);
  }
  const picker = [...days].map(
    ([day, slots]) => html`<div role="group" aria-label="${day}" data-key="${day}"><h2 class="zp-label">${day}</h2>${inRow(slots)}</div>`,
  );
  return html`<div class="zp-times">${picker.length ? picker : noteLine('No open times right now — please check back soon.')}</div>`;
}

function bookingForm(): Html {
  const { chosen } = booking;
  const parts = [
    html`<b>${chosen && labelOf(chosen)}</b>`,
    input('name', 'Your name', { id: 'bkName', autocomplete: 'name', maxlength: 120, value: link?.nm || _whoName() }),
    input('email', 'you@company.com', {
      id: 'bkEmail',
      type: 'email',
      autocomplete: 'email',
      'aria-label': 'Your email address',
      value: link?.em || zone.VIEWER?.email,
    }),
    textBox('note', 'Anything they should know? (optional)', { id: 'bkNote2', maxlength: 1000 }),
    errorLine('bkErr'),
    inRow(submit(`Book ${monthAndDay(chosen?.s)}, ${timeOfDay(chosen?.s)}`, { id: 'bkGo' })),
  ];
  return html`<div class="zp-panel" id="bkFormWrap"${attributes({ hidden: !chosen })}>${form(act('_bkSubmit'), parts, { novalidate: true })}</div>`;
}

export function renderBookingPage({ title, sharedBy, booking: { host, org, slotMin, location, note } = {} }: ZonePayload): Html {
  if (booking.booked && wasLost(booking.booked.slot)) Object.assign(booking, { booked: undefined, failure: takenMeanwhile });
  const { booked, isBookingFromLink, failure } = booking;
  if (booked)
    return html`<main class="zp-screen" role="status">${chip('✓ Booked', 'good')}<h1>${labelOf(booked.slot)}</h1>${noteLine(timesIn)}${noteLine(`The confirmation and a calendar invite go to ${booked.email}.`)}</main>`;
  if (isBookingFromLink) return html`<p class="zp-notice" role="status">Booking…</p>`;
  const earlier = failure ? undefined : comingBooking();
  return html`<main class="zp-paper">
    ${inRow(portrait(sharedBy?.logo, 'zp-logo', org))}
    <h1>${title || `Book a time with ${host || org || 'us'}`}</h1>
    ${noteLine(dotted(host, slotMin && `${slotMin} minutes`, location && _linkify(location), timesIn))}
    <p class="zp-lines">${_linkify(note)}</p><p class="zp-said" role="alert" id="bkFailure">${failure}</p>
    ${earlier && html`<p class="zp-panel" role="status">${meetingOn(earlier)}</p>`}${slotPicker()}${bookingForm()}
  </main>`;
}

/** The references of slots that were asked for and not confirmed: where only the answer got lost, they are booked. */
const unconfirmed = new Map<string, string>();

/** Gives the sentence of a refusal, or nothing once the slot is booked. */
async function book(slot: Slot, email: string, name: string, more: Record<string, string>, fallback: string): Promise<string | undefined> {
  const further = Object.entries({ ...more, tz: timeZone }).filter(([, value]) => value);
  const ref = unconfirmed.get(slot.s) ?? randomId();
  unconfirmed.set(slot.s, ref);
  const fields = { slot: slot.s, end: slot.e ?? '', name, email, ref, ...Object.fromEntries(further) };
  const answer = await sendAct({ kind: 'form', formTitle: 'booking', fields, name }, fallback);
  if (!answer.ok) return answer.error;
  unconfirmed.delete(slot.s);
  inBrowser.set(bookedMarker(slot), ref);
  inBrowser.set(lastBooked, slot.s);
  booking.booked = { slot, email };
  return undefined;
}

const listed = (guests: readonly string[] = []): string => guests.slice(0, 10).join(', ');

export async function _bkAutoBook(slot: Slot, email: string, name: string, guests?: readonly string[]): Promise<void> {
  booking.isBookingFromLink = true;
  redraw();
  booking.failure = await book(slot, email, name, { guests: listed(guests) }, 'could not book — try below');
  booking.isBookingFromLink = false;
  redraw();
}

/** What this browser booked last, while that meeting is still to come. */
function comingBooking(): Slot | undefined {
  const slot = { s: inBrowser.get(lastBooked) };
  return Date.parse(slot.s) > Date.now() && !wasLost(slot) ? slot : undefined;
}

const meetingOn = (slot: Slot): string => `You have a meeting on ${labelOf(slot)} already. To move it, reply to its confirmation.`;

/** A link that names a slot books it at once; opened again, it only shows the booking. */
export async function bookFromLink(): Promise<void> {
  if (!link?.s || !zone.PAYLOAD?.booking || zone.PEEK) return;
  const earlier = comingBooking();
  if (inBrowser.get(bookedMarker(link))) booking.booked = { slot: link, email: link.em };
  else if (!isOpen(link)) booking.failure = goneOrTheirs;
  else if (!earlier) return _bkAutoBook(link, link.em, link.nm || link.em, link.guests);
  else {
    // Whoever taps another of the offered times has mostly changed their mind, and wants no second meeting.
    booking.chosen = link;
    booking.failure = `${meetingOn(earlier)} To have this one as well, book it below.`;
  }
  redraw();
}

export function _bkPick({ dataset }: HTMLElement): void {
  booking.chosen = { s: dataset['bkslot'] ?? '', e: dataset['bkend'] };
  booking.failure = '';
  redraw();
  say(byId('bkErr'), '', byId('bkName').value ? undefined : 'name');
  byId('bkFormWrap').scrollIntoView({ behavior: gliding(), block: 'nearest' });
}

async function bookIfStillOpen(slot: Slot, email: string, name: string): Promise<void> {
  const fresh = await readZone({ have: zone.PAYLOAD?.publishedAt });
  if (fresh.ok && fresh.payload) holdPayload(fresh.payload);
  if (!isOpen(slot) && !unconfirmed.has(slot.s)) {
    Object.assign(booking, { chosen: undefined, failure: takenMeanwhile });
    return;
  }
  inBrowser.set('zv_room_name', name);
  const more = { note: byId('bkNote2').value.trim(), guests: slot.s === link?.s ? listed(link.guests) : '' };
  say(byId('bkErr'), (await book(slot, email, name, more, 'could not submit — try again')) ?? '');
}

export async function _bkSubmit(): Promise<void> {
  if (!booking.chosen) return;
  const pressed = byId<HTMLButtonElement>('bkGo');
  const name = byId('bkName').value.trim();
  const email = typedAddress(byId('bkEmail').value);
  if (!name) return say(pressed, 'Your name, so they know who booked.', 'name');
  if (!isFullAddress(email)) return say(pressed, 'A valid email — it’s where your confirmation goes.', 'email');
  say(pressed, '');
  await busy(pressed, 'Booking…', bookIfStillOpen(booking.chosen, email, name));
  if (booking.booked) noteSent(formOf(pressed));
  redraw();
  // The form is gone, and why stands above all the times: on a phone, out of sight.
  if (!booking.chosen) byId('bkFailure').scrollIntoView({ block: 'center' });
}
