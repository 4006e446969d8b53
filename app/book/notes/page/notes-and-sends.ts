/** A company's or a contact's notes with what was sent to them, and the notes of all of a company's people. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, chip, empty, iconButton, textArea } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import { showConfirm } from '#core/page/questions.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { showToast } from '#core/page/toast.ts';
import { unread } from '#core/page/unread-card.ts';
import { capital } from '#core/shared/capital.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { dayOrMoment } from '#book/records/shared/near-day.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { sendsForCompany, sendsForContact } from '#mail/message-files/shared/routes.ts';
import { recordNotes } from '../shared/contact-data.ts';
import { deleteNote } from '../shared/note-routes.ts';
import { noteWhen } from '../shared/note-when.ts';
import { textOf } from '../shared/note.ts';
import { _emailSendsToNotes, type Entry, isSend, shownUnder, type TimelineFilter, timelineFilters } from '../shared/notes-and-sends.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when the notes could not be read. */
    timeline?: readonly Entry[];
    /** The notes of a company's people. */
    rollup?: readonly Entry[];
  }
}

const section = 'notes_timeline';
/** The lists of notes: where each stands, what the ids of its filters begin with, and what its buttons call. */
const lists = {
  contact: { id: 'contactNotesLog', filterId: 'notesFilter', filter: 'setNotesFilter', remove: 'deleteContactNote' },
  company: { id: 'companyNotesLog', filterId: 'coNotesFilter', filter: 'setCoNotesFilter', remove: 'deleteCompanyNote' },
  rollup: { id: 'companyNotesRollupList', filterId: 'companyNotesFilter', filter: 'setCompanyNotesFilter', remove: undefined },
} as const;
type List = keyof typeof lists;
const filters: { [Key in List]: TimelineFilter } = { contact: 'all', company: 'all', rollup: 'all' };
/** What each list drew last, so that a filter or a fold needs no request. */
const drawn: { [Key in List]: readonly Entry[] } = { contact: [], company: [], rollup: [] };
const _expandedNotes = new Set<string>();
const moment = localFormat(undefined, { month: 'short', day: 'numeric', year: 'numeric', hour: '2-digit', minute: '2-digit' });

export async function _fetchEmailNotesForContact(contactId: string, email = ''): Promise<Entry[]> {
  const answer = contactId || email ? await ask(sendsForContact, contactId ? { contactId } : { email }) : undefined;
  return answer?.ok ? _emailSendsToNotes(answer.sends, answer.sequenceNames) : [];
}

export async function _fetchEmailNotesForCompany(companyId: string): Promise<Entry[]> {
  const answer = companyId ? await ask(sendsForCompany, { companyId }) : undefined;
  return answer?.ok ? _emailSendsToNotes(answer.sends, answer.sequenceNames) : [];
}

function more(entry: Entry): Html {
  const { id, emailMeta: sent } = entry;
  const path = sent?.emlPath || entry.emlPath;
  const step = sent?.stepNum && `Step ${sent.stepNum}${sent.totalSteps ? `/${sent.totalSteps}` : ''}`;
  const views = path && [
    button({ label: 'Preview', small: true, press: call('viewEmlPreview', path) }),
    button({ label: 'Source', small: true, press: call('viewEmlSource', path) }),
    button({ label: 'Open in mail program', small: true, press: call('openEmlInMail', path) }),
  ];
  if (!isSend(entry)) return html`<div class="entry-more"><p>${textOf(entry)}</p>${on._noteMentionChips(entry)}${views}</div>`;
  const about = [sent?.recipient && `To ${sent.recipient}`, sent?.sequenceName, step].filter(Boolean).join(' · ');
  return html`<div class="entry-more" data-send="${id}"><p class="muted">${about}</p>${views || html`<p class="muted">No message file stored for this send.</p>`}</div>`;
}

interface Row {
  entry: Entry;
  isOpen: boolean;
  list: List;
  /** Its place among the notes that show; a send has none. */
  position: number | undefined;
}

function entryRow({ entry, isOpen, list, position }: Row): Html {
  const { id, system, contactId = '', contactName = '' } = entry;
  const fold = { type: 'button', class: 'two', 'aria-expanded': String(isOpen), 'data-entry': id, onclick: call('toggleNoteExpanded', id) };
  const { remove } = lists[list];
  const tool = remove
    ? position !== undefined && iconButton({ label: 'Delete this note', icon: 'trash', small: true, press: call(remove, position) })
    : iconButton({ label: `Open ${contactName}`, icon: 'contact', small: true, press: call('_entityOpenContact', contactId) });
  return html`<div class="li can-press"><button${attributes(fold)}>
      <span><span class="${system ? 'cut muted' : 'cut'}">${system && !isSend(entry) && '⚡ '}${textOf(entry)}</span></span>
      <span><span class="cut">${(list !== 'contact' && contactName) || entry.createdBy}</span><span class="num">${dayOrMoment(noteWhen(entry), moment) || '—'}</span></span>
    </button><span class="tools">${tool}</span></div>${isOpen && more(entry)}`;
}

