import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, checkbox, empty, openDialog, select } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { recordSearch, type RecordHit } from '#book/search/shared/record-search.ts';
import { mentionsOf, taggedPeople, type Mention } from '../../shared/note.ts';
import { relateNote, type Related } from '../../shared/note-routes.ts';
import { _ceNotesCache, updateCached } from '../card/cache.ts';
import { peopleAround } from './people.ts';

interface Relating {
  noteId: string;
  names: { [contactId: string]: string };
  opportunityId: string;
}
export let _noteRelState: Relating | null = null;

async function dealsNear(scope: string): Promise<RecordHit[]> {
  const answer = await ask(recordSearch, { q: '', type: 'opportunity', scope });
  return answer.ok ? answer.results : [];
}

/** Asks which people and which deal a saved note is about. */
export async function _noteRelateOpen(noteId: string): Promise<void> {
  const note = _ceNotesCache[noteId];
  if (!note) return;
  const { entityType = '', entityId = '', companyId = '' } = note;
  const scope = companyId ? `company:${companyId}` : `${entityType}:${entityId}`;
  const [contacts, deals] = await Promise.all([peopleAround(entityType, entityId, companyId), dealsNear(scope)]);
  const tagged = new Set(taggedPeople(note));
  const known = mentionsOf(note).flatMap(({ id = '', label = '' }): [string, string][] => (tagged.has(id) ? [[id, label]] : []));
  const people = contacts.map((contact): [string, string] => [contact.id, displayName('contact', contact) || contact.id]);
  _noteRelState = { noteId, names: Object.fromEntries([...known, ...people]), opportunityId: note.opportunityId ?? '' };
  openRelate(tagged, deals);
}

function openRelate(tagged: ReadonlySet<string>, deals: RecordHit[]): void {
  const { names = {}, opportunityId = '' } = _noteRelState ?? {};
  const boxes = Object.entries(names).map(([id, name]) =>
    checkbox({ label: name, value: id, checked: tagged.has(id), more: { class: 'chk nrC', 'data-n': name } }),
  );
  const choices = [{ value: '', label: 'No deal' }, ...deals.map(({ id, name }) => ({ value: id, label: name }))];
  if (opportunityId && !deals.some(({ id }) => id === opportunityId)) choices.push({ value: opportunityId, label: 'The deal it is on' });
  openDialog({
    title: 'Who and what this note is about',
    id: 'noteRelate',
    width: 420,
    body: [
      html`<div class="people">${boxes.length ? boxes : empty({ text: 'Nobody is on this record yet.' })}</div>`,
      select({ label: 'Deal', value: opportunityId, choices, more: { id: 'nrOpp' } }),
    ],
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', press: call('_noteRelateSave', element) }),
    ],
  });
}

function effects({ note, backfilled, joinedDeal }: Related, tagged: number): string {
  return [
    `${tagged} tagged`,
    note.opportunityName ? `related to ${note.opportunityName}` : 'no deal',
    backfilled > 0 && `${counted(backfilled, 'activity row')} updated`,
    joinedDeal.length > 0 && `${joinedDeal.map(({ name }) => name).join(', ')} added to the deal`,
  ]
    .filter(Boolean)
    .join(' · ');
}

export async function _noteRelateSave(save: HTMLButtonElement): Promise<void> {
  if (!_noteRelState) return;
  const { noteId, names, opportunityId } = _noteRelState;
  const ticked = [...document.querySelectorAll<HTMLInputElement>('.nrC:checked')];
  const mentions = ticked.map(({ value: id, dataset }): Mention => ({ type: 'contact', id, label: dataset['n'] || names[id] || id }));
  const deal = document.getElementById('nrOpp') as HTMLSelectElement | null;
  const label = save.textContent;
  save.disabled = true;
  save.textContent = 'Saving…';
  const answer = await ask(relateNote, { id: noteId, mentions, opportunityId: deal ? deal.value : opportunityId });
  if (!answer.ok) {
    save.disabled = false;
    save.textContent = label;
    on.showToast({ kind: 'error', title: 'Nothing was saved', msg: answer.error });
    return;
  }
  updateCached(noteId, answer.note);
  on._dialogClose(save);
  on.showToast({ kind: 'success', title: 'Note related', msg: effects(answer, mentions.length) });
  if (on._entityDetailState) await on._entityDetailRefresh();
}
