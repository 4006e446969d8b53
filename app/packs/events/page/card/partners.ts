// The partners of an event: found, linked, made and taken off, and who of them hears back when guests answer.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, iconButton } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { tableName } from '#core/shared/records.ts';
import { linkRecords, saveRecord } from '#book/records/shared/record-routes.ts';
import { linkableSearch, type Linkable } from '#book/search/shared/linkable-search.ts';
import { setTeamRole } from '../../shared/evening/routes.ts';
import { mostPartners } from '../../shared/page-design.ts';
import { eventAttendees, linkAttendee, type EventPartner } from '../../shared/routes.ts';
import { typedAddresses } from '#core/shared/typed-recipients.ts';
import { _epType, draftOf } from './draft.ts';

/** The partners of the event whose card shows, as last read. */
export let _epPartnersNow: EventPartner[] = [];
export let _epPartnerHits: Linkable[] = [];

const byId = <Type extends HTMLElement>(id: string): Type | null => document.getElementById(id) as Type | null;
const boxData = (): DOMStringMap => byId('epPartnersBox')?.dataset ?? {};
const mail = /^[^\s@]+@[^\s@]+\.[a-z]{2,}$/i;
const fail = (msg: string): void => void on.showToast({ kind: 'error', title: 'Partner', msg });

function chip({ id, type, name, email, logo }: EventPartner): Html {
  const mark = logo ? html`<img src="${logo}" alt="" />` : html`<span aria-hidden="true">🤝</span>`;
  const missing = 'No email on the partner record — open it and add one so they can get replies and registrations';
  return html`<span class="event-partner">${mark}
    ${button({ label: name, small: true, press: call('_openEntityPage', type || 'partner', id) })}
    ${!email && html`<span class="muted" title="${missing}">no email</span>`}
    ${iconButton({ label: 'Remove from this event', icon: 'close', small: true, press: call('_epPartnerUnlink', id) })}</span>`;
}

const alsoId = (address: string): string => `epAlso ${address}`;

export function _epAlsoPick(address: string, isOn: boolean): void {
  _epType(alsoId(address), isOn ? 'yes' : 'no');
}

/** A box that is drawn already keeps what the user set. */
function drawReplyAlso(): void {
  const [box, place] = [byId('epReplyAlso'), byId('epReplyAlsoPartners')];
  if (!box || !place) return;
  const saved = JSON.parse(box.dataset['also'] || '[]') as string[];
  const typed = draftOf(boxData()['rec'] ?? '');
  const set = new Map([...place.querySelectorAll('input')].map((one) => [one.value, one.checked]));
  const known = _epPartnersNow.flatMap(({ name, email }) => (email ? [{ name, address: email.trim().toLowerCase() }] : []));
  const none = _epPartnersNow.length
    ? 'Add an email to a partner record and it appears here.'
    : 'Link a partner above and it appears here.';
  const boxes = known.map(({ name, address }) =>
    checkbox({
      label: `${name} (${address})`,
      value: address,
      checked: set.get(address) ?? (typed.has(alsoId(address)) ? typed.get(alsoId(address)) === 'yes' : saved.includes(address)),
      change: call('_epAlsoPick', address, checked),
    }),
  );
  place.innerHTML = (boxes.length ? html`${boxes}` : html`<span class="muted">${none}</span>`).text;
  const extra = byId<HTMLInputElement>('epReplyAlsoExtra');
  if (!extra || extra.dataset['trimmed']) return;
  extra.dataset['trimmed'] = '1';
  const own = new Set(known.map(({ address }) => address));
  extra.value = typedAddresses(extra.value)
    .filter((address) => !own.has(address.toLowerCase()))
    .join(', ');
}

/** Who hears back beside the sender, as the card has it now; undefined without that part of the card. */
export function replyAlsoNow(): string[] | undefined {
  if (!byId('epReplyAlso')) return undefined;
  const ticked = [...(byId('epReplyAlsoPartners')?.querySelectorAll<HTMLInputElement>('input:checked') ?? [])].map((one) => one.value);
  const typed = typedAddresses(byId<HTMLInputElement>('epReplyAlsoExtra')?.value ?? '');
  const all = [...ticked, ...typed].map((one) => one.trim().toLowerCase()).filter((one) => mail.test(one));
  return [...new Set(all)].slice(0, 8);
}

