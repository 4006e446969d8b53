import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import type { TableName } from '#core/shared/records.ts';
import { saidOf } from '#book/deals/shared/close-reason.ts';
import { _oppCompetitionText } from '#book/deals/shared/competition.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isClosing } from '#book/deals/shared/stages.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { customTypes } from '#book/records/server/door.ts';
import { saveField } from '#book/records/shared/record-routes.ts';
import {
  COMPETITOR_KNOWLEDGE,
  type Competitor,
  findDeals,
  isCompetitorType,
  isResearchable,
  type KnowledgeKey,
  linkDeals,
  researchCompetitor,
  saveProfile,
} from '../shared/competitor.ts';
import {
  _compRecountForOpp,
  _wzBattlecards,
  answerBattleCards,
  competitorsForAI,
  recountCompetitor,
  recountLinked,
  uncounted,
} from './battle-cards.ts';
import { _compRecount, dealsNaming } from './deals.ts';
import { battlecards } from './door.ts';
import { _compNoteScan, addApproved, linkFromReason, linkPastReasons } from './mentions.ts';
import { answerOrgMap } from './org-map/answer-org-map.ts';
import { bothFindings } from './org-map/subject.ts';
import { research } from './research.ts';
import { answerSetup, which } from './setup/routes.ts';

function competitorOf({ use, store }: App, type: TableName, id: string): Competitor | null {
  return isCompetitorType(type, use(customTypes).all().get(type)) ? (store.get(type, id) as Competitor | null) : null;
}
const gone = (): Reply => refuse(404, 'That competitor is not on file any more.');
const profileKey = z.enum(Object.keys(COMPETITOR_KNOWLEDGE) as KnowledgeKey[]);

/** A note that came with an import tells of the past, and a change of its marks says nothing new. */
function saysSomethingNew(note: Note, previous: Partial<Note> | undefined): boolean {
  return !note.imported && textOf(note) !== '' && (!previous || textOf(previous) !== textOf(note));
}

/**
 * The deals may have named a competitor before it was on file, or before it had this name. What came with an import stays. Vendors
 * may be suppliers, so only types that are made for competitors get figures unasked.
 */
function isUncounted({ action, table, record, previous }: Pick<Write, 'action' | 'table' | 'record' | 'previous'>, { use }: App): boolean {
  const isNew = !previous && ((record as Competitor).dealsFaced ?? '') === '';
  const isRenamed = previous !== undefined && previous['name'] !== record['name'];
  return action !== 'delete' && (isNew || isRenamed) && isResearchable(use(customTypes).all().get(table));
}

export const competitors: ServerFeature = {
  keptLists: { company: { orgMap: bothFindings }, opportunity: { orgMap: bothFindings } },
  services: [
    provide(battlecards, (app) => () => _wzBattlecards(app)),
    provide(uncounted, () => ({ deals: [], competitors: new Map(), isCounting: false })),
  ],
  proposedActions: { add_competitor: addApproved },
  cardContracts: { battle_cards: competitorsForAI },
  routes: [
    answer(findDeals, which, async ({ type, id }, app) => {
      const competitor = competitorOf(app, type, id);
      return competitor ? { ok: true, name: competitor.name ?? '', ...(await dealsNaming(app, competitor)) } : gone();
    }),
    answer(
      linkDeals,
      { ...which, oppIds: z.array(z.string()), unlink: z.boolean().optional() },
      async ({ type, id, oppIds, unlink }, app) => {
        const competitor = competitorOf(app, type, id);
        if (!competitor) return gone();
        const deals = [...new Set(oppIds)].filter((dealId) => app.store.get('opportunity', dealId));
        for (const dealId of deals) await (unlink ? app.store.unlink(id, dealId) : app.store.link(id, dealId));
        const counts = await _compRecount(app, type, id);
        return { ok: true, linked: deals.length, ...(counts && { counts }) };
      },
    ),
    answer(researchCompetitor, { ...which, web: z.boolean(), overwrite: z.boolean() }, async ({ type, id, ...how }, app) => {
      const competitor = competitorOf(app, type, id);
      return competitor ? research(app, type, competitor, how) : gone();
    }),
    answer(saveProfile, { ...which, fields: z.partialRecord(profileKey, z.string()) }, async ({ type, id, fields }, app) => {
      if (!competitorOf(app, type, id)) return gone();
      for (const [field, value] of Object.entries(fields)) {
        const saved = await app.api(saveField, { entityType: type, entityId: id, field, value });
        if (!saved.ok) return refuse(400, saved.error);
      }
      return { ok: true };
    }),
    ...answerBattleCards,
    ...answerOrgMap,
    ...answerSetup,
  ],
  async onWrite({ action, table, record, previous }, app) {
    if (table === 'note' && action !== 'delete' && saysSomethingNew(record as Note, previous)) await _compNoteScan(app, record as Note);
    if (isUncounted({ action, table, record, previous }, app)) {
      await linkPastReasons(app, record.id);
      await recountCompetitor(app, table as TableName, record.id);
    }
    if (table !== 'opportunity') return;
    const hasClosed = previous && record['stage'] !== previous['stage'] && isClosing(record['stage']);
    const namesOthers = _oppCompetitionText(record) !== _oppCompetitionText(previous ?? {});
    const deal = record as Opportunity;
    if (action !== 'delete' && saidOf(deal) !== saidOf((previous ?? {}) as Partial<Opportunity>)) await linkFromReason(app, deal);
    if (hasClosed || namesOthers || action === 'delete') await _compRecountForOpp(app, record.id, previous ?? record);
  },
  onLink: (change, app) => recountLinked(app, change),
};
