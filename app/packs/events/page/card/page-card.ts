// The card from which an event's registration page is published: what the page shows, and how it does.
import { ask } from '#core/page/ask.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { button, field, figure, iconButton, openMenu, pill, select, textArea } from '#core/page/kit.ts';
import { meantFor } from '#core/page/meant-for.ts';
import { registerSection, type CardContext } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { counted } from '#core/shared/counted.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { type EventRecord, isCalledOff, seatsIn } from '../../shared/event.ts';
import { _evFieldKeysOf, shownTime, timeFields, zoneChoices } from '#day/calendar/shared/event-time.ts';
import { _evVirtualOf } from '../../shared/virtual.ts';
import { fieldKey, type FormField, questionKey } from '../../shared/page-design.ts';
import { isBehind, isLive, isPublishedElsewhere, roomOf, type EventRoom } from '../../shared/room.ts';
import { whenLine } from '../../shared/when-line.ts';
import { eventRegistrants, eventRooms, fromNameDefault } from '../../shared/routes.ts';
import { fromLine } from '../look/from-line.ts';
import { _epBrandKitFill } from '../look/kits.ts';
import { _epBgData, _epBgTouched, _epImgData, _epImgTouched, headerPreview, imageNote, picturesOf } from '../look/pictures.ts';
import { headerNow, senderAddress } from '../look/view.ts';
import { draftOf, settleDraft } from './draft.ts';
import { _epExtrasPatch, onlineFields } from './online.ts';
import { _epRoom, showsPage, toldOf, untoldGuests } from './open-page.ts';
import { _epPartnersLoad, partnerFields } from './partners.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    evRoom?: EventRoom | null;
    evRegs?: Lead[];
    /** Those who can be told of a change; they wait for a seat or have one. */
    evTold?: Lead[];
    evFromDefault?: string;
    /** Where the page is published and changed, if not here. */
    evPageKept?: string | undefined;
    evPageUnread?: boolean;
  }
}

const labelsOf = ({ pageForm }: EventRecord): string => (pageForm?.fields ?? []).map(({ label }) => label).join(', ');

/** The plain texts of the card: the control's id, the record's field and its label. */
const texts = {
  epF_name: ['name', 'Name'],
  epF_location: ['location', 'Venue'],
  epF_locurl: ['locationUrl', 'Map link'],
  epF_address: ['address', 'Address'],
  epF_desc: ['description', 'Description'],
  epF_capacity: ['capacity', 'Seats'],
  epFromName: ['fromName', 'Mail comes from'],
  epReplyTo: ['replyTo', 'Replies go to'],
  epBrandKit: ['brandKitId', 'Brand kit'],
  epTheme_accent: ['themeAccent', 'Accent color'],
} as const;
type TextId = keyof typeof texts;

/** What a control shows: what was typed there, else what is stored. */
type Shown = (id: string, stored: unknown) => string;

function look(event: EventRecord, shown: Shown): Html {
  const accent = shown('epTheme_accent', event.themeAccent);
  const own = { id: 'epTheme_accent', placeholder: 'The brand kit’s', pattern: '#[0-9a-fA-F]{6}' };
  const pick = (label: string, change: Call): Html =>
    html`<label class="btn small">${label}<input type="file" accept="image/*" class="unseen" onchange="${change}" /></label>`;
  return html`<div class="event-part">
      <div class="event-label">Header image</div><div id="epImgPrev" class="event-image">${headerPreview(headerNow())}</div>
      <div class="event-buttons">
        ${pick('Choose a picture', call('_epPageImgPick', element))}${button({ label: 'Remove', small: true, press: call('_epPageImgClear') })}
        <span id="epImgMsg" class="muted">${_epImgTouched && _epImgData && imageNote('image', _epImgData)}</span>
      </div>
    </div>
    <div class="event-part">
      <div class="event-label">Background</div>
      <div class="event-buttons">
        ${pick('Choose a picture', call('_epBgPick', element))}
        <span id="epBgState" class="muted">${_epBgTouched ? imageNote('background', _epBgData) : _epRoom?.background ? 'The page has one' : ''}</span>
      </div>
    </div>
    ${select({ label: texts.epBrandKit[1], over: true, value: '', choices: [], change: call('_epType', 'epBrandKit', value), more: { id: 'epBrandKit' } })}
    ${field({ label: texts.epTheme_accent[1], over: true, value: accent, input: call('_epType', 'epTheme_accent', value), more: own })}`;
}

