import { on } from '#core/page/handlers.ts';

/** Puts people on a record: such as are on file, or somebody new. */
export async function _entityAddContact(type: string, id: string): Promise<void> {
  await (await import('./dialog.ts')).openAddContact(type, id);
}

export async function _coAddContact(): Promise<void> {
  const page = on._entityDetailState;
  if (page?.type === 'company') return _entityAddContact('company', page.id);
  on.showToast({ kind: 'info', title: 'Open an account first', msg: 'This adds a contact to the account you are viewing.' });
}
