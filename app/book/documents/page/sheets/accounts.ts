/** A spreadsheet against the records: which of its rows are accounts already, and bringing the others in. */
import { ask } from '#core/page/ask.ts';
import { download } from '#core/page/download.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, chip, empty, openDialog, select, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { accountsImport, accountsPreview, type AccountsPreview, type PreviewRow } from '#book/imports/shared/accounts.ts';
import { _ACC_SYN } from '#book/imports/shared/column-names.ts';
import { rebuildSpotlight } from '#book/imports/shared/mac.ts';
import { capital } from '#core/shared/capital.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { systemMark, toCsv } from '#book/records/shared/sheet-files.ts';
import { documentRoster, type RosterPerson } from '../../shared/roster.ts';
import { tell, whilePressed } from '../tell.ts';

function statusOf({ status, account, changes }: PreviewRow): string {
  if (status === 'known') return `in zovira${changes ? ` · ${changes} to update` : ''}`;
  return status === 'near' ? `close name → ${account}` : status === 'duplicate' ? 'repeat of a row above' : 'new';
}

function legendOf({ counts }: AccountsPreview, mark = ''): string {
  return `${counts.known} already in zovira${mark}${counts.nearMatched ? ` · ${counts.nearMatched} by a close name` : ''} · ${counts.new} new`;
}

/** Whoever goes on to a record or a list is to see it: the sheet itself may stand over the page, too. */
function leaveSheet(): void {
  for (const dialog of document.querySelectorAll<HTMLDialogElement>('#zvShowModal, #zvTlDoc')) dialog.close();
}

export function _zvAccOpen(press: Event, accountId: string, name: string, type = 'company'): void {
  press.stopPropagation();
  leaveSheet();
  void on._edGoRecordFor(type, accountId, name);
}
export function _zvAccCompanies(): void {
  leaveSheet();
  void on.goPanel('contacts');
}
const openLink = (label: string, { accountId = '', account = '', accountType = 'company' }: PreviewRow): Html =>
  button({ label, small: true, press: call('_zvAccOpen', event, accountId, account, accountType), more: { title: `Open ${account}` } });

/** Tints the rows of a sheet on screen that name an account. The tag has a cell of its own: the others may be written back to the file. */
export async function _zvFilesAccHighlight(docId: string, sheet: number, table: HTMLTableElement): Promise<void> {
  const answer = await ask(accountsPreview, { id: docId, sheet: String(sheet) });
  if (!answer.ok || !answer.rows.length || !table.isConnected) return;
  const byName = new Map(
    answer.rows.filter(({ status, name }) => name && status !== 'duplicate').map((one) => [comparableName(one.name), one]),
  );
  for (const line of table.rows) {
    const found = [...line.querySelectorAll('td')].map(({ textContent }) => byName.get(comparableName(textContent))).find(Boolean);
    if (found?.status !== 'known' && found?.status !== 'near') continue;
    line.dataset['status'] = found.status;
    line.insertAdjacentHTML('beforeend', html`<td class="sheet-tag">${openLink(statusOf(found), found)}</td>`.text);
  }
  const legend = table.closest('.doc-body')?.querySelector('#zvFilesAccLegend');
  if (legend) legend.textContent = ` · ${legendOf(answer, ' (highlighted)')}`;
}

export function _zvAccImpBack(): void {
  document.querySelector<HTMLDialogElement>('#zvShowModal')?.close();
}

/** Opens the one dialog of this file's, and gives its body. */
function openOver(title: string): HTMLElement {
  _zvAccImpBack();
  return openDialog({ id: 'zvShowModal', title, width: 680, body: waitingRows({ rows: 4, marks: false }) }).querySelector('.dialog-body')!;
}

const fieldLabel = (key: string): string =>
  capital(
    key
      .replace(/^company(?=[A-Z])/, '')
      .replace(/([a-z])([A-Z])/g, '$1 $2')
      .toLowerCase()
      .replace(/^url$/, 'website'),
  );

