import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, iconButton, row, tryAgain } from '#core/page/kit.ts';
import { localDayOf } from '../../shared/calendar-day.ts';
import { firstText } from '../../shared/first-text.ts';
import { type LinkEntry, recordLinks } from '../../shared/link-routes.ts';
import { factsLine } from '../related/columns.ts';
import { _edtDef } from '../types.ts';
import { recordOnPage } from './state.ts';

function linkedRow({ entityType, entityId, name, record }: LinkEntry): Html {
  // On the account's own page its name tells nothing.
  const page = recordOnPage()?.id ?? '';
  const told = firstText(record, ...(record['companyId'] === page ? [] : ['company']), 'email', 'stage', 'status');
  return row({
    title: html`<span class="cut">${name}</span>`,
    detail: html`<span class="cut">${told || factsLine(entityType, record, page)}</span>`,
    press: call('_ceOpenLinkedRecord', entityType, entityId, firstText(record, 'email')),
    actions: iconButton({ label: 'Unlink', icon: 'close', small: true, press: call('_customEntityUnlink', entityId) }),
  });
}

/** Records whose day is the first that their type tells of them, such as practices and races, stand in the order of their days. */
function dayOf({ entityType, record }: LinkEntry): string {
  const { fields = [], fieldTypes = {} } = _edtDef(entityType) ?? {};
  const first = fields.find((field) => field !== 'name') ?? '';
  return fieldTypes[first] === 'date' ? localDayOf(firstText(record, first)) : '';
}

export function linkedRows(links: readonly LinkEntry[], targetType: string): Html {
  const inOrder = (a: LinkEntry, b: LinkEntry): number =>
    dayOf(a).localeCompare(dayOf(b)) || a.name.localeCompare(b.name, undefined, { numeric: true });
  const linked = links.filter(({ entityType }) => entityType === targetType).toSorted(inOrder);
  return linked.length ? html`${linked.map(linkedRow)}` : empty({ text: 'None linked yet.' });
}

/** Fills a place with the records of one type that are linked to a record. */
export async function _ceDvLoadByType(recordId: string, targetType: string, containerId: string): Promise<void> {
  const place = document.getElementById(containerId);
  if (!place) return;
  const answer = await ask(recordLinks, { id: recordId });
  place.innerHTML = (
    answer.ok
      ? linkedRows(answer.links, targetType)
      : empty({ text: 'Error loading.', action: tryAgain(call('_ceDvLoadByType', recordId, targetType, containerId)), alert: true })
  ).text;
}
