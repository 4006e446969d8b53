/** The saved events: the form of one, the list of all, and the choice among several that were found. */
import { ask } from '#core/page/ask.ts';
import { beforeDelete } from '#core/page/before-delete.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, field, iconButton, openDialog, row, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { deleteEvent, type EventCandidate, type KeptEvent, listEvents, parseEvents, saveEvent } from '../../shared/events.ts';
import { closeButton } from '../panel/window.ts';
import { _evtAddToCal, _evtFmt12, _evtFmtWhen } from './event.ts';
import { selected } from './selection.ts';

type Found = Partial<EventCandidate>;

/** The windows of the events are one at a time each. */
function close(id: string): void {
  const open = document.querySelector<HTMLDialogElement>(`#${id}`);
  open?.close();
  open?.removeAttribute('id');
}

/** What the form said once it was drawn; nothing for a new event. */
let drawn: Partial<KeptEvent> = {};

export function _evtSaveOpen(event: Found): void {
  close('zvEvtSavePop');
  const { id = '', name, date, timeStart, timeEnd, description, venue, url, notes, sourceEmailId = '' } = event;
  const hidden = (own: string, value: string): Html => html`<input${attributes({ type: 'hidden', id: own, value })} />`;
  const opened = openDialog({
    id: 'zvEvtSavePop',
    title: id ? 'Edit event' : 'Save event',
    width: 480,
    body: [
      field({ label: 'Name', value: name, more: { id: 'evtFName', autofocus: true } }),
      field({ label: 'Day', type: 'date', value: date, more: { id: 'evtFDate' } }),
      field({ label: 'From', type: 'time', value: timeStart, more: { id: 'evtFT1' } }),
      field({ label: 'Until', type: 'time', value: timeEnd, more: { id: 'evtFT2' } }),
      field({ label: 'Where', value: venue, more: { id: 'evtFVenue' } }),
      field({ label: 'Link', type: 'url', value: url, more: { id: 'evtFUrl' } }),
      textArea({ label: 'About', value: description, more: { id: 'evtFDesc' } }),
      textArea({ label: 'Notes', value: notes, rows: 2, more: { id: 'evtFNotes' } }),
      html`${hidden('evtFId', id)}${hidden('evtFSrc', sourceEmailId)}<p id="evtFStatus" class="says" role="status"></p>`,
    ],
    actions: [
      closeButton('Cancel'),
      button({ label: 'Save', kind: 'primary', press: call('_evtSaveDo', element), more: { type: 'submit' } }),
    ],
  });
  opened.addEventListener('submit', (sent) => sent.preventDefault());
  keepsTyped(opened);
  drawn = id ? formEvent() : {};
}

function formEvent(): Partial<KeptEvent> {
  const [date, from, until] = [typed('evtFDate'), typed('evtFT1').slice(0, 5), typed('evtFT2').slice(0, 5)];
  return {
    id: typed('evtFId'),
    name: typed('evtFName'),
    description: typed('evtFDesc'),
    venue: typed('evtFVenue'),
    url: typed('evtFUrl'),
    notes: typed('evtFNotes'),
    sourceEmailId: typed('evtFSrc'),
    startsAt: date && from ? `${date}T${from}` : date,
    endsAt: date && until && `${date}T${until}`,
  };
}

export async function _evtSaveDo(pressed: HTMLButtonElement): Promise<void> {
  const event = formEvent();
  if (!event.name) return say('evtFStatus', 'Name required', 'late');
  pressed.disabled = true;
  const answer = await ask(saveEvent, { action: 'save', event: { ...changedSince(drawn, event), id: event.id } });
  if (!answer.ok) {
    pressed.disabled = false;
    return say('evtFStatus', answer.error || 'Save failed', 'late');
  }
  close('zvEvtSavePop');
  const { companyName, linked } = answer.meeting ?? {};
  const where = companyName && ` · ${linked ? 'already a meeting on' : 'added to the meetings on'} ${companyName}`;
  on.showToast({ kind: 'success', title: 'Event saved', msg: `${event.name}${where ?? ''}` });
  if (document.getElementById('zvEvtListPop')) await _evtListOpen();
}

let listed: KeptEvent[] = [];

