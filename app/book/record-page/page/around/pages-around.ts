import { on } from '#core/page/handlers.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { PageState } from '../page-state.ts';
import { _edCorpPageHtml, corpLabel } from './organization.ts';
import { sharePage } from './share-tab.ts';
import type { AroundPage } from './tabs.ts';
import { _zoneResolveForEntity, zonePage } from './zone-tab.ts';

/** The shared views of the open record, its zones and what its organization does; what can't be read has no tab. */
export async function pagesAround({ type, id, record }: PageState): Promise<AroundPage[]> {
  const [rooms, zones, isPaired] = await Promise.all([
    on._shareResolveRooms(id, record) ?? [],
    _zoneResolveForEntity(type, id),
    on._rsIsPaired?.(),
  ]);
  const name = displayName(type, record);
  const organization = isPaired ? [{ id: '__corp', label: corpLabel, content: _edCorpPageHtml({ type, id }) }] : [];
  const accounts = (await on._zvAzTab?.(type, id)) ?? [];
  return [...rooms.map((room, at) => sharePage(room, at, name)), ...zones.map(zonePage), ...[accounts].flat(), ...organization];
}
