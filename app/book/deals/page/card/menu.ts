import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { openMenu, type MenuEntry } from '#core/page/kit/menu.ts';
import { showConfirm } from '#core/page/questions.ts';
import { isTableName } from '#core/shared/records.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { linkRecords, oneRecord } from '#book/records/shared/record-routes.ts';
import { singularInSentence } from '#book/records/shared/type-label.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { endContract } from '../../shared/deal-routes.ts';
import { isWon } from '../../shared/stages.ts';

/** Ends the contract of a won deal, which is how an account's leaving is recorded. */
export async function _oppEndContract(oppId: string, name: string): Promise<void> {
  const consequence =
    'The deal stays Closed Won (the win happened), but its ARR is removed from the account rollup from now on, and the pending renewal opportunity is closed. This is how churn gets recorded.';
  if (!(await showConfirm(`End the contract on “${name}”?`, [consequence], 'End contract'))) return;
  const answer = await ask(endContract, { action: 'cancel-contract', oppId, endDate: _zvTodayLocal() });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not end contract', msg: answer.error || 'failed' });
  const renewal = answer.renewalClosed ? ' Pending renewal closed.' : '';
  on.showToast({ kind: 'success', title: 'Contract ended', msg: `${name} — ARR removed from the rollup.${renewal}` });
  await on._entityDetailRefresh();
}

async function takeOff(type: string, id: string, deal: Opportunity): Promise<void> {
  if (!isTableName(type)) return;
  const answer = await ask(linkRecords, { type, action: 'unlink', fromId: id, toId: deal.id });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Could not take it off', msg: answer.error });
  await on._entityDetailRefresh();
  // An account has the deals of its people, too.
  const listed = answer.ok && type === 'company' && (await ask(recordDeals, { id, type }));
  if (listed && listed.ok && listed.links.some(({ entityId }) => entityId === deal.id))
    on.showToast({
      kind: 'info',
      title: 'It still shows here',
      msg: `${deal.contactName || 'Its contact'} is at this company. Name another company or contact on the deal.`,
    });
}

export function contractActions(deal: Opportunity): MenuEntry[] {
  const end = (): Promise<void> => _oppEndContract(deal.id, deal.name ?? '');
  return isWon(deal) && !deal.contractEndDate ? [{ label: 'End the contract', icon: 'contract', run: end }] : [];
}

/** What can be done with a deal of the open record. */
export async function _entityOppMenu(button: Element, dealId: string): Promise<void> {
  const page = on._entityDetailState;
  const answer = await ask(oneRecord, { type: 'opportunity', id: dealId });
  if (!page || !answer.ok || !button.isConnected) return;
  const deal = answer.record as Opportunity;
  const name = deal.name ?? '';
  on._oppShareCache = { [dealId]: deal };
  openMenu(
    button,
    [
      { label: 'Open', icon: 'handshake', run: () => on._entityOpenLinked('opportunity', dealId) },
      { label: 'Edit here', icon: 'pencil', run: () => on._oppEditInline(dealId) },
      { label: 'Deal rating', icon: 'gauge', run: () => on._oppDealModal(dealId) },
      { label: 'Share into the shared view', icon: 'share', run: () => on._shareEntityOpp(dealId) },
      ...contractActions(deal),
      'line',
      {
        label: `Take off this ${singularInSentence(page.type, on._edtDef(page.type))}`,
        icon: 'unlink',
        run: () => takeOff(page.type, page.id, deal),
      },
      { label: 'Delete', icon: 'trash', danger: true, run: () => on.deleteOpportunity(dealId, name) },
    ],
    name,
  );
}

export function _roomOppAdd(roomId: string): void {
  on._roomAddOpp(roomId);
}
