import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { refSearch } from '#book/records/shared/ref-routes.ts';
import { accountTypes } from '#book/search/shared/record-search.ts';

type Told = Partial<AnyRecord>;

/** The account that a reference means, a company or a partner: the one of its id, else the one of its very name. */
export async function _resolveCompanyRef(reference: Told): Promise<Told | undefined> {
  const [id, name] = [firstText(reference, 'companyId', 'id'), firstText(reference, 'name', 'companyName')];
  for (const type of id ? (['company', 'partner'] as const) : []) {
    const stored = await ask(oneRecord, { type, id });
    if (stored.ok) return stored.record;
  }
  const found = name ? await ask(refSearch, { types: accountTypes, q: name }) : undefined;
  const hit = found?.ok ? found.results.find((one) => comparableName(one.name) === comparableName(name)) : undefined;
  return hit && { id: hit.id, name: hit.name };
}

/** Opens the page of a person or an account as a list or a chip tells of them: what it tells shows at once. */
export async function openEntity(type: string, given: Told | string): Promise<void> {
  const told = typeof given === 'string' ? (JSON.parse(given) as Told) : given;
  if (type !== 'company') {
    const id = firstText(told, 'contactId', 'id', 'email');
    if (id) await on._openEntityPage(type, id, told);
    return;
  }
  const account = await _resolveCompanyRef(told);
  if (account?.id) await on._openEntityPage(type, account.id, account);
  else on.showToast({ kind: 'info', title: `${firstText(told, 'name', 'url') || 'That company'} is not on file` });
}

/** Leaves a contact for their company, else for the list of companies. */
export async function drillBack(): Promise<void> {
  const contact = on._entityDetailState?.record ?? {};
  if (firstText(contact, 'partnerId') && !firstText(contact, 'companyId')) return on.openCompanyById(firstText(contact, 'partnerId'));
  const account = await _resolveCompanyRef({ companyId: firstText(contact, 'companyId'), name: firstText(contact, 'company') });
  await (account?.id ? on._openEntityPage('company', account.id, account) : on.showView('companies'));
}