function mappingHtml({ header, key, custom }: AccountsPreview['columns'][number]): Html {
  const known = _ACC_SYN.map(([value]) => ({ value, label: fieldLabel(value) }));
  const own =
    key && !known.some(({ value }) => value === key)
      ? [{ value: key, label: custom ? `A field of its own: ${header}` : fieldLabel(key) }]
      : [];
  return select({
    label: header,
    value: key,
    choices: [{ value: '', label: 'Leave out' }, ...known, ...own],
    more: { class: 'zvAccMap', 'data-col': header },
  });
}

export async function _zvAccountsImportOpen(docId: string, sheet?: number): Promise<void> {
  const place = openOver('Import the accounts of this sheet');
  const answer = await ask(accountsPreview, { id: docId, ...(sheet !== undefined && { sheet: String(sheet) }) });
  if (!answer.ok) {
    const action = tryAgain(call('_zvAccountsImportOpen', docId, ...(sheet === undefined ? [] : [sheet])));
    return void (place.innerHTML = empty({ text: answer.error, action, alert: true }).text);
  }
  place.innerHTML = html`<p class="muted">${counted(answer.rows.length, 'row')}: ${legendOf(answer)}</p>
    <div class="sheet-scroll">${answer.columns.filter(({ header }) => header).map(mappingHtml)}</div>
    ${checkbox({ label: 'Create the new companies', checked: true, more: { id: 'zvAccNew' } })}
    ${checkbox({ label: 'Fill in the companies that are in zovira', checked: true, more: { id: 'zvAccUpd' } })}
    ${checkbox({ label: 'Overwrite fields that already have a value', more: { id: 'zvAccOver' } })}
    <footer>${button({ label: 'Back', press: call('_zvAccImpBack') })}${button({ label: 'Import', kind: 'primary', press: call('_zvAccImport', docId, answer.sheet, element) })}</footer>`.text;
}

export async function _zvAccImport(id: string, sheet: number, control: HTMLButtonElement): Promise<void> {
  const view = control.form!;
  const isTicked = (box: string): boolean => view.querySelector<HTMLInputElement>(`#${box}`)?.checked ?? false;
  const mapping = Object.fromEntries(
    [...view.querySelectorAll<HTMLSelectElement>('.zvAccMap')].map(({ dataset, value }) => [dataset['col'], value]),
  );
  const choices = { createNew: isTicked('zvAccNew'), updateExisting: isTicked('zvAccUpd'), overwrite: isTicked('zvAccOver') };
  const answer = await whilePressed(control, 'Importing…', ask(accountsImport, { id, sheet, mapping, ...choices }));
  if (!answer.ok) return tell.failed('Import failed', answer.error || 'import failed');
  view.closest('dialog')?.close();
  const { fieldsSet, unread } = answer;
  const set = fieldsSet ? [`${counted(fieldsSet, 'field')} set from the sheet.`] : [];
  const leftOut = unread ? [`${counted(unread, 'unreadable cell')} left out.`] : [];
  on.showToast({
    kind: 'success',
    title: `Imported: ${counted(answer.created, 'new company', 'new companies')}, ${answer.updated} updated`,
    msg: [...set, ...leftOut].join(' ') || undefined,
    actionLabel: 'Open Companies',
    onclickJs: call('_zvAccCompanies'),
  });
  void ask(rebuildSpotlight, {});
  // Its rows are tinted anew.
  if (!document.querySelector('.doc-pane.editing')) await on._zvFilesReload({ reopen: true });
}

let _zvRoster: RosterPerson[] | undefined;
let rosterRows: PreviewRow[] = [];
/** As many as a dialog can list and still answer at once. */
const mostListed = 1000;

const filterOf = ({ status }: PreviewRow): string => (status === 'known' ? 'known' : status === 'duplicate' ? 'dup' : 'new');

