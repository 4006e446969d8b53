/** The insert menu: values of the recipient, the user's signature and logo, and blocks from the book. */
import { ask } from '#core/page/ask.ts';
import { cleanHtml } from '#core/page/clean-html.ts';
import { typed } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { icon, isIcon, type MenuEntry } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { recordList } from '#book/records/shared/record-routes.ts';
import { clockText } from '#book/records/shared/time-of-day.ts';
import { mailLogoOf } from '#mail/mailbox/shared/signature.ts';
import { listEvents } from '#day/calendar/shared/events.ts';
import { areaOverview } from '../../shared/inserts.ts';
import { recipientValues } from '../../shared/routes.ts';
import { _mailInsertSignature, readSigning } from '../compose/signature.ts';
import { run } from '../editor/commands.ts';
import { byId, closePopover, composerBody, currentRange, openOneMenu, select } from '../editor/dom.ts';
import { _imgInsPick } from '../editor/pictures.ts';
import { _listInsert, _listManagerOpen, _listsFetch } from '../lists/saved-lists.ts';
import { _evtRestoreCaret, aimAt, insertAtCaret, insertMenu } from './caret.ts';
import { dealEntries } from './deals.ts';

const fields = { first: 'firstName', last: 'lastName', company: 'company', companyUrl: 'companyUrl' } as const;
type ValueKind = keyof typeof fields | 'logo' | 'signature';

const nothingToInsert = (msg: string): void => void showToast({ kind: 'warning', title: 'Nothing to insert', msg });

/** Whom the target editor writes to. */
function recipientsOfTarget(): string {
  const hash = /^msgv_(.+)/.exec(on._evtTargetRte)?.[1];
  const people = hash ? on._msgvToList(hash) : [];
  return people.map(({ email }) => email).join(', ') || typed('inbCmpTo2');
}

export async function _evtInsertVar(kind: ValueKind): Promise<void> {
  closePopover(insertMenu);
  _evtRestoreCaret();
  if (kind === 'signature') return _mailInsertSignature(on._evtTargetRte);
  if (kind === 'logo') {
    const logo = mailLogoOf(await readSigning());
    if (!logo) return void showToast({ kind: 'warning', title: 'No org logo uploaded', msg: 'Add one in Settings → My Info.' });
    return insertAtCaret('insertHTML', html`<img src="${logo}" alt="Logo" style="max-height:60px;border:0;display:block">`.text);
  }
  const known = await ask(recipientValues, { to: recipientsOfTarget() });
  const value = 'error' in known ? '' : known[fields[kind]];
  if (value) insertAtCaret('insertText', value);
  else nothingToInsert('No matching contact found for the To address.');
}

export async function _areaInsert(id: string): Promise<void> {
  closePopover(insertMenu);
  const area = await ask(areaOverview, { id });
  if (area.ok && area.html) insertAtCaret('insertHTML', html`<div data-zv-area="${id}">${cleanHtml(area.html)}</div><br>`.text);
  else nothingToInsert('That area has no overview yet.');
}

const under = (heading: string, entries: MenuEntry[]): MenuEntry[] => (entries.length ? [{ heading }, ...entries] : []);

function valueEntries(): MenuEntry[] {
  const inserts = (kind: ValueKind) => () => _evtInsertVar(kind);
  return [
    { heading: 'Recipient' },
    { label: 'First name', icon: 'user', run: inserts('first') },
    { label: 'Last name', icon: 'user', run: inserts('last') },
    { label: 'Company', icon: 'building', run: inserts('company') },
    { label: 'Company address', icon: 'globe', run: inserts('companyUrl') },
    { heading: 'Yours' },
    { label: 'Signature', icon: 'signature', run: inserts('signature') },
    { label: 'Logo', icon: 'stamp', run: inserts('logo') },
    { label: 'Image…', icon: 'image', run: () => _imgInsPick() },
  ];
}

async function listEntries(): Promise<MenuEntry[]> {
  const lists = (await _listsFetch(true)).map(({ id, name, items }): MenuEntry => ({
    label: name,
    detail: counted(items.length, 'site'),
    icon: 'list',
    run: () => _listInsert(id),
  }));
  return under('Lists', [...lists, { label: 'Manage lists…', icon: 'sliders', run: _listManagerOpen }]);
}

async function areaEntries(): Promise<MenuEntry[]> {
  const answer = on._edtDef('area') && (await ask(recordList, { type: tableName('area') }));
  const areas = answer && 'records' in answer ? answer.records : [];
  return under(
    'Areas',
    areas.map((area) => ({ label: displayName('area', area), icon: 'map', run: () => _areaInsert(area.id) })),
  );
}

