// The card from which an event's registration page is published: what the page shows, and how it does.
import { ask } from '#core/page/ask.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, figure, iconButton, openMenu, pill, select, textArea } from '#core/page/kit.ts';
import { registerSection, type CardContext } from '#core/page/sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { text } from '#book/records/shared/first-text.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import type { EventRecord } from '../../shared/event.ts';
import { _evFieldKeysOf, _evTimeParse, eventTimeText, eventZones } from '../../shared/event-time.ts';
import { fieldKey, type FormField } from '../../shared/page-design.ts';
import { isLive, roomOf, type EventRoom } from '../../shared/room.ts';
import { eventRegistrants, eventRooms, fromNameDefault } from '../../shared/routes.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    evRoom?: EventRoom | null;
    evRegs?: Lead[];
    evFromDefault?: string;
  }
}

/** The page of the event that is open, and its guests. */
export let _epRoom: EventRoom | null = null;
export let _epRegs: Lead[] = [];

/** What was typed and is not saved yet, by the control's id; a redraw of the card shows it again. */
const draft = { event: '', values: new Map<string, string>() };

export function _epType(id: string, typed: string): void {
  const event = on._entityDetailState?.id ?? '';
  if (draft.event !== event) draft.values.clear();
  draft.event = event;
  draft.values.set(id, typed);
}

const labelsOf = ({ pageForm }: EventRecord): string => (pageForm?.fields ?? []).map(({ label }) => label).join(', ');

const labels = {
  name: 'Name',
  location: 'Venue',
  locationUrl: 'Map link',
  address: 'Address',
  description: 'Description',
  capacity: 'Seats',
} as const;

function fields(event: EventRecord, evFromDefault: string): Html {
  const keys = _evFieldKeysOf(event);
  const time = _evTimeParse(text(event[keys.time]));
  const shown = (id: string, stored: unknown): string => (draft.event === event.id ? draft.values.get(id) : undefined) ?? text(stored);
  const line = (id: string, label: string, stored: unknown, more: { type?: string; full?: boolean; placeholder?: string } = {}): Html => {
    const { placeholder, ...rest } = more;
    return field({ label, over: true, value: shown(id, stored), input: call('_epType', id, value), ...rest, more: { id, placeholder } });
  };
  const own = (key: keyof typeof labels, more = {}): Html => line(`epF_${key}`, labels[key], event[key], more);
  const day = shown('epF_date', event[keys.date]);
  const isDay = !day || /^\d{4}-\d\d-\d\d$/.test(day);
  const zone = shown('epF_zone', time.z);
  return html`<div class="form" id="epFields_form">
    ${own('name', { full: true })} ${line('epF_date', 'Date', event[keys.date], isDay ? { type: 'date' } : {})}
    <div class="event-times">
      ${line('epF_time', 'Time', time.t, { type: 'time' })}
      ${select({
        label: 'Time zone',
        over: true,
        value: zone,
        choices: [...new Set([...eventZones, zone])],
        change: call('_epType', 'epF_zone', value),
        more: { id: 'epF_zone' },
      })}
    </div>
    ${own('location')} ${own('address')} ${own('locationUrl', { type: 'url' })} ${own('capacity', { placeholder: 'No limit' })}
    ${textArea({
      label: labels.description,
      over: true,
      value: shown('epF_description', event.description),
      input: call('_epType', 'epF_description', value),
      more: { id: 'epF_description' },
    })}
    ${line('epFields', 'Also ask guests', labelsOf(event), { full: true, placeholder: 'Job title, Dietary needs' })}
    ${line('epFromName', 'Mail comes from', event.fromName, { placeholder: evFromDefault })}
    ${line('epReplyTo', 'Replies go to', event.replyTo, { type: 'email' })}
  </div>`;
}

function state(room: EventRoom | null | undefined, regs: readonly Lead[]): Html {
  if (!room) return html`<p class="muted">Publish the page to get its link. Guests register there, and come into your book.</p>`;
  const { id, url = '', views = 0 } = room;
  if (!isLive(room))
    return html`<p>${pill('Taken down', 'amber')} <span class="muted">The public link does not work. Publish it again any time.</span></p>`;
  return html`<p class="event-state">
    ${pill('Live', 'green')} <a href="${url}" target="_blank" rel="noreferrer" class="cut">${url.replace(/^https?:\/\//, '')}</a>
    ${button({ label: 'Copy', small: true, press: call('_eventRoomCopy', id, element) })}
    <span class="grow"></span> ${figure(views)} <span class="muted">views</span> ${figure(regs.length)} <span class="muted">registered</span>
  </p>`;
}

