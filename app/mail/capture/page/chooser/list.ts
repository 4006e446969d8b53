/** A pasted list: its import, and what is done with its accounts afterwards. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, field, select } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { filledLists } from '#book/lists/shared/list-routes.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { reportFields } from '#insight/reports/shared/report-spec.ts';
import { actOnList, importCapturedList, type ListActed, type ListActions, type ListImported } from '../../shared/selection.ts';
import { _zvSelCapSugg, find, isTicked, textOf, valueOf } from './state.ts';

const tick = (id: string, label: string, checked = false): Html => checkbox({ label, checked, more: { id } });

export function listForm(): Html {
  const { rows = 0, unread = [] } = _zvSelCapSugg?.list ?? {};
  const line = (...parts: Html[]): Html => html`<div class="row cap-line">${parts}</div>`;
  return html`<p class="cap-line">${counted(rows, 'row')} will be matched with your accounts.</p>
    ${unread.length > 0 && html`<p class="cap-line muted">Not taken in: ${unread.join(', ')}. The Import page can keep these columns, too.</p>`}
    ${line(checkbox({ label: 'Only people at my accounts', change: call('_zvListOnlyKnownSync'), more: { id: 'zvListOnlyKnown' } }))}
    ${line(tick('zvListCos', 'Create companies that are not accounts yet', true), field({ label: 'Source', bare: true, more: { id: 'zvListSource', placeholder: 'Source' } }))}
    <h3 class="cap-line">Then, with these accounts</h3>
    ${line(tick('zvListActNew', 'Include the accounts that were created', true))}
    ${line(tick('zvListActList', 'Put them on'), select({ label: 'List', bare: true, choices: [{ value: '', label: 'New list…' }], more: { id: 'zvListActListId' } }), field({ label: 'Name', bare: true, more: { id: 'zvListActListName', placeholder: 'Imported list' } }))}
    ${line(tick('zvListActField', 'Set'), select({ label: 'Field', bare: true, choices: [], more: { id: 'zvListActFieldName' } }), field({ label: 'Value', bare: true, more: { id: 'zvListActFieldVal', placeholder: 'to this value' } }))}
    ${line(tick('zvListActReport', 'File a report'), field({ label: 'Title', bare: true, more: { id: 'zvListActReportTitle', placeholder: 'Accounts from a pasted list' } }))}`;
}

export function _zvListOnlyKnownSync(): void {
  const only = isTicked('zvListOnlyKnown');
  for (const id of ['zvListCos', 'zvListActNew']) {
    const box = find<HTMLInputElement>(id);
    if (!box) continue;
    if (only) box.checked = false;
    box.disabled = only;
    const label = box.closest('label');
    if (label) label.style.opacity = only ? '.45' : '';
  }
}

/** Counted for each account, kept by the app, or an older name of another field. */
const noChoice = new Set(
  `id cardId companyName createdBy createdAt updatedAt companyLogo count emailed lastEmailed isCustomer hasOpportunities hasOpenOpportunity openOpportunities
  emailsSent repliesReceived callsBooked emailOpens emailClicks opportunities contactsCount scheduledSends nextSendAt accountTeam name url
  phone street state zip industry revenue employees address city description location`.split(/\s+/),
);
const firstFields = ['accountType', 'accountOwner', 'rating', 'companyIndustry', 'companyDescription'];

