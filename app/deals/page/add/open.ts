import { on } from '#core/page/handlers.ts';

export async function _entityAddOpp(type: string, id: string): Promise<void> {
  await (await import('./dialog.ts')).openAddDeal(type, id);
}

export async function openNewOpportunityModal(): Promise<void> {
  await on._etNewRecord('opportunity');
}