function listRow(event: KeptEvent): Html {
  const { id, name, venue } = event;
  const actions = html`${iconButton({ label: 'Add to your calendar', icon: 'calendarday', small: true, press: call('_evtListCal', id) })}
    ${iconButton({ label: 'Delete', icon: 'trash', small: true, press: call('_evtListDelete', id) })}`;
  const detail = [_evtFmtWhen(event), venue].filter(Boolean).join(' · ');
  return row({ title: name || '(event)', detail, press: call('_evtListEdit', id), actions });
}

/** Opens the list of the saved events, or draws it again. */
export async function _evtListOpen(): Promise<void> {
  const answer = await ask(listEvents, {});
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The events could not be read', msg: answer.error });
  listed = answer.events;
  const rows = listed.length
    ? html`${listed.map(listRow)}`
    : empty({ text: 'No saved events yet. Mark an event’s details in an email and press the right button to save it.' });
  const body = document.querySelector('#zvEvtListPop .dialog-body');
  if (body) body.innerHTML = rows.text;
  else
    openDialog({
      id: 'zvEvtListPop',
      title: 'Events',
      width: 520,
      body: rows,
      actions: [button({ label: 'New event', icon: 'plus', press: call('_evtListNew') }), closeButton('Close')],
    });
}

export async function _evtListToggle(_press?: Event): Promise<void> {
  if (document.getElementById('zvEvtListPop')) close('zvEvtListPop');
  else await _evtListOpen();
}

export const _evtListNew = (): void => _evtSaveOpen({});

export function _evtListEdit(id: string): void {
  const event = listed.find((one) => one.id === id);
  if (!event) return;
  const [date = '', timeStart = ''] = event.startsAt.split('T');
  _evtSaveOpen({ ...event, date, timeStart, timeEnd: event.endsAt.split('T')[1] ?? '' });
}

export async function _evtListCal(id: string): Promise<void> {
  const event = listed.find((one) => one.id === id);
  if (event) await _evtAddToCal(event);
}

export async function _evtListDelete(id: string): Promise<void> {
  const event = listed.find((one) => one.id === id);
  if (!event || !(await on.showConfirm(`Delete “${event.name}”?`, ['This cannot be undone.'], 'Delete'))) return;
  await beforeDelete('marketing_event', [id]);
  const answer = await ask(deleteEvent, { action: 'delete', id });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Could not delete that event', msg: answer.error });
  await _evtListOpen();
}

/** The candidates of the last text that was read. */
let _evtLastCands: Found[] = [];

export function _evtPickOpen(candidates: Found[] = _evtLastCands): void {
  _evtLastCands = candidates;
  close('zvEvtPickPop');
  const [first] = candidates;
  if (!first) return;
  if (candidates.length === 1) return _evtSaveOpen(first);
  const rows = candidates.map(({ name, date, timeStart, venue }, at) => {
    const detail = [date, timeStart && _evtFmt12(timeStart), venue?.slice(0, 40)].filter(Boolean).join(' · ');
    return row({ title: name || '(event)', detail, press: call('_evtPick', at) });
  });
  openDialog({ id: 'zvEvtPickPop', title: `${candidates.length} events detected — pick one to save`, width: 460, body: rows });
}

export function _evtPick(at: number): void {
  const picked = _evtLastCands[at];
  close('zvEvtPickPop');
  if (picked) _evtSaveOpen(picked);
}

const firstLine = (text: string): string => (text.split('\n').find((line) => line.trim()) ?? '').trim().slice(0, 120);

export async function _evtCtxSave(): Promise<void> {
  const { text, sourceEmailId } = selected();
  const answer = await ask(parseEvents, { text, sourceEmailId });
  const read = answer.ok ? (answer.candidates.length ? answer.candidates : [answer.candidate]) : [];
  const found = read.filter(({ name }) => name);
  _evtPickOpen((found.length ? found : [{ ...read[0], name: firstLine(text) }]).map((event) => ({ ...event, sourceEmailId })));
}

export async function _evtCtxParse(): Promise<Found> {
  const { text, sourceEmailId } = selected();
  const answer = await ask(parseEvents, { text, sourceEmailId });
  const found: Found = answer.ok ? answer.candidate : {};
  return { ...found, name: found.name || firstLine(text), sourceEmailId };
}

/** Without a day in the text the form asks for one. */
export async function _evtCtxCal(): Promise<void> {
  const event = await _evtCtxParse();
  if (!event.startsAt) return _evtSaveOpen(event);
  await _evtAddToCal({ ...event, name: event.name ?? '', startsAt: event.startsAt });
}
