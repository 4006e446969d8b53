import { ask } from '#core/page/ask.ts';
import { changedFields } from '#core/page/changed-fields.ts';
import { replaceText, textsBefore } from '#core/page/replace-text.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { field as line, type FieldOptions, select, textArea } from '#core/page/kit/field.ts';
import { _fmtApply, type CardField, typedIn } from '#book/records/shared/card-field.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { _zvRevenueParse } from '#book/records/shared/typed-number.ts';
import { companyCore } from '../../shared/company-core.ts';
import { COMPANY_CORE_FIELDS } from '../../shared/core-fields.ts';

const wide: ReadonlySet<string> = new Set(['companyName', 'companyUrl', 'companyIndustry', 'companyAddress']);

/** The control of one field. A value that isn't among the choices stays one. */
export function _coFieldInput(field: CardField, raw: unknown): Html {
  const value = String(raw ?? '');
  const options: FieldOptions = { label: field.label, name: field.key, value, over: true, full: wide.has(field.key) };
  if (field.type === 'select') {
    const choices = (field.options ?? []).includes(value) ? field.options! : [value, ...(field.options ?? [])];
    return select({ ...options, choices: [...new Set(['', ...choices])].map((one) => ({ value: one, label: one })) });
  }
  if (field.type === 'textarea') {
    const own = { type: 'button', class: 'ai', title: 'Generate a brief with AI', onclick: call('_coAiDescribe') };
    const describe = field.key === 'companyDescription' && html`<button${attributes(own)}>${icon('sparkle', 'xs')}Populate via AI</button>`;
    return textArea({ ...options, rows: 2, ...(describe && { end: describe }) });
  }
  const isAmount = field.format === 'currency' && typeof _zvRevenueParse(raw) === 'number';
  const figures = /^(currency|integer|phoneUS)$/.test(field.format ?? '') || field.key === 'companyZip';
  return line({
    ...options,
    value: isAmount || field.format === 'phoneUS' ? _fmtApply(field.format, raw) : value,
    ...(figures && { more: { class: 'num' } }),
  });
}

export function _coExtraRows(record: Fields): Html | '' {
  return on._cardExtraRows('company', record);
}

export function companyForm(record: Fields): Html {
  return html`<div class="form" id="coDetailsForm">${COMPANY_CORE_FIELDS.map((field) => _coFieldInput(field, record[field.key]))}${_coExtraRows(record)}</div>`;
}

/** Saves what was changed in the form, and only that: a colleague may have changed another field meanwhile. */
export async function _coDetailsSave(): Promise<void> {
  const state = on._entityDetailState;
  const form = document.getElementById('coDetailsForm');
  if (!state || !form) return;
  const changed = changedFields(form);
  const core = COMPANY_CORE_FIELDS.filter(({ key }) => changed.has(key)).map((field) => [
    field.key,
    typedIn(field, changed.get(field.key) ?? ''),
  ]);
  const extra = [...changed]
    .filter(([key]) => !COMPANY_CORE_FIELDS.some((field) => field.key === key))
    .map(([key, text]) => [key, text.trim()]);
  on._cardEditSay('company_details', 'Saving…');
  const sent = { id: state.id, fields: Object.fromEntries(core), extraFields: Object.fromEntries(extra) };
  const answer = await replaceText(textsBefore(form), (before) => ask(companyCore, { ...sent, before }));
  if (!answer.ok) return on._cardEditSay('company_details', answer.error || 'Save failed', true);
  if (on._entityDetailState?.id !== state.id) return;
  on._entityDetailState.record = { ...answer.record };
  on._cardEditShrink(['company_details', 'life_details']);
  // It may have been merged with another meanwhile.
  await (answer.record.id === state.id ? on._entityDetailRefresh() : on._openEntityPage('company', answer.record.id));
}