function fieldName(key: string): string {
  // Of a key in small letters, such as `tech_stack`, only the columns' own names make words.
  if (key === key.toLowerCase()) return labelOf(key);
  const words = key.replace(/^company(?=.)/, '').replace(/([a-z\d])([A-Z])/g, '$1 $2');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

function fill(id: string, choices: readonly (readonly [value: string, label: string])[]): void {
  find<HTMLSelectElement>(id)?.replaceChildren(...choices.map(([value, label]) => new Option(label, value)));
}
/** Whoever chooses or types what is to be done wants it done. */
function ticksOn(event: 'change' | 'input', id: string, box: string): void {
  find(id)?.addEventListener(event, () => {
    if (event === 'change' || valueOf(id).trim()) Object.assign(find(box) ?? {}, { checked: true });
  });
}

async function primeLists(): Promise<void> {
  ticksOn('change', 'zvListActListId', 'zvListActList');
  find('zvListActListId')?.addEventListener('change', () => {
    const name = find('zvListActListName')?.closest<HTMLElement>('label') ?? find('zvListActListName');
    if (name) name.hidden = valueOf('zvListActListId') !== '';
  });
  const answer = await ask(filledLists, {});
  if (answer.ok)
    fill('zvListActListId', [['', 'New list…'], ...answer.lists.map(({ id, name }) => [id, name || 'Untitled list'] as const)]);
}

async function primeFields(): Promise<void> {
  ticksOn('change', 'zvListActFieldName', 'zvListActField');
  const answer = await ask(reportFields, {});
  const known = ('types' in answer && answer.types['company']) || [];
  const rest = known.filter((key) => !noChoice.has(key) && !firstFields.includes(key));
  const keys = [...firstFields.filter((key) => known.includes(key)), ...rest];
  if (keys.length)
    fill(
      'zvListActFieldName',
      keys.map((key) => [key, fieldName(key)] as const),
    );
}

export function _zvListActPrime(): void {
  const [source, name] = [find<HTMLInputElement>('zvListSource'), find<HTMLInputElement>('zvListActListName')];
  if (source && name && !source.dataset['follows']) {
    source.dataset['follows'] = '1';
    source.addEventListener('input', () => (source.dataset['follows'] = source.value ? '0' : '1'));
    name.addEventListener('input', () => {
      if (source.dataset['follows'] === '1') source.value = name.value;
    });
  }
  ticksOn('input', 'zvListActListName', 'zvListActList');
  ticksOn('input', 'zvListActFieldVal', 'zvListActField');
  ticksOn('input', 'zvListActReportTitle', 'zvListActReport');
  void primeLists();
  void primeFields();
}

/** Does what is ticked with the accounts of an import. */
export async function _zvListActRun({ matchedIds, companyIds: made }: Pick<ListImported, 'matchedIds' | 'companyIds'>): Promise<unknown> {
  const [list, set, report] = ['zvListActList', 'zvListActField', 'zvListActReport'].map(isTicked);
  if (!list && !set && !report) return undefined;
  const companyIds = [...matchedIds, ...(isTicked('zvListActNew') ? made : [])];
  if (!companyIds.length) {
    const msg = 'None of the names matched an account (and no new ones were created).';
    return void showToast({ kind: 'info', title: 'Nothing to act on', msg });
  }
  const listId = valueOf('zvListActListId');
  const sent: ListActions = {
    companyIds,
    ...(list && (listId ? { listId } : { listName: valueOf('zvListActListName').trim() || 'Imported list' })),
    ...(set && { field: valueOf('zvListActFieldName'), value: valueOf('zvListActFieldVal') }),
    ...(report && { report: { title: valueOf('zvListActReportTitle').trim() || 'Accounts from a pasted list' } }),
  };
  const answer = await ask(actOnList, sent);
  if (answer.ok) tellActed(answer);
  else showToast({ kind: 'error', title: 'Follow-up failed', msg: answer.error || 'unknown' });
  return answer;
}

function tellActed({ ids, linked, listCreated, listId, fieldSet, field: name, report }: ListActed): void {
  const filed = report?.actions.find(({ type }) => type === 'report_file');
  const parts = [
    linked !== undefined && `${linked} put on the list${listCreated ? ' (new)' : ''}`,
    fieldSet !== undefined && `${labelOf(name ?? '')} set on ${fieldSet}`,
    report && (filed ? 'report filed' : `report: ${report.result.slice(0, 80)}`),
  ];
  const toReport = filed?.folderId && { actionLabel: 'Open the report', onclickJs: call('_zvDocsOpenFolder', filed.folderId, filed.docId) };
  const toLists = listId && { actionLabel: 'Open Lists', onclickJs: call('goPanel', 'custom:list') };
  showToast({
    kind: 'success',
    title: `Done with ${counted(ids, 'account')}`,
    msg: parts.filter(Boolean).join(' · '),
    ...(toReport || toLists),
  });
}

/** Imports the list, then does what is ticked; true once the import stands. */
export async function fileList(): Promise<boolean> {
  if (isTicked('zvListActField') && !valueOf('zvListActFieldVal').trim()) {
    // An empty value would take the field from every account of the list.
    showToast({ kind: 'warning', title: 'Which value should the accounts get?', msg: 'Type it beside the field, or clear the tick.' });
    return false;
  }
  const sent = {
    text: textOf(),
    source: valueOf('zvListSource'),
    onlyKnown: isTicked('zvListOnlyKnown'),
    createCompanies: isTicked('zvListCos'),
  };
  const answer = await ask(importCapturedList, sent);
  if (!answer.ok) {
    showToast({ kind: 'error', title: 'The list was not imported', msg: answer.error });
    return false;
  }
  const { matchedIds, companyIds, people, known, failed, leftOut } = answer;
  const parts = [
    `${counted(matchedIds.length, 'account')} matched`,
    companyIds.length && `${companyIds.length} created`,
    people && `${counted(people, 'person', 'people')} added`,
    known && `${known} on file already`,
    failed && `${failed} could not be saved: see the import history`,
    leftOut && `${leftOut} left out: not at one of your accounts`,
  ];
  showToast({ kind: 'success', title: 'List imported', msg: parts.filter(Boolean).join(' · ') });
  await on._zvListActRun(answer);
  return true;
}
