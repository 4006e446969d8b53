// The ways to find more people for an event: by name, around a place, from a list or from a spreadsheet.
import { ask, askWith } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { rowsLeftOut } from '#core/shared/table-file.ts';
import { allLists } from '#book/lists/shared/list-routes.ts';
import { readTable } from '#book/imports/shared/upload.ts';
import { type Linkable, linkableSearch } from '#book/search/shared/linkable-search.ts';
import { prospectRows } from '../../shared/prospect-rows.ts';
import { importProspects, type NearProspect, prospectsNearby } from '../../shared/prospects.ts';
import { _epProsRerender, tried } from './change.ts';
import { openEvent, prospects } from './state.ts';

const box = (id: string): HTMLInputElement | null => document.querySelector<HTMLInputElement>(`#${id}`);

/** A sentence, an error or rows in a place below a control; an empty text closes it. */
export function show(id: string, content: Html | string, failed = false): void {
  const place = document.getElementById(id);
  if (!place) return;
  const said =
    typeof content === 'string'
      ? html`${content && html`<p class="${failed ? 'hint late' : 'hint'}" role="status">${content}</p>`}`
      : content;
  place.innerHTML = said.text;
  place.hidden = !place.innerHTML;
  if (id.endsWith('Results')) return;
  if (place.hidden) prospects.pickers.delete(id);
  else prospects.pickers.set(id, said.text);
}

/** The card is drawn anew with every mail that goes out, also while somebody chooses a list or a report. */
export function restorePickers(): void {
  for (const [id, content] of prospects.pickers) {
    const place = document.getElementById(id);
    if (place) Object.assign(place, { innerHTML: content, hidden: false });
  }
}

/** What was searched for on another event goes as soon as something is found on this one. */
function panelsOf(recId: string): void {
  if (prospects._epProsPanelRec !== recId) Object.assign(prospects, { _epProsRs: null, _epProsLastQ: '', _epNearRs: null });
  prospects._epProsPanelRec = recId;
}

export async function _epProspectSearch(): Promise<void> {
  const q = box('epProsQ')?.value.trim() ?? '';
  if (!q) {
    Object.assign(prospects, { _epProsRs: null, _epProsLastQ: '' });
    return show('epProsResults', '');
  }
  const recId = openEvent();
  show('epProsResults', 'Searching…');
  const answer = await ask(linkableSearch, { q });
  // Meanwhile something else was typed, or another event opened.
  if (openEvent() !== recId || (box('epProsQ')?.value.trim() ?? q) !== q) return;
  if (!answer.ok) return show('epProsResults', answer.error, true);
  const found = answer.results.filter(({ kind }) => kind === 'contact');
  panelsOf(recId);
  Object.assign(prospects, { _epProsRs: found, _epProsLastQ: q });
  _epProsRenderResults();
}

function foundRow({ id, name, sub }: Linkable): Html {
  const add = button({ label: '+ Add', small: true, press: call('_epProspectAdd', id, element) });
  return row({ title: name, detail: sub, actions: prospects._epProsAdded.has(id) ? html`<span class="ok">✓ Added</span>` : add });
}

export function _epProsRenderResults(): void {
  const found = prospects._epProsRs;
  show('epProsResults', !found ? '' : found.length ? html`${found.map(foundRow)}` : 'No matching contacts.');
}

export async function _epProspectNearby(): Promise<void> {
  const [q, recId] = [box('epNearQ')?.value.trim() ?? '', openEvent()];
  show('epNearResults', 'Searching…');
  const answer = await ask(prospectsNearby, { recordId: recId, ...(q && { q }) });
  if (openEvent() !== recId) return;
  if (!answer.ok) return show('epNearResults', answer.error || 'search failed', true);
  const where = [answer.city, answer.state].filter(Boolean).join(', ');
  if (answer.noGeo || !answer.contacts.length) {
    prospects._epNearRs = null;
    const none = `No un-listed contacts around ${where} — prospects, invitees, and registrants are excluded here.`;
    return show('epNearResults', answer.noGeo ? 'No location to search — type a city/state above, or give the event an address.' : none);
  }
  panelsOf(recId);
  Object.assign(prospects, { _epNearRs: answer.contacts, _epNearWhere: where, _epNearLastQ: q });
  _epNearRenderResults();
}

