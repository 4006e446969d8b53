import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { isTableName, type TableName } from '#core/shared/records.ts';
import { isClosing } from '#book/deals/shared/stages.ts';
import { customTypes } from '#book/records/server/door.ts';
import { type Competitor, findDeals, isCompetitorType, linkDeals, researchCompetitor } from '../shared/competitor.ts';
import { _compRecountForOpp, answerBattleCards } from './battle-cards.ts';
import { answerOrgMap } from './org-map/answer-org-map.ts';
import { _compRecount, dealsNaming } from './deals.ts';
import { research } from './research.ts';

const which = { type: z.custom<TableName>((type) => typeof type === 'string' && isTableName(type)), id: z.string().min(1) };

function competitorOf({ use, store }: App, type: TableName, id: string): Competitor | null {
  return isCompetitorType(type, use(customTypes).all().get(type)) ? (store.get(type, id) as Competitor | null) : null;
}
const gone = (): Reply => refuse(404, 'That competitor is not on file any more.');

export const competitors: ServerFeature = {
  routes: [
    answer(findDeals, which, async ({ type, id }, app) => {
      const competitor = competitorOf(app, type, id);
      return competitor ? { ok: true, name: competitor.name ?? '', ...(await dealsNaming(app, competitor)) } : gone();
    }),
    answer(linkDeals, { ...which, oppIds: z.array(z.string()) }, async ({ type, id, oppIds }, app) => {
      const competitor = competitorOf(app, type, id);
      if (!competitor) return gone();
      const deals = [...new Set(oppIds)].filter((dealId) => app.store.get('opportunity', dealId));
      for (const dealId of deals) await app.store.link(id, dealId);
      return { ok: true, linked: deals.length, counts: await _compRecount(app, type, competitor) };
    }),
    answer(researchCompetitor, { ...which, web: z.boolean(), overwrite: z.boolean() }, async ({ type, id, ...how }, app) => {
      const competitor = competitorOf(app, type, id);
      return competitor ? research(app, type, competitor, how) : gone();
    }),
    ...answerBattleCards,
    ...answerOrgMap,
  ],
  async onWrite({ table, record, previous }, app) {
    const hasClosed = table === 'opportunity' && previous && record['stage'] !== previous['stage'] && isClosing(record['stage']);
    if (hasClosed) await _compRecountForOpp(app, record.id);
  },
};
