import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, icon } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { isPartner } from '../../shared/convert.ts';
import { firstText } from '../../shared/first-text.ts';
import { displayName } from '../../shared/record-name.ts';
import { saveRecord } from '../../shared/record-routes.ts';
import { type Duplicate, preCheck } from '../../shared/review-routes.ts';
import { _customEntityLoad } from '../lists/custom.ts';
import { _customEntityModalClose, typedRecord } from './modal.ts';
import { _customEntityOpenDetail } from './open.ts';
import { pointRefs } from './ref-field.ts';
import { customDefinition, customType, editId, openRecord } from './state.ts';

function collected(): Partial<AnyRecord> {
  const definition = customDefinition();
  const record = typedRecord(definition);
  const id = editId();
  if (id) return { ...record, id };
  // A home goes by its address where nobody gives it another name.
  return definition?.isPlace && !record['name'] ? { ...record, name: firstText(record, 'address', 'property') } : record;
}

/** What can't be checked counts as new. */
async function repeats(type: string, record: Partial<AnyRecord>): Promise<Duplicate[]> {
  const answer = isTableName(type) ? await ask(preCheck, { entityType: type, record }) : undefined;
  return answer?.ok ? answer.duplicates : [];
}

/** A company that becomes a partner takes its people and mail along; a second record of it would stand there without them. */
function companyLine({ id, record }: Duplicate): Html {
  const name = displayName('company', record);
  return html`<br>${name} is on file as a company. ${button({ label: 'Make it a partner', small: true, press: call('_customEntityToPartner', id, name) })}`;
}

function warn(found: readonly Duplicate[], companies: readonly Duplicate[]): void {
  document.getElementById('_ceSaveDupWarn')?.remove();
  const type = customType();
  const named = (one: Duplicate, of: string): string => `${displayName(of, one.record)} (${one.score}%)`;
  const names = [...found.map((one) => named(one, type)), ...companies.map((one) => named(one, 'company'))].join(', ');
  const anyway = button({ label: 'Save anyway', small: true, press: call('_customEntitySaveForce') });
  const warning = html`<p id="_ceSaveDupWarn" role="alert">${icon('warning', 's')}<span><b>Possible duplicates:</b> ${names} — ${anyway}${companies.map(companyLine)}</span></p>`;
  document.getElementById('customEntityModalFields')?.insertAdjacentHTML('beforebegin', warning.text);
}

export async function _customEntityToPartner(companyId: string, name: string): Promise<void> {
  if (await on.convertToPartner(companyId, name)) _customEntityModalClose();
}

/** The form that is being stored: it stands until its references are set, and a second press there would store it again. */
let storing: Element | null = null;

async function store(record: Partial<AnyRecord>): Promise<void> {
  const type = customType();
  const form = document.getElementById('customEntityModal');
  if (form && form === storing) return;
  if (!isTableName(type)) return;
  storing = form;
  const answer = await ask(saveRecord, { type, record, existing: record.id ? true : undefined });
  if (!answer.ok) {
    storing = null;
    return void showToast({ kind: 'error', title: `Save failed: ${answer.error || 'unknown'}` });
  }
  const isOpen = openRecord() !== null;
  const unlinked = record.id ? [] : await pointRefs(type, answer.record, customDefinition()?.fieldTypes);
  _customEntityModalClose();
  const open = !record.id && { actionLabel: 'Open', onclickJs: call('_openEntityPage', type, answer.id) };
  const told = unlinked.length ? ({ kind: 'warning', msg: unlinked.join(' '), duration: 10_000 } as const) : ({ kind: 'success' } as const);
  showToast({ title: 'Saved', ...told, ...open });
  if (isOpen) await _customEntityOpenDetail(answer.record);
  else await _customEntityLoad();
}

/** Stores what the form holds; a new record that may be on file already is shown beside those it repeats first. */
export async function _customEntitySave(): Promise<void> {
  const record = collected();
  if (!record.id) {
    if (!record['name']) return void showToast({ kind: 'warning', title: 'Name is required' });
    const type = customType();
    const [found, companies] = await Promise.all([repeats(type, record), isPartner(type) ? repeats('company', record) : []]);
    if (found.length || companies.length) return warn(found, companies);
  }
  await store(record);
}

/** Stores it whatever it may repeat. */
export async function _customEntitySaveForce(): Promise<void> {
  await store(collected());
}
