/** Puts people on a record: such as are on file, or somebody new. */
export async function _entityAddContact(type: string, id: string): Promise<void> {
  await (await import('./dialog.ts')).openAddContact(type, id);
}
