/** The booking page's settings: when visitors may book, and whether the page is up. */
import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { drawInto, formFoot, say, typed } from '#core/page/form-lines.ts';
import { call, element, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, field, iconButton, sectionHead, select, textArea, tryAgain } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import {
  bookingConfig,
  type BookingPageState,
  type BookingSettings,
  type BookingWindow,
  type OpenSlot,
  publishBooking,
  saveBooking,
  type SweepState,
} from '../../shared/booking.ts';

interface PanelState {
  bk: Partial<BookingSettings> & { windows: BookingWindow[] };
  page: BookingPageState | null;
  openSlots: number;
  nextSlots: OpenSlot[];
  sweep: SweepState | null;
}
let _bkS: PanelState = { bk: { windows: [] }, page: null, openSlots: 0, nextSlots: [], sweep: null };
declare module '#core/page/handlers.ts' {
  interface Handlers {
    _bkS: PanelState;
  }
}
expose({
  get _bkS() {
    return _bkS;
  },
});

const weekdays = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
const mondayFirst = [1, 2, 3, 4, 5, 6, 0];

export const slotWords = (iso: string): string =>
  new Date(iso).toLocaleString(undefined, { weekday: 'short', day: 'numeric', month: 'short', hour: 'numeric', minute: '2-digit' });

export async function openBooking(place: HTMLElement): Promise<void> {
  place.innerHTML = card({
    title: 'Booking page',
    body: html`<div id="bkSettings">${empty({ text: 'Reading the booking settings…' })}</div>`,
  }).text;
  await _bkSettingsLoad();
}

export async function _bkSettingsLoad(): Promise<void> {
  if (!document.getElementById('bkSettings')) return;
  const answer = await ask(bookingConfig, {});
  if (!answer.ok) {
    const why = `Could not load booking settings${answer.error ? `: ${answer.error}` : ''}`;
    return drawInto('bkSettings', empty({ text: why, action: tryAgain(call('_bkSettingsLoad')), alert: true }));
  }
  const { booking, page, openSlots, nextSlots, sweep } = answer;
  _bkS = { bk: { ...booking, windows: booking.windows ?? [] }, page, openSlots, nextSlots, sweep };
  draw();
  shown = { ...structuredClone(collected()), enabled: Boolean(booking.enabled) };
}

/** What the form said once it was drawn. */
let shown: BookingSettings | undefined;

function windowRow({ dow, start, end }: BookingWindow, at: number): Html {
  const days = mondayFirst.map((day) => ({ value: String(day), label: weekdays[day] ?? '' }));
  const own = (name: string): Record<string, unknown> => ({ 'data-bkwin': at, 'data-bkfield': name });
  const change = call('_bkWinChanged', element);
  return html`<div class="bk-window">
    ${select({ label: 'Day', bare: true, value: dow, choices: days, change, more: own('dow') })}
    ${field({ label: 'From', bare: true, type: 'time', value: start, change, more: own('start') })}
    ${field({ label: 'Until', bare: true, type: 'time', value: end, change, more: own('end') })}
    ${iconButton({ label: 'Remove these hours', icon: 'close', small: true, press: call('_bkDropWin', at) })}
  </div>`;
}

function stateLine({ page, openSlots, nextSlots }: PanelState): Html {
  const [next] = nextSlots;
  const open = `${counted(openSlots, 'open slot')}${next ? `, the next on ${slotWords(next.s)}` : ''}`;
  if (!page?.live) return html`<p class="muted">${page ? 'The page is taken down.' : 'The page is not published yet.'} ${open}.</p>`;
  return html`<p><a href="${page.url}" target="_blank" rel="noopener noreferrer">${page.url}</a></p><p class="muted">Live, with ${open}.</p>`;
}

function sweepLine({ sweep }: PanelState): Html {
  if (!sweep) return html``;
  const { at, ok, error, booked, lost } = sweep;
  const time = new Date(at).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });
  const news = [booked > 0 && `${booked} booked`, lost > 0 && `${lost} came too late`].filter(Boolean).join(', ') || 'nothing new';
  return html`<p class="${ok ? 'muted' : 'late'}">Bookings were last read at ${time}: ${ok ? news : error}.</p>`;
}

