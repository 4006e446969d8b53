import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { isTableName } from '#core/shared/records.ts';
import { gridRows } from '../../shared/grid-rows.ts';
import { _fmKindOf } from './declared.ts';

const mostOffered = 50;
let lists = 0;

/** What an input needs to offer the labels in use; nothing where its field holds no labels. */
export function _fmLabelInput(type: string, field: string): { onfocus?: unknown } {
  return _fmKindOf(type, field) === 'pill' ? { onfocus: call('_fmOfferLabels', element, type, field) } : {};
}

/** Offers the labels that the type's records have in this field, the most used first: one that is misspelt would be a new label. */
export async function _fmOfferLabels(input: HTMLInputElement, type: string, field: string): Promise<void> {
  if (input.list || !isTableName(type)) return;
  const list = Object.assign(document.createElement('datalist'), { id: `labelsInUse${++lists}` });
  input.after(list);
  input.setAttribute('list', list.id);
  const answer = await ask(gridRows, { type, fields: JSON.stringify([field]) });
  // It is asked for again when the field is entered the next time.
  if (!answer.ok) return list.remove();
  const labels = answer.rows.map(([, label]) => String(label ?? '').trim()).filter(Boolean);
  const inUse = [...Map.groupBy(labels, (label) => label)].toSorted(([, some], [, others]) => others.length - some.length);
  list.innerHTML = html`${inUse.slice(0, mostOffered).map(([label]) => html`<option value="${label}"></option>`)}`.text;
}
