// Whether an event is held in person or online, on its card.
import { call, value } from '#core/page/handlers.ts';
import { escape as escapeHtml, html, type Html } from '#core/page/html.ts';
import { field, select } from '#core/page/kit.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import type { EventRecord } from '../../shared/event.ts';
import { _epPlatformOf, _evVirtualOf } from '../../shared/virtual.ts';
import { joinButton, logoStrip, placeLine } from '../blocks/render.ts';
import { evFromCard } from '../look/view.ts';
import { _epType } from './draft.ts';
import { replyAlsoNow } from './partners.ts';

const formatNow = (): string | undefined => document.querySelector<HTMLSelectElement>('#epFormat')?.value;

export function _epIsOnline(): boolean {
  const format = formatNow();
  return format === 'online' || format === 'hybrid';
}

function joinNote(address: string): Html | '' {
  if (!address) return '';
  if (!/^https?:\/\//i.test(address)) return html`<span class="soon">Starts with https:// please.</span>`;
  // Of a whole invitation that was pasted, guests would get nothing.
  if (!_evVirtualOf({ id: '', eventFormat: 'online', joinUrl: address }).joinUrl)
    return html`<span class="soon">Only the link itself please, without the words around it.</span>`;
  return html`Join on <b>${_epPlatformOf(address)}</b> — the button shows on the page; the link also rides in the confirmation and the reminders.`;
}

export function _epJoinTyped(address: string): void {
  const note = document.getElementById('epJoinNote');
  if (note) note.innerHTML = String(joinNote(address.trim()));
  _epType('epJoinUrl', address);
}

export function _epFormatPick(format: string): void {
  const link = document.getElementById('epJoinBox');
  if (link) link.hidden = format === 'in_person';
  _epType('epFormat', format);
}

export function onlineFields(event: EventRecord, shown: (id: string, stored: unknown) => string): Html {
  const { format, joinUrl } = _evVirtualOf(event);
  const [picked, address] = [shown('epFormat', format), shown('epJoinUrl', event.joinUrl || joinUrl)];
  const choices = [
    { value: 'in_person', label: 'In person' },
    { value: 'online', label: 'Online' },
    { value: 'hybrid', label: 'In person and online' },
  ];
  return html`${select({ label: 'Held', over: true, value: picked, choices, change: call('_epFormatPick', value), more: { id: 'epFormat' } })}
    <div id="epJoinBox"${picked === 'in_person' && html` hidden`}>
      ${field({ label: 'Meeting link', over: true, type: 'url', value: address, input: call('_epJoinTyped', value), more: { id: 'epJoinUrl' } })}
      <p class="hint" id="epJoinNote">${joinNote(address)}</p>
    </div>`;
}

interface Extras {
  eventFormat?: string;
  joinUrl?: string;
  replyAlso?: string[];
}

/** Adds what the card's own parts for online events and replies hold to what it saves. */
export function _epExtrasPatch<Patch extends object>(patch: Patch): Patch & Extras {
  const format = formatNow();
  const replyAlso = replyAlsoNow();
  const address = document.querySelector<HTMLInputElement>('#epJoinUrl')?.value.trim() ?? '';
  return Object.assign(
    patch,
    format !== undefined && { eventFormat: format, joinUrl: _epIsOnline() ? wholeAddress(address) : '' },
    replyAlso && { replyAlso },
  );
}

/** A piece of the page as it will look: `where`, `join` or `logos`; for `online`, whether it is. */
export function _epPreviewExtras(part: string, escape: (words: string) => string = escapeHtml): string | boolean {
  if (part === 'online') return _epIsOnline();
  const view = evFromCard();
  if (part === 'where') return escape(placeLine(view));
  if (part === 'join') return String(joinButton(view.brand));
  return part === 'logos' ? String(logoStrip(view.brand, 'Your logo')) : '';
}
