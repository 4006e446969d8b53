import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { oneRecord } from '../../shared/record-routes.ts';
import { _entityFullRows } from '../grid/state.ts';
import { _edtDefByType, readTypes } from '../types.ts';

async function read(type: string, id: string): Promise<AnyRecord | undefined> {
  const answer = isTableName(type) ? await ask(oneRecord, { type, id }) : undefined;
  return answer?.ok ? answer.record : undefined;
}

async function takenByAnotherWindow(id: string): Promise<boolean> {
  const message = { kind: 'company', id } as const;
  return Boolean((await on._zvRouteOpen(message)) || on._zvHandOff(message));
}

/** Opens the page of an account: of a company, else of the partner or the record of a user’s own type with that id. */
export async function openCompanyById(companyId: string): Promise<void> {
  const id = String(companyId);
  if (await takenByAnotherWindow(id)) return;
  const company = _entityFullRows['company']?.find((row) => row.id === id || row['companyId'] === id) ?? (await read('company', id));
  if (company) return on._openEntityPage('company', company.id || id);
  if (!Object.keys(_edtDefByType).length) await readTypes();
  // Partners are accounts too, whether or not a definition of theirs was ever made.
  for (const type of new Set(['partner', ...Object.keys(_edtDefByType)])) {
    const record = await read(type, id);
    if (record) return on._openEntityPage(type, id, record);
  }
}
