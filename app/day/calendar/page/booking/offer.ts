/** Puts open times into the mail that is being written; the link of each books it for whom the mail is to. */
import { ask } from '#core/page/ask.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, openDialog, sectionHead } from '#core/page/kit.ts';
import { _emailHeaderAddrs, type HeaderAddress } from '#core/shared/header-addresses.ts';
import { bookingConfig, type OpenSlot } from '../../shared/booking.ts';
import { offeredTime } from '../../shared/slot.ts';
import { insertBlock } from '../events/event.ts';
import { _actDateKeyLocal, dayTitle } from '../panel/days.ts';
import { closeButton } from '../panel/window.ts';

function coded(value: object): string {
  const bytes = new TextEncoder().encode(JSON.stringify(value));
  const text = btoa(Array.from(bytes, (byte) => String.fromCodePoint(byte)).join(''));
  return text.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');
}

/** The address at which one slot is booked, in one tap where it is known who books; without a slot, all are offered. */
export function slotLink(page: string, slot: OpenSlot | undefined, [first, ...others]: readonly HeaderAddress[]): string {
  const begun = page + (page.includes('?') ? '&' : '?');
  if (!first) return slot ? `${begun}pick=${encodeURIComponent(slot.s)}` : page;
  const g = others.map(({ email }) => email);
  return `${begun}bk=${coded({ ...slot, em: first.email, nm: first.name, ...(slot && g.length > 0 && { g }) })}`;
}

const time = (iso: string): string => new Date(iso).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });

function offerHtml(page: string, slots: readonly OpenSlot[], people: readonly HeaderAddress[]): Html {
  const items = slots.map((slot) => html`<li><a href="${slotLink(page, slot, people)}">${offeredTime(slot.s)}</a></li>`);
  return html`<p>Would one of these times suit you? Pick one and it is booked:</p>
    <ul>${items}</ul>
    <p><a href="${slotLink(page, undefined, people)}">See all open times</a></p>`;
}

let offered: { url: string; slots: OpenSlot[] } = { url: '', slots: [] };
const daysOffered = 3;

function dayOf(slots: readonly OpenSlot[], key: string, isFirst: boolean): Html {
  const ticks = slots.map(({ s }, at) => {
    const box = { type: 'checkbox', class: 'chk', value: s, 'data-offer': '', checked: isFirst && at === 0 };
    return html`<label class="tick"><input${attributes(box)} />${time(s)}</label>`;
  });
  return html`${sectionHead({ title: dayTitle(key) })}<div class="bk-times">${ticks}</div>`;
}

export async function _zvOfferTimes(): Promise<void> {
  on._evtTargetRte = '';
  on._evtSaveCaret();
  const answer = await ask(bookingConfig, {});
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The open times could not be read', msg: answer.error });
  const { page, nextSlots } = answer;
  if (!page?.live || !nextSlots.length) {
    const msg = page?.live
      ? 'No time is open: see your hours in Settings → Integrations → Calendar.'
      : 'Publish it in Settings → Integrations → Calendar.';
    return void on.showToast({ kind: 'info', title: page?.live ? 'Nothing to offer' : 'Your booking page is not live', msg });
  }
  offered = { url: page.url, slots: nextSlots };
  const days = Map.groupBy(nextSlots, ({ s }) => _actDateKeyLocal(Date.parse(s)));
  const body = [...days].map(([key, slots], at) => dayOf(slots, key, at < daysOffered));
  openDialog({
    id: 'bkOffer',
    title: 'Offer times',
    width: 480,
    body,
    actions: [
      closeButton('Cancel'),
      button({ label: 'Put into the email', kind: 'primary', press: call('_zvOfferInsert'), more: { type: 'submit' } }),
    ],
  });
}

export function _zvOfferInsert(): void {
  const ticked = new Set([...document.querySelectorAll<HTMLInputElement>('#bkOffer [data-offer]:checked')].map(({ value }) => value));
  const slots = offered.slots.filter(({ s }) => ticked.has(s));
  document.querySelector<HTMLDialogElement>('#bkOffer')?.close();
  if (!slots.length) return;
  const people = [typed('inbCmpTo2'), typed('inbCmpCc2')].flatMap(_emailHeaderAddrs);
  insertBlock(offerHtml(offered.url, slots, people));
}
