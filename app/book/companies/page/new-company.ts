import { on } from '#core/page/handlers.ts';

export async function openNewCompanyModal(): Promise<void> {
  await on._etNewRecord('company');
}
