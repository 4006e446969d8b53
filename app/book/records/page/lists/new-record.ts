import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { _zvAskModal, type Question } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { saveRecord, type Repeated } from '../../shared/record-routes.ts';
import { _getColumnConfig } from '../grid/column-config.ts';
import { customType, openRecord } from '../custom/state.ts';
import { _builtinEntityDef, _edtDef, wordFor } from '../types.ts';
import { loadList } from './list.ts';
import { panelFor } from './panels.ts';

const fieldsAsked = 6;
const ownForms = new Map<string, () => unknown>([
  ['company', () => on.openNewCompanyModal()],
  ['contact', () => on.openNewContactModal()],
  ['lead', () => on.openNewLeadModal()],
  ['opportunity', () => on.openNewOpportunityModal()],
]);

/** Without it a record would be nobody in every list; people may be known by their address alone. */
const nameFields: ReadonlySet<string> = new Set(['companyName', 'name']);

/** Names of the accounts on file are offered while one is typed. */
const accounts = { list: 'cefl_company', search: call('_ceFindRef', 'company', 'ref:company', value) };

/** What a new record of the type is asked for: the first columns of its list. */
async function questions(type: string, before: Record<string, string>): Promise<Question[]> {
  const { columns, readonlyFields = [] } = await _getColumnConfig(type);
  const usual = columns.filter(({ key, visible }) => visible && !readonlyFields.includes(key)).slice(0, fieldsAsked);
  return usual.map(({ key, label }) => ({
    key,
    label,
    value: before[key],
    required: nameFields.has(key),
    ...(key === 'company' && { suggest: accounts }),
  }));
}

/** A record that is on file already can be opened in place of a second one. */
function refused(type: string, answer: Refused | Repeated): void {
  const { id = '' } = 'dupe' in answer ? answer.dupe : {};
  const open = id ? { actionLabel: 'Open it', onclickJs: call('_openEntityPage', type, id) } : {};
  showToast({ kind: 'error', title: 'Could not save it', msg: answer.error, ...open });
}

async function ready(type: string): Promise<void> {
  if (type !== 'company' && type !== 'contact' && !_edtDef(type)) await (await import('../types/enable-presets.ts')).readyPreset(type);
}

/**
 * Asks for a new record: by all of its fields where a definition names them, else by the first columns; then it opens.
 * What a refused one held is offered again.
 */
export async function _etNewRecord(type: string, before: Record<string, string> = {}): Promise<void> {
  if (type !== 'opportunity') await ready(type);
  const own = ownForms.get(type);
  if (own) return void (await own());
  if (_edtDef(type) ?? _builtinEntityDef(type)) {
    // Its form is that of the list on screen.
    if (customType() !== type || openRecord()) await on.goCustomEntity(type);
    return on._customEntityModalOpen();
  }
  const typed = await _zvAskModal(`New ${wordFor(type, 1)}`, await questions(type, before), { ok: 'Create' });
  const given = Object.entries(typed ?? {})
    .map(([key, value]) => [key, value.trim()] as const)
    .filter(([, value]) => value);
  if (typed && !given.length) showToast({ kind: 'warning', title: `Nothing was typed, so there is no new ${wordFor(type, 1)}` });
  if (!given.length || !isTableName(type)) return;
  const answer = await ask(saveRecord, { type, record: Object.fromEntries(given) });
  if (!answer.ok) {
    refused(type, answer);
    return 'dupe' in answer ? undefined : _etNewRecord(type, typed ?? {});
  }
  await loadList(type);
  on._openEntityPage(type, answer.id, answer.record);
}

/** Leads to the import, set to bring in records of this type. */
export async function _etImportInto(type: string): Promise<void> {
  await ready(type);
  // Whoever is quick chooses a file while the page still reads, and must find it as they left it.
  on._uploadBegin(type);
  await on.goPanel('upload');
}

/** Tries again to open a list that could not be read. */
export async function _etOpenAgain(type: string): Promise<void> {
  await on.goPanel(panelFor(type));
}
