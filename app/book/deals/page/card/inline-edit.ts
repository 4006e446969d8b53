import { ask } from '#core/page/ask.ts';
import { changedFields } from '#core/page/changed-fields.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, select } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { keepPlace } from '#core/page/stay-in-place.ts';
import { updateDeal } from '../../shared/deal-routes.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { isClosing, OPP_STAGES, stageName } from '../../shared/stages.ts';
import { removeDeal } from '../deal/open-deal.ts';

/** The deal whose row is a form; one at a time. */
export let _oppEditingId = '';

export function _oppField(key: string, label: string, value: unknown, type = 'text'): Html {
  const options = {
    label,
    name: key,
    value: String(value ?? ''),
    over: true,
    full: /^(name|notes)$/.test(key),
    more: { 'data-opp-field': key },
  };
  // A stage that another system named stays among the choices.
  if (type === 'select') return select({ ...options, disabled: isClosing(value), choices: [...new Set([...OPP_STAGES, options.value])] });
  return field({ ...options, type: type === 'date' && /^(\d{4}-\d\d-\d\d)?$/.test(options.value) ? 'date' : 'text' });
}

export function inlineForm(deal: Opportunity): Html {
  return html`<div class="form editing" data-opp-id="${deal.id}" onkeydown="${call('_oppInlineKey', event, deal.id)}">
    ${_oppField('name', 'Name', deal.name)}${_oppField('amount', 'Amount', deal.amount)}${_oppField('stage', 'Stage', stageName(deal), 'select')}
    ${_oppField('closeDate', 'Close date', deal.closeDate, 'date')}${_oppField('product', 'Product', deal.product)}${_oppField('notes', 'Notes', deal.notes)}
    <p class="form-ways">${button({ label: 'Delete', small: true, kind: 'danger', press: call('deleteOppInline', deal.id) })}
      <span class="late sm grow" role="alert"></span>${button({ label: 'Cancel', small: true, press: call('_oppEditInline', '') })}
      ${button({ label: 'Save', small: true, kind: 'line', press: call('saveOppInline', deal.id) })}</p>
  </div>`;
}

const openForm = (): HTMLElement | null => document.querySelector('.form[data-opp-id]');

/** Turns a deal's row into its form; an empty id leaves the form. */
export async function _oppEditInline(oppId: string): Promise<void> {
  openForm()?.classList.remove('editing');
  _oppEditingId = oppId;
  await loadCompanyOpportunities();
  _oppEditingId = '';
  openForm()?.querySelector('input')?.focus();
}

/** Enter saves the form from any of its lines; Escape leaves one in which nothing was changed. */
export function _oppInlineKey(press: KeyboardEvent, oppId: string): void {
  if (!(press.target instanceof HTMLInputElement)) return;
  if (press.key === 'Enter') void saveOppInline(oppId);
  else if (press.key === 'Escape' && !changedFields(press.currentTarget as Element).size) void _oppEditInline('');
  else return;
  press.preventDefault();
  keepPlace();
}

/** Lists the deals of the open account or person again. */
export async function loadCompanyOpportunities(): Promise<void> {
  await on._zvCardRefresh(['opportunities']);
}
export { loadCompanyOpportunities as loadContactOpportunities };

/** Sends what was changed, and only that: another window may have changed the rest. */
export async function saveOppInline(oppId: string): Promise<void> {
  const form = openForm();
  if (!form) return;
  const { stage, ...updates } = Object.fromEntries(changedFields(form));
  const reason = stage && isClosing(stage) ? await on._oppReasonAsk(stage) : '';
  if (reason === null) return;
  const moved = stage && { stage, ...on._oppReasonFields(stage, reason) };
  const answer = await ask(updateDeal, { action: 'update', oppId, updates: { ...updates, ...moved } });
  if (!answer.ok) return form.querySelector('[role=alert]')?.replaceChildren(answer.error);
  await _oppEditInline('');
  if (answer.closedWon) await on._productLinkModal(answer);
}

export async function deleteOppInline(oppId: string): Promise<void> {
  const name = openForm()?.querySelector<HTMLInputElement>('[name=name]')?.defaultValue;
  if ((await showConfirm('Delete this opportunity?', [name, on._rsDeletionNote?.()], 'Delete')) && (await removeDeal(oppId)))
    await _oppEditInline('');
}

export async function deleteOpportunity(oppId: string, name = ''): Promise<void> {
  const lines = [name, 'This cannot be undone.', on._rsDeletionNote?.()];
  if ((await showConfirm('Delete opportunity?', lines, 'Delete')) && (await removeDeal(oppId))) await loadCompanyOpportunities();
}
