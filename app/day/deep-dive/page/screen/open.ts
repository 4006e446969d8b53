/** Opening the Deep Dive and choosing a record in it. */
import { ask, noServer } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { empty, pageHead, tryAgain, waitingRows } from '#core/page/kit.ts';
import { type HeldList, readAgain as readList } from '#core/page/long-list.ts';
import { touches } from '#core/page/panels.ts';
import type { TableName } from '#core/shared/records.ts';
import { dealList } from '#book/deals/shared/deal-routes.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { typeList } from '#book/records/shared/type-routes.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { _ddState } from '../state.ts';
import { columnsHtml, watchColumns } from './columns.ts';
import { _ddRenderHeader } from './header.ts';
import { _ddFilteredCompanies, _ddLoadList, drawCompanies, markChosen, showCompanies } from './list.ts';
import { fill, isInHand, markTyped, mayLeave } from './place.ts';
import { awaitSection, _ddSectionsFor, drawSections } from './sections.ts';

async function readTypes(): Promise<void> {
  if (_ddState.types) return;
  const answer = await ask(typeList, {});
  const types = answer.ok ? Object.entries(answer.types) : [];
  _ddState.types = types
    .filter(([type]) => type && type !== 'company' && type !== 'contact')
    .map(([type, { label, labelPlural, labelSingular }]) => ({ type, label: label || labelPlural || labelSingular || type }));
}

/** Whose each deal is, as the deals were read last: its account's, and that of the people who take part. */
let owners: HeldList<string[]> | undefined;

/** What a failed read would tell is left out. */
async function readMarks(): Promise<void> {
  const ownersOf = ({ companyId, partnerId, contactId, people = [] }: Opportunity): string[] =>
    [companyId, partnerId, contactId, ...people].flatMap((id) => id || []);
  const [read, config] = await Promise.all([readList(dealList.path, 'opps', ownersOf, owners).catch(() => undefined), ask(readConfig, {})]);
  if (read !== owners) _ddState.oppCids = Object.fromEntries(read?.rows.flat().map((id) => [id, 1]) ?? []);
  owners = read;
  const names = 'ok' in config ? [] : (config.starredCompanies ?? []);
  _ddState.starred = Object.fromEntries(names.map((name) => [name.toLowerCase(), 1]));
}

const message = (error: unknown): string => (error instanceof Error ? error.message : noServer);

/** Opens the workspace where it was left, or on the record with the latest activity. */
export async function loadDeepDive(): Promise<void> {
  const mount = document.getElementById('deepDiveMount');
  // What is being written there is found as it was left.
  if (!mount || isInHand()) return;
  mount.oninput = markTyped;
  if (!mount.querySelector('#ddRow')) mount.innerHTML = waitingRows({ title: 'Loading…', rows: 8 }).text;
  const chosen = _ddState.companyId;
  try {
    await Promise.all([readTypes(), _ddLoadList(), readMarks()]);
  } catch {
    const action = tryAgain(call('loadDeepDive'));
    mount.innerHTML = html`${pageHead({ title: 'Deep Dive' })}${empty({ text: 'Failed to load.', action, alert: true })}`.text;
    return;
  }
  // Somebody may have chosen a record while it was read.
  const wanted = _ddState.companyId ?? chosen;
  const first = _ddState.companies.some(({ id }) => id === wanted) ? wanted : _ddFilteredCompanies()[0]?.id;
  // The record that was open stands as it was left.
  if (first && first === _ddState.companyId && first === _ddState.record?.id && mount.querySelector('#ddRow')) {
    showCompanies();
    return readAgain(first);
  }
  mount.innerHTML = html`<div id="ddHeader"></div>${columnsHtml()}`.text;
  drawCompanies();
  watchColumns();
  if (first) return select(first);
  _ddRenderHeader();
  drawSections();
  fill('ddCol3', empty({ text: 'Pick a record on the left.' }));
}

/** Goes to the Deep Dive of a record. What is being written there for another one is asked about first. */
export async function _ddOpenFor(entityType: string, companyId: string): Promise<void> {
  const isOther = companyId !== _ddState.companyId || entityType !== _ddState.entityType;
  if (isInHand()) {
    await on.goPanel('deepdive');
    if (!isOther || !(await mayLeave())) return;
    document.getElementById('deepDiveMount')?.replaceChildren();
  }
  if (_ddState.entityType !== entityType) Object.assign(_ddState, { entityType, companies: [] });
  Object.assign(_ddState, { companyId, record: undefined });
  await on.goPanel('deepdive');
}

function chooseNone(): void {
  Object.assign(_ddState, { companyId: undefined, record: undefined, items: [], threadsAll: [], threads: [], threadSel: -1 });
  document.getElementById('ddHeader')?.replaceChildren();
  drawSections();
  fill('ddCol3', empty({ text: 'Pick a record on the left.' }));
  fill('ddCol4', html``);
  fill('ddCol5', html``);
}

/** Shows another kind of records, none of them chosen. */
export async function _ddSetEntityType(type: string): Promise<void> {
  if (!(await mayLeave())) return drawCompanies();
  Object.assign(_ddState, { entityType: type || 'company', companies: [] });
  chooseNone();
  try {
    await _ddLoadList();
  } catch (error) {
    fill('ddCol3', empty({ text: message(error), alert: true, action: tryAgain(call('_ddSetEntityType', _ddState.entityType)) }));
  }
  showCompanies();
}

/** Chooses a record; the section that is open shows it too. */
export async function _ddSelectCompany(id: string): Promise<void> {
  if (await mayLeave()) await select(id);
  else markChosen();
}

async function select(id: string): Promise<void> {
  const row = _ddState.companies.find((one) => one.id === id);
  Object.assign(_ddState, {
    companyId: id,
    record: row && { ...row },
    items: [],
    threadsAll: [],
    threads: [],
    threadSel: -1,
    notesAll: [],
  });
  markChosen();
  _ddRenderHeader();
  // Other kinds of records have fewer sections.
  awaitSection(_ddSectionsFor().some(({ key }) => key === _ddState.section) ? _ddState.section : 'details');
  const answer = await ask(oneRecord, { type: _ddState.entityType as TableName, id });
  if (_ddState.companyId !== id) return;
  if (answer.ok) _ddState.record = answer.record;
  _ddRenderHeader();
  await on._ddLoadSection(_ddState.section);
}

/** A longer list is read again when the page is opened. */
const mostFollowed = 5000;

/** Shows what changed while the workspace is on screen. */
export async function _ddRefresh(changed: Set<string>): Promise<void> {
  const { entityType, companyId: id, companies } = _ddState;
  if (companies.length < mostFollowed && touches(changed, [entityType])) await _ddLoadList().then(showCompanies, () => {});
  if (id) await readAgain(id);
}

/** Brings the chosen record up to date; what is open beside it stays. */
async function readAgain(id: string): Promise<void> {
  const answer = await ask(oneRecord, { type: _ddState.entityType as TableName, id });
  if (id !== _ddState.companyId) return;
  if (!answer.ok) {
    // It was deleted or merged elsewhere. What is being written for it stays in sight.
    if (!isInHand() && _ddState.companies.every((one) => one.id !== id)) chooseNone();
    return;
  }
  const isSame = JSON.stringify(answer.record) === JSON.stringify(_ddState.record);
  _ddState.record = answer.record;
  _ddRenderHeader();
  // The other sections show more than the record.
  if (!isSame || _ddState.section !== 'details') await on._ddLoadSection(_ddState.section);
}
