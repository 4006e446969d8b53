import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import type { IconKey } from '#core/page/icons/icon.ts';
import { panelOf } from '#core/page/panels.ts';
import { avatar } from '#core/page/kit/portrait.ts';
import { showToast } from '#core/page/toast.ts';
import { lookedFor, smallInPlace } from '#core/shared/searched.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { numberIn } from '#book/records/shared/phone-number.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { searchAll, type SearchHit } from '#book/search/shared/search-all.ts';
import { _zvUiMode } from '../mode.ts';
import { makeRow, marked, recordRow, type Row } from './row.ts';

const most = 6;
/** Kinds whose titles say little of whose they are. */
const showsAccount = new Set(['note', 'activity', 'document', 'meeting']);
const hitIcons: Record<string, IconKey> = { email: 'mail', email_send: 'mail', note: 'note', activity: 'task', meeting: 'calendar' };

/** What kind of thing was found, in the user's words. */
const kindOf = ({ type, unsent }: SearchHit): string =>
  type === 'email_send' ? (unsent ? 'unsent email' : 'sent email') : type.replaceAll('_', ' ');

/** People, partners' included. */
async function contactRows(term: string): Promise<Row[]> {
  const answer = await ask(contactSearch, { page: 1, includePartner: 1, q: term, state: '', sort: 'name', mode: _zvUiMode() });
  if (!('contacts' in answer)) return [];
  return answer.contacts.slice(0, most).map((contact) => {
    const { id, email, company } = contact;
    const name = displayName('contact', contact) || 'Contact';
    return recordRow('contact', id || email || '', avatar({ name, size: 20 }), marked(name, term), company || email || 'Contact');
  });
}

/** Others whose phone number was typed. */
async function callerRows(term: string): Promise<Row[]> {
  const answer = numberIn(term) && (await ask(recordSearch, { q: term, mode: _zvUiMode() }));
  const callers = answer && answer.ok ? answer.results.filter(({ entityType, otherSide }) => entityType !== 'contact' && !otherSide) : [];
  return callers.map(({ id, entityType, entityLabel, name }) => ({
    ...recordRow(entityType, id, 'phone', html`${name}`, entityLabel),
    isMeant: true,
  }));
}

/** An excerpt, from shortly before what was typed where that would not fit into `room` letters. */
function fromMatch(excerpt: string, typed: string, room: number): string {
  const [word = ''] = lookedFor(typed).term.split(/\s/);
  const at = smallInPlace(excerpt).indexOf(smallInPlace(word));
  return at < 12 || at + word.length <= room ? excerpt : `…${excerpt.slice(excerpt.lastIndexOf(' ', at - 12) + 1)}`;
}

async function contentRows(term: string): Promise<Row[]> {
  const answer = await ask(searchAll, { q: term, mode: _zvUiMode() });
  if (!('results' in answer)) return [];
  return answer.results.slice(0, most).map((hit) => {
    // Most notes have no title, many activities no more than that, and one contract lies at many customers: the account and
    // the day tell them apart.
    const isUntitled = hit.type === 'note' && hit.title === 'Note' && hit.snippet !== '';
    const [title, more] = isUntitled ? [fromMatch(hit.snippet, term, 44), ''] : [hit.title, fromMatch(hit.snippet, term, 20)];
    const account = showsAccount.has(hit.type) ? hit.entityName : '';
    const note = [kindOf(hit), account, more || nearDay(hit.date)].filter(Boolean).join(' · ').slice(0, 150);
    return makeRow('content', `${hit.type}:${hit.id}`, hitIcons[hit.type] ?? 'text', marked(title || '(untitled)', term), note, () =>
      _cmdkOpenContentHit(hit),
    );
  });
}

/** What only the server knows; nothing when the user typed on meanwhile. */
export async function _cmdkRemoteHits(term: string, seq: number): Promise<Row[] | undefined> {
  const rows = await Promise.all([callerRows(term), contactRows(term), contentRows(term)]);
  return seq === on._cmdkSeq ? rows.flat() : undefined;
}

/** What holds documents and has no page of its own. */
const pageless = ['', 'org_resource', 'folder', 'shared_room'];

/** A document or a note is read on the page of its account. */
async function openOnItsPage({ type, id, title, entityType, entityId }: SearchHit): Promise<void> {
  await on._openEntityPage(entityType, entityId);
  if (on._entityDetailState?.id !== entityId) return;
  if (type === 'document') on._zvTlDocOpen(id, title, '');
  if (type === 'note') on._zvNoteJumpTo(id);
}

/** A busy month shows few of a day's meetings, so its window opens. */
async function openOnCalendar({ date }: SearchHit): Promise<void> {
  await on._briefOpenCal(date);
  on._actDayClick(localDay(new Date(date)));
}

export function _cmdkOpenContentHit(hit: SearchHit): void {
  if (hit.type === 'meeting') return void openOnCalendar(hit);
  const isLooseMail = hit.type === 'email_send' && !hit.entityId;
  if ((hit.type === 'email' || isLooseMail) && panelOf('inbox')) return void on._inboxShowMessage(hit.id);
  if (hit.type === 'document' && pageless.includes(hit.entityType)) return on._zvTlDocOpen(hit.id, hit.title, '');
  if (hit.entityType && hit.entityId) return void openOnItsPage(hit);
  if (hit.type === 'activity' && panelOf('activities')) return void on.goPanel('activities');
  // A note that the phone could not file waits there.
  if (hit.type === 'note' && panelOf('company-hub')) return void on.goPanel('company-hub');
  showToast({ kind: 'error', title: 'No destination', msg: `This ${kindOf(hit)} is not linked to a record.` });
}
