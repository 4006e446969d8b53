import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { createDeal, deleteDeal, type DealFields } from '../../shared/deal-routes.ts';
import type { Opportunity } from '../../shared/opportunity.ts';

/** The deal whose page is open. */
export function openDeal(): Opportunity | null {
  const page = on._entityDetailState;
  return page?.type === 'opportunity' ? (page.record as Opportunity) : null;
}

/** Opens the page of a deal, or reads it again where it is open. */
export async function drillIntoOppDetail(id: string): Promise<void> {
  const isShown = openDeal()?.id === id && on._entityDetailState?.mountEl?.checkVisibility();
  await (isShown ? on._entityReloadRecord() : on._openEntityPage('opportunity', id));
}

const unnamed = 'New Opportunity';
/** The deal that was begun last, until its form is left. */
let begun = '';

/** Makes an empty deal and opens it with its form showing. */
async function startDeal(fields: DealFields): Promise<void> {
  const answer = await ask(createDeal, { action: 'create', opp: { name: unnamed, stage: 'Prospecting', ...fields } });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not add the opportunity', msg: answer.error });
  await on._openEntityPage('opportunity', answer.id, { ...answer.opp });
  if (openDeal()?.id !== answer.id) return;
  begun = answer.id;
  await on.toggleOppDetailEdit(true);
}

/** Whoever cancels the form of a deal just begun may have pressed by mistake, and it counts on the board already. */
export function _oppFormLeft(): void {
  const deal = openDeal();
  const isEmpty = deal?.id === begun && deal.name === unnamed;
  begun = '';
  if (!deal || !isEmpty) return;
  const remove = { label: 'Delete it', js: call('_oppDropBegun', deal.id) };
  showToast({ kind: 'info', title: `“${unnamed}” stays among your deals`, actions: [remove] });
}

export async function _oppDropBegun(id: string): Promise<void> {
  if ((await removeDeal(id)) && openDeal()?.id === id) on._edGoBack();
}

export function createOppFromList(): Promise<void> {
  return startDeal({});
}

export async function addNewCompanyOpp(): Promise<void> {
  const page = on._entityDetailState;
  if (page?.type === 'company') await startDeal({ companyId: page.id, url: firstText(page.record, 'companyUrl', 'url') });
}

/** True once it is gone. */
export async function removeDeal(oppId: string): Promise<boolean> {
  const answer = await ask(deleteDeal, { action: 'delete', oppId });
  if (answer.ok) on._pruneRecentlyViewed('opportunity', [oppId]);
  else showToast({ kind: 'error', title: 'Could not delete the opportunity', msg: answer.error });
  return answer.ok;
}

export async function oppBackToCompany(deal: Pick<Opportunity, 'companyId' | 'partnerId'> = openDeal() ?? {}): Promise<void> {
  const accountId = deal.companyId || deal.partnerId;
  await (accountId ? on.openCompanyById(accountId) : on.goPanel('companies'));
}

export async function deleteOppDetail(): Promise<void> {
  const deal = openDeal();
  const lines = [deal?.name, on._rsDeletionNote?.()];
  if (deal && (await showConfirm('Delete this opportunity?', lines, 'Delete')) && (await removeDeal(deal.id))) await oppBackToCompany(deal);
}
