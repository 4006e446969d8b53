import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { isProtected, labelOf } from '../../shared/columns.ts';
import { displayName } from '../../shared/record-name.ts';
import { typeList } from '../../shared/type-routes.ts';
import { scoreTone } from '../cells/default-formatters.ts';
import { tinted } from '../cells/marks.ts';
import { _edtDefByType } from '../types.ts';

/** These have a details card of their own, and a shared view shows the account in its own way. */
const elsewhere: ReadonlySet<string> = new Set(['company', 'contact', 'opportunity', 'shared_room']);

/** One field with its label; nothing for one that is empty or holds more than a plain value. */
export function fieldCell(key: string, value: unknown): Html | undefined {
  if (value === null || value === undefined || value === '' || typeof value === 'object') return undefined;
  const score = key.toLowerCase() === 'leadscore' ? Number(value) : NaN;
  const shown = Number.isFinite(score) ? tinted(`${score}/100`, scoreTone(score)) : value;
  return html`<div><dt>${labelOf(key)}</dt><dd>${shown}</dd></div>`;
}

/** Offers a record to a colleague. */
export function _accountShare(type: string, id: string, name: string): void {
  void on.openShareAccountModal(type, id, name);
}

function actions({ type, id, record }: CardContext): Html {
  const own = on._edtEventHeaderBtns?.(record);
  const name = displayName(type, record).replaceAll('"', '');
  const share = button({
    label: '↗ Share Account',
    small: true,
    press: call('_accountShare', type, record.id || id, name),
    more: { title: 'Share this record with a teammate' },
  });
  return html`${own}${share}
    ${button({ label: 'Edit', small: true, press: call('_edtDetailsEdit'), more: { title: 'Edit details' } })}
    ${button({ label: 'Fields', small: true, press: call('_ceDvManageFieldsFromEngine'), more: { title: 'Add or hide fields' } })}`;
}

registerSection({
  type: 'account',
  label: 'All fields',
  desc: 'The plain fields of the record, side by side',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  async loadEntity({ type }) {
    if (elsewhere.has(type)) return {};
    const answer = await ask(typeList, {});
    const entityDef = (answer.ok && answer.types[type]) || null;
    _edtDefByType[type] = entityDef;
    return { entityDef };
  },
  headerActions(context) {
    const isRead = context.mode === 'room' || on._isMirror(context) || on._edtEdit;
    return isRead || elsewhere.has(context.type) ? '' : actions(context);
  },
  renderEntity({ type, record }) {
    if (elsewhere.has(type)) return '';
    const isText = (key: string): boolean => !isProtected(key) && !String(record[key]).startsWith('data:');
    const cells = on._entityExtraKeys(type, record).flatMap((key) => (isText(key) && fieldCell(key, record[key])) || []);
    return cells.length ? html`<dl class="field-grid">${cells}</dl>` : '';
  },
});