function fields(event: EventRecord, type: string, evFromDefault: string): Html {
  const keys = _evFieldKeysOf(event);
  const time = shownTime(event);
  const typed = draftOf(event.id);
  const shown: Shown = (id, stored) => typed.get(id) ?? text(stored);
  const line = (id: string, label: string, stored: unknown, more: { type?: string; full?: boolean; placeholder?: string } = {}): Html => {
    const { placeholder, ...rest } = more;
    return field({ label, over: true, value: shown(id, stored), input: call('_epType', id, value), ...rest, more: { id, placeholder } });
  };
  const own = (id: TextId, more = {}): Html => line(id, texts[id][1], event[texts[id][0]], more);
  const day = shown('epF_date', event[keys.date]);
  const isDay = !day || /^\d{4}-\d\d-\d\d$/.test(day);
  const zone = shown('epF_time_z', time.z);
  const replyAlso = event.replyAlso ?? [];
  return html`<div class="form" id="epFields_form">
    ${own('epF_name', { full: true })} ${line('epF_date', 'Date', event[keys.date], isDay ? { type: 'date' } : {})}
    <div class="event-times">
      ${line('epF_time_t', 'Time', time.t, { type: 'time' })}
      ${select({
        label: 'Time zone',
        over: true,
        value: zone,
        choices: zoneChoices(zone),
        change: call('_epType', 'epF_time_z', value),
        more: { id: 'epF_time_z' },
      })}
    </div>
    ${onlineFields(event, shown)} ${own('epF_location')} ${own('epF_address')} ${own('epF_locurl', { type: 'url' })}
    ${own('epF_capacity', { placeholder: 'No limit' })}
    ${textArea({
      label: texts.epF_desc[1],
      over: true,
      value: shown('epF_desc', event.description),
      input: call('_epType', 'epF_desc', value),
      more: { id: 'epF_desc' },
    })}
    ${line('epFields', 'Also ask guests', labelsOf(event), { full: true, placeholder: 'Job title, Dietary needs' })}
    ${look(event, shown)} ${partnerFields(event.id, type, replyAlso, shown('epReplyAlsoExtra', replyAlso.join(', ')))}
    ${field({
      label: texts.epFromName[1],
      over: true,
      value: shown('epFromName', event.fromName),
      input: call('_epFromTyped', value),
      more: { id: 'epFromName', placeholder: evFromDefault },
    })}
    ${own('epReplyTo', { type: 'email' })}
    <p class="hint full">Guests see <span id="epFromPrev">${fromLine(shown('epFromName', event.fromName) || evFromDefault, senderAddress())}</span></p>
  </div>`;
}

/** What the page tells its guests, or gives out, that the record holds otherwise by now. */
function stillOnPage(room: EventRoom, event: EventRecord): string {
  const { title, when = '', location, capacity } = room;
  if (isBehind(room, event)) return `Guests still read “${[title, whenLine(when), location].filter(Boolean).join(' · ')}”.`;
  if (capacity === undefined || capacity === seatsIn(event.capacity)) return '';
  return capacity ? `The page still has ${counted(capacity, 'seat')}.` : 'The page still has no limit of seats.';
}

