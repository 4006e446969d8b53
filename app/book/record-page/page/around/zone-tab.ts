import { ask } from '#core/page/ask.ts';
import { call, element, on, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, chip } from '#core/page/kit.ts';
import { steady } from '#core/page/kit/marks.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { type ZoneRow, zoneList } from '#zones/hub/shared/zone.ts';
import type { PageState } from '../page-state.ts';
import type { AroundPage, TabMeta } from './tabs.ts';
import { _edZoneActFilt } from './zone-page.ts';

const freshFor = 45_000;
const rooted: ReadonlySet<string> = new Set(['company', 'partner', 'contact', 'opportunity']);

interface ZoneCache {
  at: number;
  rooms: Promise<ZoneRow[]>;
}
/** The zones as this window last read them. */
export let _ZONE_LIST_CACHE: ZoneCache | null = null;

wrap('_zvDataApply', 'zone tabs', (before) => (changed) => {
  const isNews = changed.has('prospect_room') || changed.has('*');
  if (isNews) _ZONE_LIST_CACHE = null;
  before(changed);
  if (isNews) void showReaders();
});

/** Readers come, and ask, while the record stands open. */
async function showReaders(): Promise<void> {
  const page = on._entityDetailState;
  if (!page?.mountEl?.querySelector('.zone-counts')) return;
  const zones = await _zoneResolveForEntity(page.type, page.id);
  for (const [at, zone] of zones.entries()) {
    const tab = page.mountEl.querySelector<HTMLElement>(`.ed-page-tab[data-page="__zone_${zone.id}"]`);
    const place = page.mountEl.querySelector(`.ed-page[data-page="__zone_${zone.id}"] .zone-counts`);
    if (!tab || !place) continue;
    const { label, colour } = zonePage(zone, at, zones);
    rewrite(tab, steady(label));
    tab.style.setProperty('--tab', colour ?? '');
    rewrite(place, tiles(zone));
    const heading = place.parentElement?.querySelector('h2');
    if (heading) heading.textContent = headingOf(zone);
  }
}

/** Whether a zone of the open record went up or was taken down since its tabs were drawn. One that is being edited keeps its place. */
export async function hasOtherZones({ type, id, mountEl, scope }: PageState): Promise<boolean> {
  if (!mountEl || scope === 'room' || mountEl.querySelector('[id^=edZoneEd_]:not([hidden])')) return false;
  const wanted = (await _zoneResolveForEntity(type, id)).map((zone) => `__zone_${zone.id}`);
  const shown = [...mountEl.querySelectorAll<HTMLElement>('.ed-page-tab[data-page^=__zone_]')].map(({ dataset }) => dataset['page']);
  return String(shown.toSorted()) !== String(wanted.toSorted());
}

async function readZones(): Promise<ZoneRow[]> {
  const answer = await ask(zoneList, {});
  if (answer.ok) return answer.rooms ?? [];
  _ZONE_LIST_CACHE = null;
  return [];
}

/** Ids alone would put a person's zone on a company's page. */
function belongs({ published, entityType, entityId, subjectId, contactIds = [] }: ZoneRow, type: string, id: string): boolean {
  if (!published) return false;
  if (entityType === 'buyer_zone') return type === 'contact' && contactIds.includes(id);
  return (entityId || subjectId) === id && (entityType === 'contact') === (type === 'contact');
}

/** The published zones of a record; none when they can't be read. */
export async function _zoneResolveForEntity(type: string, id: string): Promise<ZoneRow[]> {
  if (!id || !rooted.has(type)) return [];
  if (!_ZONE_LIST_CACHE || Date.now() - _ZONE_LIST_CACHE.at > freshFor) _ZONE_LIST_CACHE = { at: Date.now(), rooms: readZones() };
  return (await _ZONE_LIST_CACHE.rooms).filter((zone) => belongs(zone, type, id));
}

function nameOf({ entityType, variant }: ZoneRow): string {
  if (entityType === 'buyer_zone') return 'Rudi Zadu';
  return variant === 'team' ? 'Team Zone' : 'Prospect Zone';
}

/** How the tab of a zone reads and looks; it is live while something in it is new to its owner. */
export function _edZoneTabMeta(zone: ZoneRow, _index?: number): TabMeta & { live: boolean } {
  const { unanswered = 0, newCount = 0 } = zone;
  const live = unanswered > 0 || newCount > 0;
  const news = unanswered > 0 ? ` · ${unanswered} unanswered` : newCount > 0 ? ` · ${newCount} new` : '';
  const title =
    'The zone published for this record — visits, questions and plan progress. Opening the live page from here does not log a view.';
  return { label: nameOf(zone) + news, colour: live ? '#d97706' : '#2F5BEA', live, title };
}

function tiles({ id, unanswered, newCount, views }: ZoneRow): Html {
  const tile = (label: string, filter: string, figure?: number): Html =>
    chip({ label, figure, on: _edZoneActFilt[id] === filter, press: call('_edZoneActShow', id, filter), more: { 'data-filter': filter } });
  return html`${tile('Unanswered', 'unanswered', unanswered)}${tile('New', 'new', newCount)}${tile('Visits', 'view', views)}${tile('Everything', '')}`;
}

const headingOf = ({ title, entityName }: ZoneRow): string => title || entityName || 'Zone';

/** The tab and the page of a zone: what its readers did, and its editor. Of several of a kind, which a merge may bring, each tab has its title. */
export function zonePage(zone: ZoneRow, index: number, all: readonly ZoneRow[]): AroundPage {
  const { id, title, entityId = '', entityType = '', variant = '', teamZone } = zone;
  const { label: named, colour, title: hint } = _edZoneTabMeta(zone, index);
  const kind = nameOf(zone);
  const label = title && all.filter((one) => nameOf(one) === kind).length > 1 ? named.replace(kind, () => title) : named;
  const edit = call('_edZoneEditToggle', element, entityId, entityType, id, variant);
  const activity = call('_edZoneActToggle', element, id);
  const content = html`<section class="card zone-page">
    <header><h2>${headingOf(zone)}</h2><span class="grow"></span>
      ${button({ label: 'Show activity', small: true, press: activity, more: { id: `edZoneActBtn_${id}`, 'data-keep': `zone-activity-button-${id}` } })}
      ${!teamZone && button({ label: 'Edit this zone', small: true, press: edit, more: { 'data-keep': `zone-editor-button-${id}` } })}</header>
    <div class="zone-counts">${tiles(zone)}</div>
    <div id="edZoneEd_${id}" data-keep="zone-editor-${id}" hidden></div>
    <div id="edZoneAct_${id}" data-keep="zone-activity-${id}" data-zone-activity="${id}" hidden></div>
  </section>`;
  return { id: `__zone_${id}`, label, colour, title: hint, content };
}
