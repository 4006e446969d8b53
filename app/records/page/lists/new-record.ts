import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { _zvAskModal } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName } from '#core/shared/records.ts';
import { saveRecord } from '../../shared/record-routes.ts';
import { _getColumnConfig } from '../grid/column-config.ts';
import { neighbours } from '../neighbours.ts';
import { _builtinEntityDef, _edtDef, wordFor } from '../types.ts';
import { loadList } from './list.ts';
import { panelFor } from './panels.ts';

const fieldsAsked = 6;

/** Asks for a new record: by all of its fields where a definition names them, else by the first columns; then it opens. */
export async function _etNewRecord(type: string): Promise<void> {
  if (_edtDef(type) ?? _builtinEntityDef(type)) return on._customEntityModalOpen();
  const { columns, readonlyFields = [] } = await _getColumnConfig(type);
  const asked = columns.filter(({ key, visible }) => visible && !readonlyFields.includes(key) && key !== 'accountTeam').slice(0, fieldsAsked);
  const typed = await _zvAskModal(`New ${wordFor(type, 1)}`, asked.map(({ key, label }) => ({ key, label })), { ok: 'Create' });
  const given = Object.entries(typed ?? {}).map(([key, value]) => [key, value.trim()] as const).filter(([, value]) => value);
  if (!given.length || !isTableName(type)) return;
  const answer = await ask(saveRecord, { type, record: Object.fromEntries(given) });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not save it', msg: answer.error });
  await loadList(type);
  neighbours._openEntityPage?.(type, answer.id, answer.record);
}

/** Leads to the import, set to bring in records of this type. */
export async function _etImportInto(type: string): Promise<void> {
  await on.goPanel('upload');
  on.setUploadEntity(type);
}

/** Tries again to open a list that could not be read. */
export async function _etOpenAgain(type: string): Promise<void> {
  await on.goPanel(panelFor(type));
}
