import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type {} from '#zones/builder/server/door.ts';
import { zoneDesk } from '#zones/hub/server/door.ts';
import { _roomInternalView, isOwn, viewerOf, type Act } from '#zones/hub/shared/acts.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { projectPhotos, type Tick } from '../shared/project.ts';
import { applyApprovals, customerBlocks, gather, photosFor, projectBlocks, renewBlocks, renewCustomerBlocks } from './project-zone.ts';

/** What readers last said of each step, without the contractor's own people. */
function ticksOf(app: App, zone: Zone, acts: Zone['activity'] = []): Record<string, Tick> {
  const [config, me] = [app.loadConfig(), app.use(zoneDesk).me()];
  // The page's word for a reader it can't name signs nothing.
  const nameOf = ({ name, ref }: Act): string | undefined => (name === 'Prospect' ? viewerOf(zone, ref)?.name : name);
  return Object.fromEntries(
    acts.flatMap((act) => {
      if (act?.kind !== 'task' || !act.taskId || isOwn(zone, act, me) || _roomInternalView(zone, config, act)) return [];
      return [[act.taskId, { done: act.done, at: act.at, name: nameOf(act) }]];
    }),
  );
}

export const projectZones: ServerFeature = {
  routes: [
    answer(projectPhotos, { projectId: z.string() }, async ({ projectId }, app) => {
      const gathered = await gather(app, projectId);
      return { ok: true, photos: gathered ? await photosFor(app, gathered) : [] };
    }),
  ],
  async zoneStart({ entityType = 'company', entityId, variant }, app) {
    if (variant) return [];
    if (entityType === 'company') {
      const pages = await app.store.find('prospect_room', { entityType: 'project' });
      return (await customerBlocks(app, entityId, pages)).blocks;
    }
    const gathered = entityType === 'project' ? await gather(app, entityId) : null;
    return gathered ? projectBlocks(gathered) : [];
  },
  zoneName: ({ entityType, entityId }, { store }) =>
    entityType === 'project' ? firstText(store.get(tableName('project'), entityId) ?? {}, 'name') : undefined,
  async zoneNews(zone, app) {
    const { entityType = 'company', entityId = '', variant, rawBlocks, publishedAt } = zone;
    if (variant || !rawBlocks) return undefined;
    if (entityType === 'company') return renewCustomerBlocks(app, entityId, rawBlocks, publishedAt);
    const gathered = entityType === 'project' ? await gather(app, entityId) : null;
    return gathered ? renewBlocks(rawBlocks, gathered, ticksOf(app, zone, zone.activity)) : undefined;
  },
  zones: {
    inviteWords: ({ entityType }) =>
      entityType === 'project' ? 'one live page for your project: the steps, the documents, and a place to ask questions.' : undefined,
    async onActs({ zone, added }, app) {
      if (zone.entityType !== 'project') return;
      // A partner on the page, such as a subcontractor, approves nothing for the customer. And an earlier tick has had its effect: what is
      // asked again needs a new one.
      const ticks = ticksOf(
        app,
        zone,
        added.filter(({ ref }) => viewerOf(zone, ref)?.kind !== 'partner'),
      );
      if (!Object.keys(ticks).length) return;
      const steps = [
        ...(zone.content?.tasks ?? []),
        ...(zone.content?.blocks ?? []).flatMap(({ kind, rows = [] }) => (kind === 'tasks' ? rows : [])),
      ];
      // It may have been worded anew since, with another price.
      const read = new Map(added.map(({ taskId = '', label }) => [taskId, label]));
      const changed = await applyApprovals(app, ticks, new Map(steps.map(({ id = '', label = '' }) => [id, read.get(id) || label])));
      if (changed.length) app.log(`[zones] approved on a project’s page: ${changed.join(', ')}`);
    },
  },
};