function draw(): void {
  const { bk, page } = _bkS;
  const number = (label: string, id: string, value: number | undefined, unit: string): Html =>
    field({ label, type: 'number', value, end: html`<span class="muted">${unit}</span>`, more: { id, min: 0 } });
  const lengths = [15, 20, 30, 45, 60, 90].map((minutes) => ({ value: String(minutes), label: `${minutes} minutes` }));
  const publish = button({ label: page?.live ? 'Publish again' : 'Publish', press: call('_bkPublish', element, false) });
  const down = page?.live && button({ label: 'Take down', kind: 'danger', press: call('_bkPublish', element, true) });
  drawInto(
    'bkSettings',
    html`${stateLine(_bkS)}${sweepLine(_bkS)}
      ${sectionHead({ title: 'When people may book' })}
      ${bk.windows.length ? bk.windows.map(windowRow) : empty({ text: 'No hours yet: nobody can book.' })}
      ${button({ label: 'Add hours', icon: 'plus', small: true, press: call('_bkAddWin') })}
      ${select({ label: 'Length', value: bk.slotMin, choices: lengths, more: { id: 'bkSlotMin' } })}
      ${number('Notice', 'bkLead', bk.leadHours, 'hours before')}${number('Ahead', 'bkHorizon', bk.horizonDays, 'days')}
      ${number('Pause', 'bkBuffer', bk.bufferMin, 'minutes around meetings')}
      ${field({ label: 'Title', value: bk.title, more: { id: 'bkTitle', placeholder: 'Book time with me', maxlength: 120 } })}
      ${field({ label: 'Where', value: bk.location, more: { id: 'bkLocation', placeholder: 'A link to join, a phone number, an address', maxlength: 300 } })}
      ${textArea({ label: 'Note', value: bk.note, more: { id: 'bkNote', maxlength: 600 } })}
      ${formFoot('bookingStatus', button({ label: 'Save', kind: 'primary', press: call('_bkSave', element) }), publish, html`${down}`)}`,
  );
}

/** What stands in the form, so that a redraw loses none of it. */
function collected(): BookingSettings {
  const number = (id: string): number => Number.parseInt(typed(id), 10);
  return {
    enabled: true,
    windows: _bkS.bk.windows,
    slotMin: number('bkSlotMin') || 30,
    leadHours: number('bkLead') || 0,
    horizonDays: number('bkHorizon') || 14,
    bufferMin: number('bkBuffer') || 0,
    title: typed('bkTitle'),
    location: typed('bkLocation'),
    note: typed('bkNote'),
  };
}

function drawWith(windows: BookingWindow[]): void {
  _bkS.bk = { ...collected(), windows };
  draw();
}

export function _bkAddWin(): void {
  const { windows } = _bkS.bk;
  const dow = mondayFirst.find((day) => !windows.some((one) => one.dow === day)) ?? 1;
  drawWith([...windows, { dow, start: '09:00', end: '17:00' }]);
}

export function _bkDropWin(at: number): void {
  drawWith(_bkS.bk.windows.filter((_, index) => index !== at));
}

export function _bkWinChanged({ value, dataset }: HTMLElement & { value?: string }): void {
  const changed = _bkS.bk.windows[Number(dataset['bkwin'])];
  const name = dataset['bkfield'];
  if (changed) Object.assign(changed, name === 'dow' ? { dow: Number(value) } : { [name ?? '']: value });
}

function refused(button: HTMLButtonElement, error: string): void {
  say('bookingStatus', error, 'late');
  button.disabled = false;
}

/** Hours that end before they begin would be left out without a word. */
function wrongHours({ windows }: BookingSettings): string {
  const wrong = windows.find(({ start, end }) => !start || !end || start >= end);
  return wrong ? `On ${weekdays[wrong.dow] ?? 'one day'}, the hours must end after they begin.` : '';
}

export async function _bkSave(button: HTMLButtonElement): Promise<void> {
  const booking = collected();
  const wrong = wrongHours(booking);
  if (wrong) return refused(button, wrong);
  button.disabled = true;
  say('bookingStatus', 'Saving…', 'soon');
  const answer = await ask(saveBooking, { booking: changedSince(shown, booking) });
  if (!answer.ok) return refused(button, answer.error || 'save failed');
  const { republished, republishError } = answer;
  const failed = republishError && `Saved, but the live page could not update: ${republishError}`;
  const msg = republished ? 'The live page was updated with the new windows.' : failed;
  on.showToast({ kind: failed ? 'warning' : 'success', title: 'Booking settings saved', ...(msg && { msg }) });
  await _bkSettingsLoad();
}

export async function _bkPublish(button: HTMLButtonElement, off: boolean): Promise<void> {
  const booking = collected();
  const wrong = !off && wrongHours(booking);
  if (wrong) return refused(button, wrong);
  button.disabled = true;
  say('bookingStatus', off ? 'Taking down…' : 'Publishing…', 'soon');
  // The page goes out with what is on screen, or not at all.
  const saved = off || (await ask(saveBooking, { booking: changedSince(shown, booking) }));
  if (saved !== true && !saved.ok) return refused(button, saved.error || 'save failed');
  const answer = await ask(publishBooking, off ? { off } : {});
  if (!answer.ok) return refused(button, answer.error || 'failed');
  const { url, openSlots = 0 } = answer;
  on.showToast({
    kind: 'success',
    title: off ? 'Booking page taken down' : 'Booking page is live',
    msg: off
      ? 'Publish again anytime — the same link comes back.'
      : `${url} — ${openSlots} open slot(s). Use Offer times in the composer to drop slots into an email.`,
  });
  // Taking the page down saved nothing of the form.
  const unsaved = off && changedSince(shown, { ...collected(), enabled: Boolean(shown?.enabled) });
  await _bkSettingsLoad();
  if (!unsaved) return;
  Object.assign(_bkS.bk, unsaved);
  draw();
}