function nearRow({ id, name, company, city, state }: NearProspect): Html {
  const about = [company, [city, state].filter(Boolean).join(', ')].filter(Boolean).join(' · ');
  return html`<div class="li">${checkbox({ label: name, more: { class: 'chk ep-near-cb', 'data-id': id } })}<span class="muted cut grow">${about}</span></div>`;
}

export function _epNearRenderResults(): void {
  if (!prospects._epNearRs) return show('epNearResults', '');
  const near = prospects._epNearRs.filter(({ id }) => !prospects._epProsAdded.has(id));
  const add = button({ label: 'Add the ticked', small: true, press: call('_epProspectAddNear', element) });
  const head = html`<div class="event-found-head"><span class="muted">${near.length} around ${prospects._epNearWhere}</span>${near.length > 0 && add}</div>`;
  show('epNearResults', html`${head}${near.map(nearRow)}`);
}

/** Shows what was searched for again once the card was drawn anew, on the event that it was searched for. */
export function _epProsRestorePanels(tries = 5): void {
  const { _epProsPanelRec, _epProsRs, _epProsLastQ, _epNearRs, _epNearLastQ } = prospects;
  if (_epProsPanelRec !== openEvent() || !((_epProsRs && _epProsLastQ) || _epNearRs)) return;
  if (!document.getElementById('epProsResults') && !document.getElementById('epNearResults')) {
    if (tries > 0) setTimeout(() => _epProsRestorePanels(tries - 1), 250);
    return;
  }
  const [words, place] = [box('epProsQ'), box('epNearQ')];
  if (_epProsRs && _epProsLastQ) {
    if (words) words.value ||= _epProsLastQ;
    _epProsRenderResults();
  }
  if (_epNearRs) {
    if (place && _epNearLastQ) place.value ||= _epNearLastQ;
    _epNearRenderResults();
  }
}

/** Opens the lists to choose from, or closes them. */
export async function _epListPick(_pressed: HTMLButtonElement): Promise<void> {
  const place = document.getElementById('epListPickBox');
  if (!place || place.innerHTML) return show('epListPickBox', '');
  show('epListPickBox', 'Loading lists…');
  const answer = await ask(allLists, {});
  if (!answer.ok) return show('epListPickBox', answer.error, true);
  const one = ({ id, name, type }: (typeof answer.lists)[number]): Html =>
    row({
      title: name,
      detail: html`<span class="event-kind">${type.replaceAll('_', ' ')}</span>`,
      actions: button({ label: '🔗 Link', small: true, press: call('_epListLink', id, element) }),
    });
  const none = 'No list records yet — create one (any type named “list”) and build it with its Members card.';
  show('epListPickBox', answer.lists.length ? html`${answer.lists.map(one)}` : none);
}

/** Makes prospects of the people in a spreadsheet. */
export async function _epProspectFile(input: HTMLInputElement): Promise<void> {
  const [file] = input.files ?? [];
  if (!file) return;
  input.disabled = true;
  const table = await askWith(readTable, { name: file.name }, file);
  const rows = 'headers' in table ? prospectRows(table) : [];
  const failed = 'headers' in table ? (rows.length ? '' : 'No column of this file holds email addresses.') : table.error;
  if (failed) showToast({ kind: 'error', title: 'Import failed', msg: failed });
  const answer = failed ? null : await tried(null, 'Import failed', importProspects, { recordId: openEvent(), rows });
  Object.assign(input, { disabled: false, value: '' });
  if (!answer) return;
  const { added, newContacts, newCompanies, skipped } = answer;
  const unread = 'headers' in table ? rowsLeftOut(table) : 0;
  const parts = [
    newContacts && counted(newContacts, 'new contact'),
    newCompanies && counted(newCompanies, 'new company', 'new companies'),
    skipped && `${counted(skipped, 'row')} without an address skipped`,
    unread && `${counted(unread, 'further row')} not read: one file brings 5,000`,
  ].filter(Boolean);
  showToast({
    kind: unread ? 'warning' : 'success',
    title: `Added ${added} to prospects`,
    msg: parts.join(' · ') || 'All were contacts already.',
  });
  await _epProsRerender();
}
