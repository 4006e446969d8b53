import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { replaceText, textsBefore } from '#core/page/replace-text.ts';
import { showToast } from '#core/page/toast.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { _ddState } from '../state.ts';

type Changes = Partial<AnyRecord> & { id: string };

/** Stores the changed fields of a record and says so; `done` is given the record as it is stored now. */
export async function _ddSaveRecord(
  type: string,
  record: Changes,
  done?: (stored: AnyRecord) => unknown,
  always?: () => unknown,
  textsThen?: ReturnType<typeof textsBefore>,
): Promise<void> {
  const sent = { type: type as TableName, record, existing: true } as const;
  const answer = await replaceText(textsThen, (before) => ask(saveRecord, { ...sent, before }));
  if (answer.ok) {
    showToast({ kind: 'success', title: 'Saved' });
    done?.(answer.record);
  } else showToast({ kind: 'error', title: answer.error || 'Save failed' });
  always?.();
}

type Typed = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** What was changed in an editor whose controls carry their field in `attribute`. */
function changesIn(editor: Element, attribute: string): Record<string, string> {
  const controls = [...editor.querySelectorAll<Typed>(`[${attribute}]`)];
  const changed = controls.filter((control) => !(control instanceof HTMLSelectElement) && control.value !== control.defaultValue);
  return Object.fromEntries(changed.map((control) => [control.getAttribute(attribute) ?? '', control.value.trim()]));
}

/** Saves the changed fields of an editor while its button says so. */
export function saveEditor(
  button: HTMLButtonElement,
  { editorId, attribute, type, id }: { editorId: string; attribute: string; type: string; id: string },
  done: (stored: AnyRecord) => unknown,
): Promise<void> | undefined {
  const editor = document.getElementById(editorId);
  if (!editor || !id) return undefined;
  const textsThen = textsBefore(editor, attribute);
  return _ddSaveRecord(type, { ...changesIn(editor, attribute), id }, done, atWork(button, 'Saving…'), textsThen);
}

/** The account of the chosen record, which mail is filed under; empty for a record without one. */
export function accountHere(): string {
  const { entityType, companyId = '', record } = _ddState;
  return entityType === 'company' ? companyId : String(record?.['companyId'] ?? '');
}

/** How what is filed on the chosen record names it, and its account. */
export function filedHere(): { entityType: string; entityId: string; companyId?: string } {
  const { entityType, companyId: entityId = '' } = _ddState;
  const account = accountHere();
  return { entityType, entityId, ...(account && { companyId: account }) };
}