function state(event: EventRecord, room: EventRoom | null | undefined, regs: readonly Lead[], kept?: string): Html {
  const { eventUrl = '' } = event;
  if (!room && isPublishedElsewhere(event))
    return html`<p class="event-state">${isCalledOff(event) ? pill('Called off', 'amber') : pill('Live', 'green')} <a href="${eventUrl}" target="_blank" rel="noreferrer" class="cut">${eventUrl.replace(/^https?:\/\//, '')}</a>
      <span class="muted">${kept || 'Guests register there. Publish the event to give it a page from here.'}</span></p>`;
  if (!room) return html`<p class="muted">Publish the page to get its link. Guests register there, and come into your book.</p>`;
  const { id, url = '', views = 0, when, guestsKnow, guestsToldOff } = room;
  const isOff = isCalledOff(event);
  const stale = stillOnPage(room, event);
  const known = guestsToldOff
    ? 'They were told that it is called off.'
    : guestsKnow && guestsKnow !== when
      ? toldOf(guestsKnow)
      : 'They know the old date or place.';
  const untold =
    untoldGuests.length > 0 &&
    html`<p class="event-state">
      ${pill('Guests not told', 'amber')}
      <span class="muted">${isOff ? 'They don’t know that it is called off.' : known}</span>
      <span class="grow"></span> ${button({ label: `Tell ${counted(untoldGuests.length, 'guest')}…`, small: true, press: call('_epTellGuests', event.id, element) })}
    </p>`;
  if (!isLive(room))
    return html`<p>${pill('Taken down', 'amber')} <span class="muted">The public link does not work. Publish it again any time.</span></p>${untold}`;
  return html`<p class="event-state">
    ${isOff ? pill('Called off', 'amber') : pill('Live', 'green')} <a href="${url}" target="_blank" rel="noreferrer" class="cut">${url.replace(/^https?:\/\//, '')}</a>
    ${button({ label: 'Copy', small: true, press: call('_eventRoomCopy', id, element) })}
    <span class="grow"></span> ${figure(views)} <span class="muted">${views === 1 ? 'view' : 'views'}</span> ${figure(regs.length)} <span class="muted">registered</span>
  </p>${
    stale &&
    html`<p class="event-state">
      ${pill('Changed since', 'amber')}
      <span class="muted">${stale} Republish to update the page.</span>
    </p>`
  }${untold}`;
}

function actions({ evRoom, evPageKept, evPageUnread }: CardContext): Html | '' {
  if (evPageUnread) return '';
  const label = evRoom && isLive(evRoom) ? 'Update & republish' : 'Publish';
  return html`${button({ label: 'Design', small: true, press: call('_epDesign'), more: { title: 'Design the page' } })}
    ${button({ label: 'Save', small: true, press: call('_epSave', element) })}
    ${!evPageKept && button({ label, small: true, kind: 'primary', press: call('_epPublish', element), more: { id: 'epPublishBtn' } })}
    ${evRoom && iconButton({ label: 'More', icon: 'more', small: true, press: call('_epPageMenu', element) })}`;
}

export function _epPageMenu(pressed: HTMLButtonElement): void {
  const { id = '', url, linkName } = _epRoom ?? {};
  const isShared = _epRoom && isLive(_epRoom);
  const name = firstText(on._entityDetailState?.record ?? {}, 'name');
  openMenu(
    pressed,
    [
      ...(isShared ? [{ label: 'Show the sign-in code', icon: 'phone', run: () => on._epSignInQr(url, name) } as const] : []),
      ...(isShared ? [{ label: 'Name its link…', icon: 'link', run: () => on._epLinkName(id, linkName) } as const] : []),
      { label: 'Pull registrations', icon: 'refresh', run: () => on._epPull(null) },
      { label: 'Reset page views', icon: 'eye', run: () => on._epViewsReset(on._entityDetailState?.id ?? '') },
      'line',
      ...(isShared ? [{ label: 'Stop sharing', icon: 'eyeoff', run: () => on._epPageUnpublish(null, id) } as const] : []),
      { label: 'Delete page', icon: 'trash', danger: true, run: () => on._epPageDelete(null, id) },
    ],
    'Event page',
  );
}

/** The form as the comma list has it now: a question keeps its design, and a new one is a line of text. */
export function asked(list: string, { pageForm }: EventRecord): FormField[] {
  const designed = pageForm?.fields ?? [];
  // A question that was designed may hold commas of its own.
  const whole = designed.flatMap(({ label }) => (label.includes(',') ? `\\s*${RegExp.escape(label)}` : []));
  const wanted = list.match(new RegExp([...whole, '[^,]+'].join('|'), 'g'))?.map((label) => label.trim()) ?? [];
  const fields: FormField[] = [];
  for (const label of wanted.filter(Boolean)) {
    const known = designed.find((one) => fieldKey(one.label) === fieldKey(label));
    fields.push(known ?? { key: questionKey(label, [...designed, ...fields]), label, type: 'text', required: false });
  }
  return fields;
}

