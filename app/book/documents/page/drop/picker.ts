import { holds } from '#core/shared/searched.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, icon, onPressBeside, openDialog, pill, row, sectionHead, tryAgain, type IconKey } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { recordSearch, type RecordHit } from '#book/search/shared/record-search.ts';
import { orgShelf, suggestByName, type Owner } from '../../shared/document.ts';
import { createFolder, listFolders, type Folder } from '../../shared/folder.ts';
import { _zvFilesGroupOn } from '../files/state.ts';
import { tell } from '../tell.ts';

export interface Destination extends Owner {
  name: string;
}

/** Marks a record that lives on the other side of the wall: filing there stays possible, but never unmarked. */
export function _zvOtherSideBadge(): Html {
  return pill(on._zvUiMode() === 'life' ? 'Quorvel.' : 'zovira · life', 'amber');
}

/** Takes the answer of the picker that is open. */
let choose: (destination: Destination) => void = () => {};
let findAgain = (): void => {};
export const _dropFindAgain = (): void => findAgain();

function choiceRow({ entityType, entityId, name }: Destination, mark: IconKey, detail: string, actions?: Html | false): Html {
  const more = { 'data-et': entityType, 'data-id': entityId, 'data-name': name };
  return row({ title: name, detail, mark: icon(mark), press: call('_dropPick', element), more, ...(actions && { actions }) });
}

/** The record whose page or files are on screen: what is dropped there most often belongs to it. */
function openRecord(): Destination | undefined {
  const { companyId, name = '' } = _zvFilesGroupOn() ?? {};
  if (companyId) return { entityType: 'company', entityId: companyId, name };
  const page = document.getElementById('viewEntityDetail')?.checkVisibility() ? on._entityDetailState : undefined;
  return page ? { entityType: page.type, entityId: page.id, name: displayName(page.type, page.record) } : undefined;
}

function resultsHtml(text: string, hits: readonly RecordHit[], folders: readonly Folder[], open?: Destination): Html {
  const fits = ({ name }: { name: string }): boolean => holds(name, text.trim());
  const isNew = (names: string[]): boolean => Boolean(text) && !names.some((name) => comparableName(name) === comparableName(text));
  const records = hits.filter(({ entityType }) => entityType !== 'document' && entityType !== 'folder');
  const companies = records.filter(({ entityType }) => entityType === 'company').map(({ name }) => name);
  const shelf = { ...orgShelf, name: 'Org resources' };
  const choices = [
    ...records.map(({ entityType, id, name, entityLabel, sub, otherSide }) => {
      const mark = entityType === 'company' ? 'building' : entityType === 'contact' ? 'user' : 'card';
      const detail = [entityLabel, sub].filter(Boolean).join(' · ');
      return { name, line: choiceRow({ entityType, entityId: id, name }, mark, detail, otherSide && _zvOtherSideBadge()) };
    }),
    ...[shelf].filter(fits).map((own) => ({
      name: own.name,
      line: choiceRow(own, 'bookmark', 'The shelf that zones and the composer reach'),
    })),
    ...folders.filter(fits).map(({ id, name, kind }) => ({
      name,
      line: choiceRow({ entityType: 'folder', entityId: id, name }, 'folder', kind === 'expense' ? 'Expense folder' : 'Folder'),
    })),
  ];
  // Enter takes the first: "org" means the shelf before a company that has the letters amid its name.
  const begins = ({ name }: { name: string }): boolean => comparableName(name).startsWith(comparableName(text));
  const [first, others] = [choices.filter(begins), choices.filter((choice) => !begins(choice))];
  return html`${!text && open && choiceRow(open, 'card', singularLabel(open.entityType))} ${[...first, ...others].map(({ line }) => line)}
  ${isNew(companies) && row({ title: `Create the company “${text}”`, mark: icon('plus'), press: call('_dropCreateCompany', element), more: { 'data-newco': text } })}
  ${isNew(folders.map(({ name }) => name)) && row({ title: `Create the folder “${text}”`, mark: icon('plus'), press: call('_dropCreateFolder', text) })}`;
}

async function _dropSuggest(place: Element, filename: string): Promise<void> {
  const answer = await ask(suggestByName, { filename, side: on._zvUiMode() });
  if (!answer.ok || !answer.suggestions.length) return;
  const rows = answer.suggestions.map(({ companyId, name, otherSide }) =>
    choiceRow(
      { entityType: 'company', entityId: companyId, name },
      'building',
      'Company',
      html`${otherSide && _zvOtherSideBadge()}<span class="muted sm">file it here</span>`,
    ),
  );
  place.innerHTML = html`${sectionHead({ title: 'Suggested — named in the file' })}${rows}`.text;
}