function listHtml(list: List): Html {
  const filter = filters[list];
  const { filterId, filter: setFilter } = lists[list];
  const keys = list === 'rollup' ? (['all', 'user', 'system'] as const) : (Object.keys(timelineFilters) as TimelineFilter[]);
  const chips = keys.map((key) =>
    chip({ label: timelineFilters[key][0], on: key === filter, press: call(setFilter, key), more: { id: filterId + capital(key) } }),
  );
  let notes = 0;
  const rows = shownUnder(filter, drawn[list]).map((entry): Row => ({
    entry,
    isOpen: _expandedNotes.has(entry.id),
    list,
    position: isSend(entry) ? undefined : notes++,
  }));
  const none =
    { all: 'No notes or events yet', user: 'No notes yet', system: 'No events yet' }[filter as string] ?? 'Nothing of this kind.';
  return html`<div class="note-chips timeline-filters">${chips}</div>${rows.length ? lateRows(rows, entryRow, Math.max(12, rows.findLastIndex(({ isOpen }) => isOpen) + 12)) : empty({ text: none })}`;
}

function redraw(list: List, focused: string): void {
  const place = document.getElementById(lists[list].id);
  const hadFocus = place?.contains(document.activeElement);
  if (place) place.innerHTML = listHtml(list).text;
  if (hadFocus) place?.querySelector<HTMLElement>(focused)?.focus();
}

function listOf(list: List, entries: readonly Entry[]): Html {
  drawn[list] = entries;
  return html`<div id="${lists[list].id}" class="notes-and-sends">${listHtml(list)}</div>`;
}

export const renderContactNotesLog = (notes: readonly Entry[]): Html => listOf('contact', notes);
export const renderCompanyNotesLog = (notes: readonly Entry[]): Html => listOf('company', notes);
export const renderCompanyNotesRollup = (notes: readonly Entry[]): Html => listOf('rollup', notes);

function setFilter(list: List, key: TimelineFilter): void {
  filters[list] = key;
  redraw(list, `#${lists[list].filterId}${capital(key)}`);
}

export const setNotesFilter = (key: TimelineFilter): void => setFilter('contact', key);
export const setCoNotesFilter = (key: TimelineFilter): void => setFilter('company', key);
export const setCompanyNotesFilter = (key: TimelineFilter): void => setFilter('rollup', key);

export function toggleNoteExpanded(key: string): void {
  if (!_expandedNotes.delete(key)) _expandedNotes.add(key);
  for (const list of Object.keys(lists) as List[]) redraw(list, `[data-entry="${CSS.escape(key)}"]`);
}

export async function refreshContactNotes(): Promise<void> {
  await on._zvCardRefresh([section, 'notes']);
}

/** Reads the notes on the people of the open company again. */
export async function loadCompanyNotesRollup(): Promise<void> {
  await on._zvCardRefresh(['notes_rollup']);
}

/** Deletes the note at this place of a list, as it stands on screen: by its id, so no other is lost to another window. */
async function deleteNoteAt(list: List, position: number): Promise<void> {
  const note = shownUnder(filters[list], drawn[list]).filter((entry) => !isSend(entry))[position];
  if (!note || !(await showConfirm('Delete this note?', [], 'Delete'))) return;
  const answer = await ask(deleteNote, { noteId: note.id });
  if (answer.ok) await refreshContactNotes();
  else showToast({ kind: 'error', title: 'Could not delete the note', msg: answer.error });
}

export const deleteContactNote = (position: number): Promise<void> => deleteNoteAt('contact', position);
export const deleteCompanyNote = (position: number): Promise<void> => deleteNoteAt('company', position);

const boxId = (type: string): string => `${type}NoteInput`;
/** What stands in the note boxes and is not saved yet, by record: whoever leaves the record finds it when they come back. */
const unsaved = new Map<string, string>();
asksBeforeLeaving(() => [...unsaved.values()].some((text) => text.trim()));
/** The names of the records tagged in a box belong to its record, too. */
const taggedIn = (type: string, id: string): string => `${boxId(type)}/${id}`;

/** The open company or contact as notes and the people scan know it. */
function openRecord(): { type: string; id: string; accountId: string; domain: string; about: object } | undefined {
  const { type, id = '', record = { id } } = on._entityDetailState ?? {};
  if (type !== 'company' && type !== 'contact') return undefined;
  const companyId = type === 'company' ? id : firstText(record, 'companyId');
  const person = type === 'contact' && { contactId: id, contactEmail: firstText(record, 'email'), contactName: personName(record) };
  return {
    type,
    id,
    accountId: companyId || firstText(record, 'partnerId') || id,
    domain: ownDomain(firstText(record, 'companyDomain', 'domain', 'companyUrl', 'url')),
    about: { entityType: type, entityId: id, companyId, ...person },
  };
}

