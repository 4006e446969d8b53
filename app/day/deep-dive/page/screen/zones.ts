/** The live pages of the record for people outside, and what its readers did there. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, row, partHead, tryAgain } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { roomInbox, verbOf, type ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import type { ZoneRow } from '#zones/hub/shared/zone.ts';
import { _ddState } from '../state.ts';
import { widenForZone } from './columns.ts';
import { fill } from './place.ts';
import { must, type DeepDiveSection } from './section.ts';

function zoneHtml({ id, title, entityName, url, lastViewAt }: ZoneRow): Html {
  const seen = lastViewAt ? `Last opened ${nearDay(lastViewAt)}` : 'Not opened yet';
  const open = url && html`<a class="btn small" href="${url}" target="_blank" rel="noopener">Open ↗</a>`;
  return html`${row({ title: title || entityName || 'Zone', detail: seen, ...(open && { actions: open }) })}<p class="dd-line muted" data-zone="${id}" id="ddZoneViews"></p>`;
}

/** Says how often a zone was opened, and how much happened in it. */
export async function _ddZoneViewCount(roomId: string): Promise<void> {
  const answer = await ask(roomInbox, { roomId });
  const line = document.getElementById('ddZoneViews');
  if (!answer.ok || line?.dataset['zone'] !== roomId) return;
  const all = (answer.items ?? []).filter((item) => !item.roomId || item.roomId === roomId);
  line.textContent = `· ${counted(all.filter(({ kind }) => kind === 'view').length, 'open')} · ${counted(all.length, 'event')}`;
}

/** Opens the editor of the record's zone in the fourth column; a record without one gets a new one. */
export async function _ddZoneEdit(): Promise<void> {
  const { companyId = '', entityType } = _ddState;
  fill('ddCol4', empty({ text: 'Opening the zone editor…' }));
  widenForZone(true);
  try {
    await on._roomOpen(companyId, entityType, { inline: true, mount: 'ddCol4' });
  } catch (error) {
    const why = error instanceof Error ? error.message : String(error);
    fill('ddCol4', empty({ text: `Could not open the editor — ${why}`, action: tryAgain(call('_ddZoneEdit')), alert: true }));
  }
}

export const zone: DeepDiveSection = {
  key: 'zone',
  label: 'Zone',
  tools: () => [button({ label: 'Edit zone', small: true, kind: 'line', press: call('_ddZoneEdit') })],
  async load({ type, id }) {
    const zones = await on._zoneResolveForEntity(type, id);
    return () => {
      const [first] = zones;
      if (first) queueMicrotask(() => void _ddZoneViewCount(first.id));
      if (type === 'company') queueMicrotask(() => void fillAccountZones(id));
      const make = button({ label: 'Make one', small: true, press: call('_ddZoneEdit') });
      return html`${partHead({ title: 'Zone' })}${first ? zones.map(zoneHtml) : empty({ text: 'This record has no zone yet.', action: make })}
        ${type === 'company' && html`<div class="az" data-az="${id}"></div>`}`;
    };
  },
};

/** The pages of teammates, partners and managers that the account is on, as on its own page. */
async function fillAccountZones(id: string): Promise<void> {
  const place = document.querySelector<HTMLElement>(`#ddCol3 [data-az="${CSS.escape(id)}"]`);
  if (place) await on._zvAzFill(place);
}

function eventRow(event: ZoneEvent): Html {
  const { name, at, text, taskLabel, label, roomName } = event;
  return row({
    title: `${name || 'Somebody'} ${verbOf(event)}`,
    figure: nearDay(at),
    detail: text || taskLabel || label || roomName,
  });
}

export const zoneActivity: DeepDiveSection = {
  key: 'zoneact',
  label: 'Zone activity',
  async load({ type, id }) {
    const zones = new Set((await on._zoneResolveForEntity(type, id)).map((one) => one.id));
    const { items = [] } = zones.size ? must(await ask(roomInbox, {})) : {};
    const own = items.filter(({ roomId = '' }) => zones.has(roomId));
    return () =>
      html`${partHead({ title: 'Zone activity', count: own.length })}${own.length ? lateRows(own, eventRow, 20) : empty({ text: 'Nothing has happened in a zone of this record yet.' })}`;
  },
};
