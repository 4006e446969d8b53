/** Records that are linked to the chosen one, and the picker of partners. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, row, partHead, tryAgain } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { showToast } from '#core/page/toast.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { linkRecords, recordList } from '#book/records/shared/record-routes.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { type LinkEntry, recordLinks } from '#book/records/shared/link-routes.ts';
import { _ddState } from '../state.ts';
import { fill, showAgain } from './place.ts';
import { must, type DeepDiveSection } from './section.ts';

function linksHtml(links: readonly LinkEntry[]): Html {
  const one = ({ entityType, entityId, entityLabel, name }: LinkEntry): Html =>
    row({ title: name || entityLabel, detail: entityLabel, press: call('_entityOpenLinked', entityType, entityId) });
  return html`${partHead({ title: 'Linked records', count: links.length })}${links.length ? lateRows(links, one, 20) : empty({ text: 'Nothing is linked yet.' })}`;
}

const linkedId = (item: AnyRecord): string => firstText(item, 'entityId') || firstText((item['record'] ?? {}) as object, 'id');

/** Offers the partners that are not linked yet. */
export async function _ddLinkPicker(): Promise<void> {
  const { companyId } = _ddState;
  fill('ddCol4', empty({ text: 'Loading partners…' }));
  const answer = await ask(recordList, { type: tableName('partner') });
  if (companyId !== _ddState.companyId || _ddState.section !== 'linked') return;
  if (!('records' in answer))
    return void fill('ddCol4', empty({ text: answer.error, action: tryAgain(call('_ddLinkPicker')), alert: true }));
  const linked = new Set(_ddState.items.map(linkedId));
  const free = answer.records
    .filter((partner) => !linked.has(partner.id) && !isUnderReview(partner))
    .map((partner) => ({ id: partner.id, name: firstText(partner, 'name', 'companyName', 'partnerName') || 'Partner' }))
    .toSorted((a, b) => a.name.localeCompare(b.name));
  const one = ({ id, name }: (typeof free)[number]): Html =>
    row({ title: name, actions: button({ label: 'Link', small: true, kind: 'line', press: call('_ddLinkDo', id, element) }) });
  const none = 'No partners available to link. Create partner records first, then link them here.';
  fill('ddCol4', html`${partHead({ title: 'Link a partner' })}${free.length ? lateRows(free, one, 20) : empty({ text: none })}`);
}

export async function _ddLinkDo(partnerId: string, pressed: HTMLButtonElement): Promise<void> {
  const { entityType, companyId: fromId = '' } = _ddState;
  const done = atWork(pressed, '…');
  const answer = await ask(linkRecords, { type: tableName(entityType), action: 'link', fromId, toId: partnerId });
  done();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Link failed', msg: answer.error });
  showToast({ kind: 'success', title: 'Linked' });
  if (_ddState.companyId !== fromId) return;
  pressed.closest('.li')?.remove();
  await showAgain('linked');
}

export const links: DeepDiveSection = {
  key: 'linked',
  label: 'Linked records',
  cards: ['related_records'],
  tools: () => [button({ label: '+ Link a partner', small: true, kind: 'line', press: call('_ddLinkPicker') })],
  async load({ id }) {
    const found = must(await ask(recordLinks, { id })).links;
    return () => {
      _ddState.items = found as unknown as AnyRecord[];
      return linksHtml(found);
    };
  },
};
