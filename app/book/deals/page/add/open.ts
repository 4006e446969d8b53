export async function _entityAddOpp(type: string, id: string): Promise<void> {
  await (await import('./dialog.ts')).openAddDeal(type, id);
}

export async function openNewOpportunityModal(): Promise<void> {
  await (await import('./dialog.ts')).openNewDeal();
}
