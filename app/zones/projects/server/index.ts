import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type {} from '#zones/builder/server/door.ts';
import { zoneDesk } from '#zones/hub/server/door.ts';
import { _roomInternalView, isOwn, viewerOf, type Act } from '#zones/hub/shared/acts.ts';
import { projectPhotos, type Tick } from '../shared/project.ts';
import { applyApprovals, customerBlocks, gather, photosFor, projectBlocks, renewBlocks, renewCustomerBlocks } from './project-zone.ts';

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
  async zoneNews({ entityType = 'company', entityId = '', variant, rawBlocks, publishedAt }, app) {
    if (variant || !rawBlocks) return undefined;
    if (entityType === 'company') return renewCustomerBlocks(app, entityId, rawBlocks, publishedAt);
    const gathered = entityType === 'project' ? await gather(app, entityId) : null;
    return gathered ? renewBlocks(rawBlocks, gathered) : undefined;
  },
  zones: {
    inviteWords: ({ entityType }) =>
      entityType === 'project' ? 'one live page for your project: the steps, the documents, and a place to ask questions.' : undefined,
    async onActs({ zone, added }, app) {
      if (zone.entityType !== 'project' || !added.some(({ kind }) => kind === 'task')) return;
      const [config, me] = [app.loadConfig(), app.use(zoneDesk).me()];
      // The contractor's own people can't approve for their customer.
      const ticks = (zone.activity ?? []).filter(
        (act) => act?.kind === 'task' && act.taskId && !isOwn(zone, act, me) && !_roomInternalView(zone, config, act),
      );
      // The page's word for a reader it can't name signs nothing.
      const nameOf = ({ name, ref }: Act): string | undefined => (name === 'Prospect' ? viewerOf(zone, ref)?.name : name);
      const taskState: Record<string, Tick> = Object.fromEntries(
        ticks.map((act) => [act.taskId, { done: act.done, at: act.at, name: nameOf(act) }]),
      );
      const steps = [
        ...(zone.content?.tasks ?? []),
        ...(zone.content?.blocks ?? []).flatMap(({ kind, rows = [] }) => (kind === 'tasks' ? rows : [])),
      ];
      const changed = await applyApprovals(app, taskState, new Map(steps.map(({ id = '', label = '' }) => [id, label])));
      if (changed.length) app.log(`[zones] approved on a project’s page: ${changed.join(', ')}`);
    },
  },
};