/** Chooses which rows of the sheet show. */
export function _zvRosterFilterBar(nNew: number, nKnown: number, shown: string = 'all'): Html {
  const filters = { all: 'All', new: `New only (${nNew.toLocaleString()})`, known: `Already in zovira (${nKnown.toLocaleString()})` };
  const choices = Object.entries(filters).map(([value, label]) =>
    chip({ label, on: value === shown, press: call('_zvRosterFilter', element), more: { 'data-v': value } }),
  );
  return html`<div class="files-controls"><span class="muted">Show</span>${choices}</div>`;
}

function rosterHtml(filter: string): Html {
  const shown = rosterRows.filter((one) => filter === 'all' || filterOf(one) === filter);
  const count = (value: string): number => rosterRows.filter((one) => filterOf(one) === value).length;
  const lines = shown.slice(0, mostListed).map(
    (one) => html`<tr${attributes({ 'data-ros': filterOf(one), 'data-status': one.status })}>
      <td class="num muted">${one.row}</td><td>${one.name} <span class="muted sm">${one.web}</span></td><td>${statusOf(one)} ${one.accountId && openLink('open ↗', one)}</td>
    </tr>`,
  );
  return html`${_zvRosterFilterBar(count('new'), count('known'), filter)}
    <div class="sheet-scroll"><table class="files-table">${lines}</table></div>
    ${shown.length > mostListed && html`<p class="hint">The first ${mostListed.toLocaleString()} of ${shown.length.toLocaleString()} rows.</p>`}`;
}

export async function _zvRosterLoad(docId: string, sheet = 0, sheetName = ''): Promise<void> {
  const place = openOver('This sheet against your records');
  const [accounts, roster] = await Promise.all([
    ask(accountsPreview, { id: docId, sheet: String(sheet) }),
    ask(documentRoster, { id: docId, sheet: sheetName }),
  ]);
  if (!place.isConnected) return;
  [rosterRows, _zvRoster] = [accounts.ok ? accounts.rows : [], roster.ok ? roster.people : undefined];
  const exports = _zvRoster?.[0] && [
    html`<span class="muted grow">${counted(_zvRoster.length, 'person', 'people')}, ${_zvRoster.filter(({ match }) => !match).length.toLocaleString()} of them new</span>`,
    button({ label: 'Export everybody', press: call('_zvRosterExport', true) }),
    button({ label: 'Export the new people', kind: 'primary', press: call('_zvRosterExport', false) }),
  ];
  place.innerHTML =
    html`<div id="zvRosterRows">${accounts.ok ? rosterHtml('all') : empty({ text: accounts.error })}</div>${exports && html`<footer class="row">${exports}</footer>`}`.text;
}

export function _zvRosterFilter(control: HTMLElement): void {
  const [place, filter] = [control.closest('#zvRosterRows')!, control.dataset['v'] ?? 'all'];
  place.innerHTML = rosterHtml(filter).text;
  place.querySelector<HTMLElement>('.chip.on')?.focus();
}

export async function _zvRosterExport(all: boolean): Promise<void> {
  const people = _zvRoster?.filter(({ match }) => all || !match);
  if (!people) return;
  if (!people.length)
    return tell.info('Nothing to export', all ? 'That sheet held no people.' : 'Every person on that sheet is already in your CRM.');
  const said = (is: unknown): string => (is ? 'yes' : 'no');
  const headings = 'First name,Last name,Job title,Company,Email,City,State,In CRM,Matched on,Company already an account'.split(',');
  const rows = people.map((one) => [
    one.first,
    one.last,
    one.title,
    one.company,
    one.email,
    one.city,
    one.state,
    said(one.match),
    one.match,
    said(one.companyKnown),
  ]);
  const name = `roster-${all ? 'all' : 'new'}-${people.length}.csv`;
  const file = new Blob([toCsv({ name, headings, rows }, systemMark())], { type: 'text/csv;charset=utf-8' });
  if (!(await download(name, file))) return;
  tell.done(`Exported ${people.length} ${all ? 'rows' : 'new people'}`, name);
}