/** What was changed on the card, as fields of the record. */
function changes(event: EventRecord): Partial<AnyRecord> {
  const typed = draftOf(event.id);
  const keys = _evFieldKeysOf(event);
  const changed: Partial<AnyRecord> = {};
  for (const [id, given] of typed) if (id in texts) changed[texts[id as TextId][0]] = given.trim();
  if (typed.has('epF_date')) changed[keys.date] = typed.get('epF_date')?.trim();
  if (typed.has('epF_time_t') || typed.has('epF_time_z'))
    Object.assign(changed, timeFields(event, typed.get('epF_time_t'), typed.get('epF_time_z')));
  const list = typed.get('epFields');
  if (list !== undefined) changed['pageForm'] = { ...event.pageForm, fields: asked(list, event) };
  const { format, joinUrl } = _evVirtualOf(event);
  const stored = { eventFormat: format, joinUrl: event.joinUrl ?? joinUrl, replyAlso: event.replyAlso ?? [] };
  for (const [key, given] of Object.entries(_epExtrasPatch({})))
    if (JSON.stringify(given) !== JSON.stringify(stored[key as keyof typeof stored])) changed[key] = given;
  return changed;
}

/** Why it was not saved. */
async function save(type: string, record: { id: string } & Partial<AnyRecord>): Promise<string | undefined> {
  if (Object.keys(record).length === 1) return undefined;
  const answer = await ask(saveRecord, { type: type as 'lead', record, existing: true });
  return answer.ok ? undefined : answer.error || '';
}

/**
 * Puts what was typed on the card onto the record. False when the event that shows is not saved by it: that failed, which the user
 * is told, or it was meant for the next event, which opens.
 */
export async function saveEventCard(): Promise<boolean> {
  const state = on._entityDetailState;
  if (!state) return false;
  const { id, type } = state;
  const changed = changes(state.record as EventRecord);
  const taken = new Map(draftOf(id));
  const target = await meantFor(type, id, changed);
  const refused = 'error' in target ? target.error : await save(type, { id: target.id, ...changed });
  if (refused !== undefined) {
    on.showToast({ kind: 'error', title: 'The event was not saved', msg: refused });
    return false;
  }
  settleDraft(id, taken);
  if ('id' in target && target.id !== id) {
    await on._openEntityPage(type, target.id);
    return false;
  }
  if (on._entityDetailState?.id === id) Object.assign(on._entityDetailState.record, changed);
  return true;
}

/** Opens the builder of the page on the event that shows. */
export async function _epDesign(): Promise<void> {
  const state = on._entityDetailState;
  if (state) (await import('../builder/index.ts')).openBuilder(state.type, state.record as EventRecord);
}

registerSection({
  type: 'event_page',
  label: 'Event page',
  desc: 'What the registration page shows, its link, and publishing it',
  category: 'event',
  defaultSize: { w: 7, h: 6 },
  fits: ['event'],
  tables: ['lead'],
  async loadEntity({ id, record }) {
    const rooms = await ask(eventRooms, {});
    if (!rooms.ok) return { evRoom: null, evRegs: [], evFromDefault: '', evPageUnread: true };
    const [guests, from] = await Promise.all([ask(eventRegistrants, { recordId: id }), ask(fromNameDefault, {})]);
    return {
      evRoom: roomOf(rooms.rooms, { ...record, id }) ?? null,
      evRegs: guests.ok ? guests.registrants : [],
      evTold: guests.ok ? [...guests.registrants, ...guests.waitlist, ...(guests.invited ?? [])].filter(({ email }) => email) : [],
      evFromDefault: from.ok ? from.fromName : '',
      evPageKept: guests.ok ? guests.pageKept : undefined,
    };
  },
  headerActions: actions,
  renderEntity({ type, record, evRoom = null, evRegs = [], evTold = [], evFromDefault = '', evPageKept, evPageUnread }) {
    if (evPageUnread) return unread('The event page', 'event_page');
    showsPage(evRoom, evTold);
    picturesOf(record.id);
    return html`<div class="event-page">${state(record as EventRecord, evRoom, evRegs, evPageKept)}${fields(record as EventRecord, type, evFromDefault)}</div>`;
  },
  afterRender({ record }) {
    void _epPartnersLoad();
    void _epBrandKitFill(draftOf(record.id).get('epBrandKit') ?? text(record['brandKitId']));
  },
});
