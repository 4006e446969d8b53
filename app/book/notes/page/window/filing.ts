import { searched } from '#core/shared/searched.ts';
import { ask } from '#core/page/ask.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { icon, logoTile, row } from '#core/page/kit.ts';
import { companyList, type CompanyRow } from '#book/companies/shared/company-list.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { _mentionCtx } from '../mentions/box.ts';
import type { NoteTarget } from './composer.ts';

/** A record that a note could be filed on. */
export interface FilingHit extends NoteTarget {
  type: 'company' | 'contact';
  sub: string;
}

interface State {
  /** What the open note window files its note on. */
  _zvNoteTgt: NoteTarget | null;
  _zvNoteFileHits: FilingHit[];
  _zvNoteFileSeq: number;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends State {}
}
Object.assign(window, { _zvNoteTgt: null, _zvNoteFileHits: [], _zvNoteFileSeq: 0 } satisfies State);

const mostAccounts = 20;
const mostPeople = 8;
const mostShown = 14;

/** A long list, read once for all that is typed. */
let companies: Promise<CompanyRow[]> | undefined;

async function readCompanies(): Promise<CompanyRow[]> {
  const answer = await ask(companyList, {});
  if ('companies' in answer) return answer.companies;
  companies = undefined;
  return [];
}

async function accounts(text: string): Promise<FilingHit[]> {
  const [all, partners] = await Promise.all([(companies ??= readCompanies()), ask(recordSearch, { q: text, type: 'partner' })]);
  const wanted = searched(text);
  const found = all.filter(({ name }) => searched(name).includes(wanted)).slice(0, mostAccounts);
  const hit = (sub: string, { id, name }: { id: string; name: string }): FilingHit => ({
    type: 'company',
    id,
    label: name,
    sub,
    record: { id, name },
  });
  return [...found.map((one) => hit('Account', one)), ...(partners.ok ? partners.results : []).map((one) => hit('Partner', one))];
}

async function people(text: string): Promise<FilingHit[]> {
  const answer = await ask(contactSearch, { page: 1, includePartner: 1, q: text, state: '', sort: 'name' });
  if (!('contacts' in answer)) return [];
  return answer.contacts.slice(0, mostPeople).map((contact): FilingHit => {
    const { id, email, company, companyId, partnerId } = contact;
    const label = displayName('contact', contact) || 'Contact';
    return { type: 'contact', id, label, sub: company || email || 'Contact', record: { id, companyId, partnerId } };
  });
}

function drawHits(text: string): void {
  const place = document.getElementById('zvNoteFileHits');
  const hits = on._zvNoteFileHits;
  const one = ({ type, label, sub }: FilingHit, at: number) =>
    row({
      title: label,
      detail: sub,
      mark: type === 'company' ? logoTile({ name: label }) : icon('user'),
      press: call('_zvNoteFilePick', at),
    });
  if (place) place.dataset['for'] = text;
  if (place) place.innerHTML = hits.length ? html`${hits.map(one)}`.text : html`<p class="muted">Nothing matches “${text}”.</p>`.text;
}

/** Looks for accounts and people as the filing box is typed in; only the latest search shows. */
export async function _zvNoteFileSearch(): Promise<void> {
  const text = (document.getElementById('zvNoteFileQ') as HTMLInputElement | null)?.value.trim() ?? '';
  const search = ++on._zvNoteFileSeq;
  if (text.length < 2) {
    const place = document.getElementById('zvNoteFileHits');
    if (place) place.innerHTML = '';
    return;
  }
  const found = (await Promise.all([accounts(text), people(text)])).flat();
  if (search !== on._zvNoteFileSeq) return;
  on._zvNoteFileHits = found.slice(0, mostShown);
  drawHits(text);
}

/** Says that the note needs a record to go on, and leads to the search for it. */
export function askWhere(): void {
  on.showToast({ kind: 'info', title: 'Where should this go?', msg: 'Pick an account, person or deal to file it under.' });
  document.getElementById('zvNoteFileQ')?.focus();
}

/** The record that the note will be filed on, with a way to choose another; the search while there is none. */
export function drawFiling(): void {
  const place = document.getElementById('zvNoteFiling');
  if (!place) return;
  companies = undefined;
  const target = on._zvNoteTgt;
  const box = document.getElementById('entityNoteText');
  // Its people are the first to be tagged.
  if (box?.dataset['mentionScope'] !== undefined) box.dataset['mentionScope'] = _mentionCtx('entityNoteText');
  place.innerHTML = html`<div class="field">
      <label for="zvNoteFileQ">File under</label>
      ${target && html`<button class="btn" type="button" title="Choose another record" onclick="${call('_zvNoteFileClear')}">${target.label}${icon('pencil', 's')}</button>`}
      <input id="zvNoteFileQ" type="search" autocomplete="off" placeholder="An account or a person" oninput="${call('_zvNoteFileSearch')}" onkeydown="${call('_noteFileKey', event)}" ${target && 'hidden'} />
    </div><div id="zvNoteFileHits"></div>`.text;
}

export function _zvNoteFilePick(at: number): void {
  on._zvNoteTgt = on._zvNoteFileHits[at] ?? on._zvNoteTgt;
  on._zvNoteFileSeq++;
  drawFiling();
  document.getElementById('entityNoteText')?.focus();
}

/** Enter takes the first of the hits, and none that answers an earlier text. */
export function _noteFileKey(press: KeyboardEvent): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  const place = document.getElementById('zvNoteFileHits');
  if (place?.dataset['for'] === (press.target as HTMLInputElement).value.trim()) place.querySelector<HTMLElement>('button')?.click();
}

export function _zvNoteFileClear(): void {
  on._zvNoteTgt = null;
  drawFiling();
  document.getElementById('zvNoteFileQ')?.focus();
}
