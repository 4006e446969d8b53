import { on } from '#core/page/handlers.ts';
import { openRecord } from './state.ts';

/** Draws the fields of the open record anew. */
export async function _customEntityRenderFields(_record?: object | null): Promise<void> {
  await on._zvCardRefresh(['entity_details']);
}

/** Reads and draws the notes of the open record anew. */
export async function _customEntityLoadNotes(_id?: string): Promise<void> {
  await on._zvCardRefresh(['notes']);
}

/** Reads and draws anew whom the open record is shared with. */
export async function _ceDvLoadShared(_record?: object | null): Promise<void> {
  await on._zvCardRefresh(['shared_with']);
}

/** Files the new person of the open form at the open record. */
export function _ceDvNewContactSave(): void {
  document.querySelector<HTMLInputElement>('#ecEmail')?.form?.requestSubmit();
}

/** Opens the form of the open record's fields in their card. */
export async function _ceDvShowEdit(): Promise<void> {
  await on._edtDetailsEdit();
}

export async function _ceDvSaveInline(): Promise<void> {
  await on._edtDetailsSave();
}

/** Files what is in the open record's note box. */
export async function _customEntitySaveNote(): Promise<void> {
  const open = openRecord();
  if (open) await on._entitySaveNote({ ...open, label: String(open.record['name'] ?? open.id) });
}