async function eventEntries(): Promise<MenuEntry[]> {
  const answer = await ask(listEvents, {});
  const events = answer && 'events' in answer ? answer.events : [];
  on._evtCache = Object.fromEntries(events.map((event) => [event.id, event]));
  const when = ([day, time = '']: string[]): string => [nearDay(day), clockText(time)].filter(Boolean).join(', ');
  const entries = events.map(({ id, name, startsAt = '' }): MenuEntry => ({
    label: name || 'Event',
    detail: when(startsAt.split('T')),
    icon: 'calendar',
    run: () => on._evtInsertEvent(id),
  }));
  return under('Events', entries.length || !on._evtEventsOnly ? entries : [{ label: 'No saved events yet', disabled: true }]);
}

const headingHtml = (title: string): Html => html`<h3>${title}</h3>`;
const itemHtml = (label: string, action: Call, detail: string, mark: string): Html =>
  html`<button type="button" role="menuitem" onclick="${action}">${isIcon(mark) && icon(mark)}<span class="two-lines">${label}<small>${detail}</small></span></button>`;

let latest = 0;

/** Opens the menu at a point, for the editor and the caret that were saved. */
export async function _evtInsertPopShow(x: number, y: number): Promise<void> {
  const turn = ++latest;
  const isWhole = !on._evtEventsOnly;
  const [sections, answers] = await Promise.all([
    Promise.all(isWhole ? [valueEntries(), listEntries(), dealEntries(), areaEntries(), eventEntries()] : [eventEntries()]),
    isWhole && on._zvQaInsertMenu(headingHtml, itemHtml),
  ]);
  if (turn !== latest) return;
  const menu = openOneMenu(insertMenu, { clientX: x, clientY: y - 4 }, 'Insert', sections.flat());
  if (!answers) return;
  menu.insertAdjacentHTML('beforeend', String(answers));
  // These entries don't know which menu they stand in.
  const close = ({ target }: Event): void => void ((target as Element).closest('[onclick]') && closePopover(insertMenu));
  menu.addEventListener('click', close, { capture: true });
}

/** Opens the menu under the control that was pressed. */
export async function _evtInsertMenuOpen(press: Event | null, editorId: string = composerBody, eventsOnly = false): Promise<void> {
  press?.preventDefault();
  const editor = byId(editorId || composerBody);
  if (!editor) return;
  aimAt(editor, eventsOnly);
  const control = press?.currentTarget instanceof Element ? press.currentTarget.getBoundingClientRect() : undefined;
  const pointer = press instanceof MouseEvent ? press : { clientX: 300, clientY: 300 };
  await (control ? _evtInsertPopShow(control.left, control.bottom + 5) : _evtInsertPopShow(pointer.clientX, pointer.clientY));
}

/** The right-click of an editor that writes to known people. */
export async function _evtInsertMenuAt(press: MouseEvent, editorId: string): Promise<void> {
  press.preventDefault();
  const editor = byId(editorId);
  if (!editor) return;
  aimAt(editor);
  await _evtInsertPopShow(press.clientX, press.clientY);
}

/** Who types on while the entries are read means the menu, which goes to the one that the letters begin. */
async function openForTyping(editor: HTMLElement, x: number, y: number): Promise<void> {
  let letters = '';
  const take = (typing: InputEvent): void => {
    if (typing.inputType !== 'insertText' || !typing.data) return;
    typing.preventDefault();
    letters += typing.data;
  };
  editor.addEventListener('beforeinput', take);
  await _evtInsertPopShow(x, y).finally(() => editor.removeEventListener('beforeinput', take));
  if (!byId(insertMenu)) return run('insertText', letters);
  for (const key of letters) document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
}

/** Two opening braces before the caret go, and the menu opens in their place. */
export function openOnBraces(editor: HTMLElement): void {
  const caret = currentRange();
  const text = caret?.collapsed && caret.startContainer;
  if (!caret || !(text instanceof Text) || !text.data.slice(0, caret.startOffset).endsWith('{{')) return;
  caret.setStart(text, caret.startOffset - 2);
  const { left, bottom } = caret.getBoundingClientRect();
  // By the editing command, which keeps a space before them from collapsing.
  select(caret);
  run('delete');
  aimAt(editor);
  void (bottom ? openForTyping(editor, left, bottom + 4) : openForTyping(editor, 320, 320));
}
