import { on } from '#core/page/handlers.ts';

/** The id of the account whose page is on screen; empty while none is. */
export const _zvCurCompanyId = (): string => on.currentCompany?.companyId ?? '';
