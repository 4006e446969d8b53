// The ways into the builder. The rest of it comes with the first opening.
import { loader } from '#core/page/handlers.ts';
import type { Opening } from './open.ts';

export { _roomTabStatus, _zvZLAcctSeen } from './launch/account-button.ts';

const builder = loader(() => import('./builder.ts'));

/** Settles once the form is drawn and its draft is looked for; what goes wrong is thrown as a sentence. */
export async function _roomOpen(entityId: string, entityType: string = 'company', options: Opening = {}): Promise<void> {
  await (await builder()).open(entityId, entityType || 'company', options);
}

export function _rbDraftFlush(): void {
  builder.loaded?.flush();
}

const addData = loader(() => import('./add-data/index.ts'));

/** Opens the form in which data is put on a record; `editId` is a component to edit. `closed` is called once it is gone. */
export async function openAddData(
  entityType: string,
  entityId: string,
  entityName: string = '',
  editId: string = '',
  closed?: () => unknown,
): Promise<void> {
  await (await addData()).open(entityType, entityId, entityName, editId, closed);
}

/** Walks through launching a customer's zone, for this account or for one that is picked on the way. */
export async function _zvZoneLaunch(companyId: string = ''): Promise<void> {
  await (await builder())._zvZoneLaunch(companyId);
}
