import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { goCustomEntity } from '../lists/panels.ts';
import { customDefinition, customType } from './state.ts';

/** Opens a record of the type on screen on its page. */
export async function _customEntityOpenDetail(record: AnyRecord | null | undefined): Promise<void> {
  if (record) await on._openEntityPage(customType(), record.id, record);
}

/** Opens the page of a record that another names; a person may be known by their address alone. */
export async function _ceOpenLinkedRecord(type: string, id: string, email = ''): Promise<void> {
  if (id) await on._openEntityPage(type, id);
  else if (email) on.drillIntoContactByEmail(email);
}

export async function _customEntityBackToList(): Promise<void> {
  await goCustomEntity(customType());
}

/** Opens the definition of the type that the pressed button names, else of the one on screen. */
export function _ceEditTypeClick(pressed?: HTMLElement | null): void {
  const type = pressed?.dataset['etType'] || customType() || customDefinition()?.type;
  if (type) void on._etEditType(type);
  else showToast({ kind: 'error', title: 'No entity type in view', msg: 'Open a record type from the nav first.' });
}
