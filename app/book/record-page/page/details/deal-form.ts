import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field, select } from '#core/page/kit/field.ts';
import type { CardContext } from '#core/page/sections.ts';
import { isRefType } from '#book/records/shared/ref-routes.ts';
import { type CoreField, coreFields, coreValue } from '../core/core-types.ts';
import { choicesOf } from '../../shared/field-choices.ts';
import { moneyText } from '../fields/stored.ts';
import { refCell } from './form.ts';

const section = 'opportunity_details';
const wide: ReadonlySet<string> = new Set(['contactEmail', 'nextStep']);

function cell({ key, label, type = 'text' }: CoreField, context: CardContext): Html {
  if (isRefType(type)) return refCell(key, type, context, label);
  const value = String(coreValue(context.record, { key, label }) ?? '');
  const options = { label, name: key, value, over: true, full: wide.has(key) };
  const choices = choicesOf('opportunity', key, value);
  if (choices) return select({ ...options, choices: choices.map((one) => ({ value: one, label: one || 'None' })) });
  if (type === 'date' && /^(\d{4}-\d\d-\d\d)?$/.test(value)) return field({ ...options, type: 'date' });
  if (type === 'currency') return field({ ...options, value: moneyText(value), more: { class: 'num' } });
  return field({ ...options, ...(key === 'owner' && { more: { list: 'ownerNames' } }) });
}

/** The fields of a deal to type in. */
export function dealForm(context: CardContext): Html {
  const { record } = context;
  return html`<div class="form" id="edtForm">${field({ label: 'Name', name: 'name', value: String(record['name'] ?? ''), over: true, full: true })}
    ${coreFields('opportunity').map((one) => cell(one, context))}${on._cardExtraRows('opportunity', record)}<datalist id="ownerNames"></datalist></div>`;
}

/** Opens the form of the open deal, or leaves it. */
export async function toggleOppDetailEdit(open: boolean): Promise<void> {
  if (open) on._cardEditExpand([section]);
  else on._cardEditShrink([section]);
  await on._entityDetailRefresh();
  if (open) on._fillOwnerDatalist();
  else on._oppFormLeft();
}
