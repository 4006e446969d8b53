import { ask } from '#core/page/ask.ts';
import { base64Of } from '#core/page/data-address.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { importMembers } from '../../shared/member-routes.ts';
import { _lmRerender, changeBy } from './change.ts';
import { search } from './state.ts';

async function add(ids: string[], title: string, control: HTMLButtonElement | null = null): Promise<void> {
  for (const id of ids) search._lmAdded.add(id);
  const isAdded = await changeBy(control, { add: ids }, { kind: 'success', title });
  if (!isAdded) for (const id of ids) search._lmAdded.delete(id);
}

export async function _lmAdd(id: string): Promise<void> {
  await add([id], 'Added to the list');
}

export async function _lmAddNear(pressed: HTMLButtonElement): Promise<void> {
  const ids = [...document.querySelectorAll<HTMLInputElement>('[name=lmNearPick]:checked')].map(({ value }) => value);
  if (!ids.length) return void showToast({ kind: 'warning', title: 'Check contacts first' });
  await add(ids, `Added ${ids.length} to the list`, pressed);
}

async function importFile(file: File): Promise<void> {
  const answer = await ask(importMembers, { recordId: search._lmState?.recId ?? '', base64: await base64Of(file), filename: file.name });
  if (!answer.ok) throw new Error(answer.error);
  const { added, wanted, newContacts, newCompanies, skipped, unread } = answer;
  const parts = [
    newContacts && `${newContacts} new contacts`,
    newCompanies && `${newCompanies} new companies`,
    skipped && `${skipped} rows skipped`,
    unread && `${counted(unread, 'further row')} not read: one file brings 5,000`,
  ].filter(Boolean);
  const title = `Added ${counted(added, 'member')}${wanted ? ` + ${wanted} to find` : ''}`;
  showToast({ kind: unread ? 'warning' : 'success', title, msg: parts.join(' · ') || 'All were existing contacts.' });
}

/** Puts the people of a spreadsheet on the list. */
export async function _lmFile(input: HTMLInputElement): Promise<void> {
  const [file] = input.files ?? [];
  if (!file) return;
  input.disabled = true;
  try {
    await importFile(file);
    await _lmRerender();
  } catch (error) {
    showToast({ kind: 'error', title: 'Import failed', msg: (error as Error).message });
  } finally {
    Object.assign(input, { disabled: false, value: '' });
  }
}