/** Arrows lead from the search through the rows, and Enter in the search takes the first; a name that is not known makes nothing yet. */
function followKeys(press: KeyboardEvent, search: HTMLInputElement, isCurrent: boolean): void {
  const stops: HTMLElement[] = [search, ...search.form!.querySelectorAll<HTMLElement>('.li > button')];
  const step = { ArrowDown: 1, ArrowUp: -1 }[press.key];
  if (step) stops[stops.indexOf(press.target as HTMLElement) + step]?.focus();
  else if (press.key !== 'Enter' || press.target !== search) return;
  else if (isCurrent) {
    const first = search.form!.querySelector<HTMLElement>(`${search.value ? '#dropResults' : '#dropSuggested'} .li > button`);
    if (first?.closest('[data-et]')) first.click();
    else first?.focus();
  }
  press.preventDefault();
}

/** Asks where files go: to a record, a folder or the shelf. Companies that the first of `fileNames` holds are offered first. */
export function _zvFilesPickDest(title: string, fileNames: readonly string[] = []): Promise<Destination | undefined> {
  _dropCancel();
  const { promise, resolve } = Promise.withResolvers<Destination | undefined>();
  const more = { id: 'dropSearch', placeholder: 'Search accounts, contacts, records…', autofocus: true };
  const dialog = openDialog({
    id: 'dropPicker',
    title,
    width: 480,
    body: html`${fileNames.length > 0 && html`<p class="muted cut">${fileNames.join(', ')}</p>`} ${field({ label: 'Search', bare: true, type: 'search', more })}
      <div id="dropSuggested" class="file-choices"></div><div id="dropResults" class="file-choices"></div>`,
    actions: button({ label: 'Cancel', press: call('_dropCancel') }),
    closed: () => resolve(undefined),
  });
  choose = (destination) => {
    resolve(destination);
    dialog.close();
  };
  const search = dialog.querySelector('input')!;
  const folders = ask(listFolders, {}).then((answer) => (answer.ok ? answer.folders : []));
  const open = fileNames.length ? openRecord() : undefined;
  let shownFor: string | undefined;
  const finding = typedSearch(
    120,
    (q) => Promise.all([ask(recordSearch, { q, mode: on._zvUiMode() }), folders]),
    ([answer, own], text) => {
      shownFor = text;
      dialog.querySelector('#dropResults')!.innerHTML = (
        answer.ok
          ? resultsHtml(text, answer.results, own, open)
          : empty({ text: answer.error, action: tryAgain(call('_dropFindAgain')), alert: true })
      ).text;
    },
  );
  search.addEventListener('input', () => finding.search(search.value.trim()));
  dialog.addEventListener('keydown', (press) => followKeys(press, search, shownFor === search.value.trim()));
  onPressBeside(dialog, () => dialog.close());
  findAgain = () => finding.search(search.value.trim());
  finding.search('');
  if (fileNames[0]) void _dropSuggest(dialog.querySelector('#dropSuggested')!, fileNames[0]);
  return promise;
}

export function _dropCancel(): void {
  document.querySelector<HTMLDialogElement>('#dropPicker')?.close();
}

export function _dropPick(inside: HTMLElement): void {
  const { et: entityType = '', id: entityId = '', name = '' } = inside.closest<HTMLElement>('[data-et]')?.dataset ?? {};
  choose({ entityType, entityId, name });
}

export async function _dropCreateFolder(typed: string): Promise<void> {
  const [name, own] = [typed.trim(), choose];
  if (!name) return;
  const answer = await ask(createFolder, { name });
  if (answer.ok) own({ entityType: 'folder', entityId: answer.id, name });
  else tell.failed(`Could not create “${name}”`, answer.error);
}

export async function _dropCreateCompany(inside: HTMLElement): Promise<void> {
  const line = inside.closest<HTMLElement>('[data-newco]');
  const [name, own] = [line?.dataset['newco']?.trim(), choose];
  if (!line || !name) return;
  line.inert = true;
  const answer = await ask(saveRecord, { type: 'company', record: { name, ...madeIn(on._zvUiMode(), 'company') } });
  line.inert = false;
  if (!answer.ok) return tell.failed('Could not create company', answer.error);
  tell.done('Company created', name);
  own({ entityType: 'company', entityId: answer.id, name });
}