/** Gives the sentence that says why the note was not written. */
async function writeNote(about: object, note: Partial<Entry>): Promise<string | undefined> {
  const answer = await ask(saveRecord, { type: tableName('note'), record: { ...about, ...note, date: new Date().toISOString() } });
  return answer.ok ? undefined : answer.error;
}

/** Adds what stands in the note box to the open contact or company. */
export async function addContactNote(control: HTMLButtonElement): Promise<void> {
  const open = openRecord();
  const box = open && document.querySelector<HTMLTextAreaElement>(`#${boxId(open.type)}`);
  const text = box?.value.trim();
  if (!open || !box || !text) return box?.focus();
  control.disabled = true;
  const tagged = taggedIn(open.type, open.id);
  const mentions = on._mentionGet(tagged);
  const failed = await writeNote(open.about, { text, ...(mentions.length > 0 && { mentions }) });
  control.disabled = false;
  if (failed) return void showToast({ kind: 'error', title: 'Could not save note', msg: failed });
  on._mentionClear(tagged);
  if (unsaved.get(open.id)?.trim() === text) unsaved.delete(open.id);
  // The card may have been drawn anew meanwhile, with the text carried over.
  for (const shown of document.querySelectorAll<HTMLTextAreaElement>(`#${box.id}`)) if (shown.value.trim() === text) shown.value = '';
  void on._autoExtractContactsFromNote(text, open.accountId, open.domain, { entityType: open.type });
  await refreshContactNotes();
}

/** Notes on the open contact what was done to them. It never fails its caller. */
export async function _logStatusEvent(message: string): Promise<void> {
  const open = openRecord();
  const failed = open?.type === 'contact' && message && (await writeNote(open.about, { text: message, kind: 'status' }));
  if (failed) console.warn('[_logStatusEvent]', failed);
}

const scanLabel = 'Add New Contacts From Note';

export async function _pullNoteContacts(control: HTMLButtonElement): Promise<void> {
  const open = openRecord();
  const text = document.querySelector<HTMLTextAreaElement>('#companyNoteInput')?.value.trim();
  if (!open || !text) return void showToast({ kind: 'warning', title: 'Type a note first' });
  Object.assign(control, { disabled: true, textContent: 'Scanning...' });
  try {
    await on._autoExtractContactsFromNote(text, open.accountId, open.domain, { notify: true });
  } finally {
    Object.assign(control, { disabled: false, textContent: scanLabel });
  }
}

function noteBox({ type, id }: CardContext): Html {
  const scan =
    type === 'company' &&
    button({ label: scanLabel, small: true, press: call('_pullNoteContacts', element), more: { id: 'pullContactsBtn' } });
  return html`<div class="timeline-box">${textArea({ label: 'A new note', bare: true, rows: 2, value: unsaved.get(id), more: { id: boxId(type), placeholder: 'Add a note…' } })}
    <p class="note-ways">${scan}${button({ label: 'Add note', small: true, kind: 'line', press: call('addContactNote', element) })}</p></div>`;
}

registerSection({
  type: section,
  label: 'Notes and sends',
  desc: 'The notes and events of the record with every email that went out, and the message files',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 7, h: 7 },
  fits: ['company', 'contact'],
  tables: ['note', 'email_send'],
  async loadEntity({ type, id }) {
    const [written, sent] = await Promise.all([
      ask(recordNotes, { id }),
      type === 'company' ? ask(sendsForCompany, { companyId: id }) : ask(sendsForContact, { contactId: id }),
    ]);
    if (!written.ok || !sent.ok) return {};
    return { timeline: [...written.notes, ..._emailSendsToNotes(sent.sends, sent.sequenceNames)] };
  },
  renderEntity(context) {
    if (!context.timeline) return unread('The notes and sends', section);
    return html`${!on._isMirror(context) && noteBox(context)}${context.type === 'company' ? renderCompanyNotesLog(context.timeline) : renderContactNotesLog(context.timeline)}`;
  },
  afterRender({ type, id }) {
    const box = document.querySelector<HTMLTextAreaElement>(`#${boxId(type)}`);
    box?.addEventListener('input', () => unsaved.set(id, box.value));
    if (box) on._mentionAttach(box.id, taggedIn(type, id));
  },
});

registerSection({
  type: 'notes_rollup',
  label: 'Notes on its people',
  desc: 'What was noted on each contact of the company',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 5, h: 4 },
  fits: ['company'],
  tables: ['note'],
  async loadEntity({ id }) {
    const answer = await ask(recordNotes, { id, people: 1 });
    return answer.ok ? { rollup: answer.notes } : {};
  },
  renderEntity({ rollup }) {
    if (!rollup) return unread('The notes', 'notes_rollup');
    return rollup.length ? html`<div id="companyNotesRollup">${renderCompanyNotesRollup(rollup)}</div>` : '';
  },
});