export async function _epPartnersLoad(): Promise<void> {
  const { rec = '' } = boxData();
  if (!rec || !byId('epPartnersList')) return;
  const answer = await ask(eventAttendees, { recordId: rec });
  const list = byId('epPartnersList');
  if (!list || boxData()['rec'] !== rec) return;
  // Partners who stand there stay when they can't be read again: the next save would drop those who hear back.
  if (!answer.ok && list.childElementCount) return;
  _epPartnersNow = answer.ok ? (answer.partners ?? []) : [];
  const unnamed = _epPartnersNow.slice(mostPartners).map(({ name }) => name);
  list.innerHTML = _epPartnersNow.length
    ? html`${_epPartnersNow.map(chip)}
        ${unnamed.length > 0 && html`<p class="soon">The event’s page names ${mostPartners} partners, so these are not on it: ${unnamed.join(', ')}.</p>`}`
        .text
    : html`<span class="muted">No partner on this event yet.</span>`.text;
  drawReplyAlso();
  on._epPreviewRefresh();
}

/** Once they changed: here, and on the card of the team. */
async function showPartners(): Promise<void> {
  await Promise.all([_epPartnersLoad(), on._zvCardRefresh(['event_attendees'])]);
}

function showHits(words: Html | ''): void {
  const place = byId('epPartnerRs');
  if (place) place.innerHTML = words && words.text;
}

const search = typedSearch(
  220,
  async (q) => ask(linkableSearch, { q }),
  (answer, q) => {
    if (!answer.ok) return showHits(html`<span class="late">${answer.error}</span>`);
    _epPartnerHits = answer.results.filter(({ kind, id }) => kind === 'partner' && !_epPartnersNow.some((one) => one.id === id));
    if (!_epPartnerHits.length)
      return showHits(
        html`<p>No partner called that. ${button({ label: `Make “${q}” a new partner`, small: true, press: call('_epPartnerNew', element) })}</p>`,
      );
    return showHits(
      html`${_epPartnerHits.map(
        ({ name }, at) =>
          html`<p><b>${name}</b> <span class="muted">Partner</span> ${button({ label: '+ Add', small: true, press: call('_epPartnerAdd', at) })}</p>`,
      )}`,
    );
  },
);

export function _epPartnerSearch(): void {
  const q = byId<HTMLInputElement>('epPartnerQ')?.value.trim() ?? '';
  if (q) return search.search(q);
  search.cancel();
  _epPartnerHits = [];
  return showHits('');
}

export async function _epPartnerAdd(at: number): Promise<void> {
  const [hit, { rec = '' }] = [_epPartnerHits[at], boxData()];
  if (!hit || !rec) return;
  const answer = await ask(linkAttendee, { recordId: rec, id: hit.id, kind: 'partner', name: hit.name });
  if (!answer.ok) return fail(answer.error || 'link failed');
  const box = byId<HTMLInputElement>('epPartnerQ');
  if (box) box.value = '';
  _epPartnerSearch();
  on.showToast({ kind: 'success', title: 'Partner added', msg: `${hit.name} — publish to put them on the page.` });
  await showPartners();
}

export async function _epPartnerNew(pressed?: HTMLButtonElement): Promise<void> {
  const name = byId<HTMLInputElement>('epPartnerQ')?.value.trim() ?? '';
  if (!name) return;
  const rest = atWork(pressed, 'Adding…');
  await makePartner(name);
  rest();
}

async function makePartner(name: string): Promise<void> {
  const answer = await ask(saveRecord, { type: tableName('partner'), record: { name } });
  if (!answer.ok || !('id' in answer) || !answer.id) return fail(('error' in answer && answer.error) || 'could not create the partner');
  _epPartnerHits = [{ kind: 'partner', id: answer.id, name, sub: '', email: '' }];
  await _epPartnerAdd(0);
}

/** The list is read again in any case, and shows how it stands. */
export async function _epPartnerUnlink(id: string): Promise<void> {
  const { rec = '', type = 'event' } = boxData();
  await ask(setTeamRole, { recordId: rec, personId: id, role: '' });
  await ask(linkRecords, { type: tableName(type), action: 'unlink', fromId: rec, toId: id });
  await showPartners();
}

export function partnerFields(recordId: string, type: string, replyAlso: readonly string[], extra: string): Html {
  return html`<div${attributes({ id: 'epPartnersBox', class: 'event-part', 'data-rec': recordId, 'data-type': type })}>
      <div class="event-label">Partners</div><div id="epPartnersList" class="event-partners"></div>
      ${field({ label: 'Find a partner', bare: true, input: call('_epPartnerSearch'), more: { id: 'epPartnerQ', placeholder: 'Find a partner to add…' } })}
      <div id="epPartnerRs" class="event-hits"></div>
    </div>
    <div${attributes({ id: 'epReplyAlso', class: 'event-part', 'data-also': JSON.stringify(replyAlso) })}>
      <div class="event-label">Replies also go to</div><div id="epReplyAlsoPartners" class="event-partners"></div>
      ${field({ label: 'Other addresses', bare: true, value: extra, input: call('_epType', 'epReplyAlsoExtra', value), more: { id: 'epReplyAlsoExtra', placeholder: 'Other addresses, separated by commas' } })}
    </div>`;
}
