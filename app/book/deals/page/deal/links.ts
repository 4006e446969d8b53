import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, iconButton, row, tryAgain } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { showToast } from '#core/page/toast.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { type LinkEntry, recordLinks } from '#book/records/shared/link-routes.ts';
import { linkRecords, recordList } from '#book/records/shared/record-routes.ts';
import type { Product } from '../../shared/product.ts';
import { openDeal } from './open-deal.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read. */
    dealLinks?: readonly LinkEntry[];
  }
}

const section = 'opp_linked';

export async function _oppLoadLinks(oppId: string): Promise<void> {
  if (openDeal()?.id === oppId) await on._zvCardRefresh([section]);
}

/** The catalog is the app's own, and stands among no types that users define. */
async function productOptions(): ReturnType<typeof on._etGatherEntityRecordOptions> {
  const answer = await ask(recordList, { type: tableName('product') });
  const products = 'records' in answer ? (answer.records as Product[]) : [];
  return products.flatMap(({ id, name, deleted }) => (name && !deleted ? { type: 'product', id, label: name, group: 'Products' } : []));
}

export async function _oppLinkToRecord(): Promise<void> {
  const deal = openDeal();
  if (!deal) return;
  const [defined, products] = await Promise.all([on._etGatherEntityRecordOptions(), productOptions()]);
  const options = [...products, ...defined.filter(({ type }) => type !== 'product')];
  if (!options.length) return void showToast('No entity records yet — create a partner/product/job record first.');
  const line = 'Pick a partner, product, job, or any entity record to link to this deal.';
  on._etShowPickerModal('Link this opportunity', line, options, async ({ type, id, label }) => {
    const answer = await ask(linkRecords, { type: tableName(type), action: 'link', fromId: deal.id, toId: id });
    if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not link', msg: answer.error });
    showToast({ kind: 'success', title: `Linked to ${label}` });
    if (openDeal()?.id === deal.id) await on._zvCardRefresh([section, 'battle_cards', 'pricing_metrics']);
  });
}

export async function _oppUnlink(recordId: string): Promise<void> {
  const deal = openDeal();
  if (!deal) return;
  const answer = await ask(linkRecords, { type: 'opportunity', action: 'unlink', fromId: deal.id, toId: recordId });
  if (!answer.ok) showToast({ kind: 'error', title: 'Could not unlink', msg: answer.error });
  // A deal that is taken off its account or its person loses their names too.
  await on.loadEntity('opportunity', deal.id);
}

function linkRow({ entityId, entityType, entityLabel, name, record }: LinkEntry, isReadOnly: boolean): Html {
  return row({
    title: name || entityId,
    detail: entityLabel || entityType || 'record',
    press: call('_ceOpenLinkedRecord', entityType, entityId, firstText(record, 'email')),
    ...(!isReadOnly && { actions: iconButton({ label: 'Unlink', icon: 'close', small: true, press: call('_oppUnlink', entityId) }) }),
  });
}

registerSection({
  type: section,
  label: 'Linked records',
  desc: 'The partners, products and other records that the deal is linked to',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 3 },
  fits: ['opportunity'],
  tables: ['company', 'contact', 'partner', 'product'],
  async loadEntity({ id }) {
    const answer = await ask(recordLinks, { id });
    return answer.ok ? { dealLinks: answer.links } : {};
  },
  count: ({ dealLinks }) => dealLinks?.length || undefined,
  headerActions: (context) =>
    on._isMirror(context) ? '' : iconButton({ label: 'Link a record', icon: 'plus', small: true, press: call('_oppLinkToRecord') }),
  renderEntity(context) {
    const { dealLinks, id } = context;
    if (!dealLinks) return empty({ text: 'Error loading.', action: tryAgain(call('_oppLoadLinks', id)), alert: true });
    if (!dealLinks.length) return empty({ text: 'Not linked to anything yet.' });
    return html`${dealLinks.map((link) => linkRow(link, on._isMirror(context)))}`;
  },
});