function actions({ evRoom }: CardContext): Html {
  const label = evRoom && isLive(evRoom) ? 'Update & republish' : 'Publish';
  return html`${button({ label: 'Save', small: true, press: call('_epSave', element) })}
    ${button({ label, small: true, kind: 'primary', press: call('_epPublish', element), more: { id: 'epPublishBtn' } })}
    ${evRoom && iconButton({ label: 'More', icon: 'more', small: true, press: call('_epPageMenu', element) })}`;
}

export function _epPageMenu(pressed: HTMLButtonElement): void {
  const { id = '' } = _epRoom ?? {};
  openMenu(
    pressed,
    [
      { label: 'Pull registrations', icon: 'refresh', run: () => on._epPull(null) },
      { label: 'Reset page views', icon: 'eye', run: () => on._epViewsReset(on._entityDetailState?.id ?? '') },
      'line',
      ...(_epRoom && isLive(_epRoom) ? [{ label: 'Stop sharing', icon: 'eyeoff', run: () => on._epPageUnpublish(null, id) } as const] : []),
      { label: 'Delete page', icon: 'trash', danger: true, run: () => on._epPageDelete(null, id) },
    ],
    'Event page',
  );
}

/** The form as the comma list has it now: a question keeps its design, and a new one is a line of text. */
function asked(list: string, { pageForm }: EventRecord): FormField[] {
  const designed = pageForm?.fields ?? [];
  const wanted = list.split(',').map((label) => label.trim());
  return wanted.flatMap((label) => {
    if (!label) return [];
    const key = fieldKey(label);
    return designed.find((one) => fieldKey(one.label) === key) ?? { key, label, type: 'text', required: false };
  });
}

/** What was changed on the card, as fields of the record. */
function changes(event: EventRecord): Partial<AnyRecord> {
  const typed = draft.event === event.id ? draft.values : new Map<string, string>();
  const keys = _evFieldKeysOf(event);
  const written = text(event[keys.time]);
  const time = _evTimeParse(written);
  const changed: Partial<AnyRecord> = {};
  for (const [id, given] of typed) {
    const key = id.replace(/^epF_/, '');
    if (key in labels) changed[key] = given.trim();
  }
  if (typed.has('epF_date')) changed[keys.date] = typed.get('epF_date')?.trim();
  if (typed.has('epF_time') || typed.has('epF_zone'))
    changed[keys.time] = eventTimeText(written, typed.get('epF_time') ?? time.t, typed.get('epF_zone') ?? time.z);
  if (typed.has('epFromName')) changed['fromName'] = typed.get('epFromName')?.trim();
  if (typed.has('epReplyTo')) changed['replyTo'] = typed.get('epReplyTo')?.trim();
  const list = typed.get('epFields');
  if (list !== undefined) changed['pageForm'] = { ...event.pageForm, fields: asked(list, event) };
  return changed;
}

/** Puts what was typed on the card onto the record; false when that failed, which the user is told. */
export async function saveEventCard(): Promise<boolean> {
  const state = on._entityDetailState;
  if (!state) return false;
  const { id, type } = state;
  const changed = changes(state.record as EventRecord);
  if (!Object.keys(changed).length) return true;
  const taken = new Map(draft.values);
  const answer = await ask(saveRecord, { type: type as 'lead', record: { id, ...changed } });
  if (!answer.ok) {
    on.showToast({ kind: 'error', title: 'The event was not saved', msg: 'error' in answer ? answer.error : undefined });
    return false;
  }
  // What was typed meanwhile waits for the next save.
  if (draft.event === id) for (const [key, given] of taken) if (draft.values.get(key) === given) draft.values.delete(key);
  if (on._entityDetailState?.id === id) Object.assign(on._entityDetailState.record, changed);
  return true;
}

registerSection({
  type: 'event_page',
  label: 'Event page',
  desc: 'What the registration page shows, its link, and publishing it',
  category: 'event',
  defaultSize: { w: 7, h: 6 },
  fits: ['event'],
  async loadEntity({ id, record }) {
    const rooms = await ask(eventRooms, {});
    if (!rooms.ok) return { evRoom: null, evRegs: [], evFromDefault: '' };
    const [guests, from] = await Promise.all([ask(eventRegistrants, { recordId: id }), ask(fromNameDefault, {})]);
    return {
      evRoom: roomOf(rooms.rooms, { ...record, id }) ?? null,
      evRegs: guests.ok ? guests.registrants : [],
      evFromDefault: from.ok ? from.fromName : '',
    };
  },
  headerActions: actions,
  renderEntity({ record, evRoom = null, evRegs = [], evFromDefault = '' }) {
    _epRoom = evRoom;
    _epRegs = evRegs;
    return html`<div class="event-page">${state(evRoom, evRegs)}${fields(record as EventRecord, evFromDefault)}</div>`;
  },
});
