import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { orgShelf } from '#book/documents/shared/document.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import {
  applies,
  clean,
  hiddenPrompts,
  ID,
  isOrg,
  promptNames,
  readDefaults,
  saveDefaults,
  T,
  type DefaultsState,
} from '../shared/zone-defaults.ts';
import { zoneDefaults } from './door.ts';

/** Sheet 9 before sheet 10. */
const byName = new Intl.Collator(undefined, { numeric: true });

async function stateOf({ store }: App): Promise<DefaultsState> {
  const defaults = clean(store.get(T, ID));
  const resources = (await store.find('document', orgShelf))
    .filter(isOrg)
    .map(({ id, filename, name, docCategory }) => ({ id, name: filename || name || 'Untitled', group: labelOf(docCategory || 'other') }))
    .sort((a, b) => byName.compare(a.group, b.group) || byName.compare(a.name, b.name));
  const live = (await store.findLiteSoon('prospect_room', ['roomToken', 'unpublishedAt', 'entityType'])).filter(
    (zone) => isLive(zone) && zone.entityType !== 'booking',
  );
  // A prompt that is hidden is on no page any more, and must stay within reach.
  const names = [...defaults.promptsOff, ...defaults.promptsTeam];
  await eachInSteps(live, ({ id }) => names.push(...promptNames(store.get('prospect_room', id)?.content)));
  const prompts = [...new Map(names.toReversed().map((name) => [name.toLowerCase(), name])).values()].sort((a, b) => a.localeCompare(b));
  return { ok: true, defaults, resources, prompts, live: live.length > 0 };
}

const list = z.array(z.string()).optional();

export const defaultsOfZones: ServerFeature = {
  services: [
    provide(zoneDefaults, ({ store }) => ({
      forZone: (zone, which) => applies(store.get(T, ID), which, zone),
      hiddenPrompts: (zone) => hiddenPrompts(store.get(T, ID), zone),
    })),
  ],
  routes: [
    answer(readDefaults, {}, (_, app) => stateOf(app)),
    answer(saveDefaults, { show: list, ask: list, partners: list, promptsOff: list, promptsTeam: list }, async (sent, app) => {
      await app.store.put(T, { id: ID, ...clean(sent) });
      return stateOf(app);
    }),
  ],
};
