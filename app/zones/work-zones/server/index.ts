import { handOver } from './take-over.ts';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { demoPlans } from '#zones/hub/server/door.ts';
import { workZoneFacts, workZoneInvites } from '#zones/mails/server/door.ts';
import { accountTeams, makeAccountTeams } from './accounts.ts';
import { makeWorkZone } from './core.ts';
import { workZones } from './door.ts';
import { factsReader, makeFactsReader } from './facts.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { fileForms, ownForms } from './forms.ts';
import { followReader } from './moved-address.ts';
import { makeInvites } from './invite-mail.ts';
import { shareIdOf } from '../shared/files/account-share.ts';
import { readersOf } from '../shared/rules.ts';
import { noteChat, onPublish } from './files/chat.ts';
import { showFiles } from './files/files.ts';
import { answerFiles } from './files/routes.ts';
import { endTasks, requestForms, settleRequests, showRequests } from './requests/requests.ts';
import { joinAccounts } from './record.ts';
import { answerWorkZones } from './routes.ts';
import { expand } from './targets/reader-forms.ts';
import { answerTargets } from './targets/routes.ts';
import { showTargets, targetForms } from './targets/targets.ts';
import { makePagesSoon, noteWrite, pagesSoon, touched } from './touched.ts';
import { demoPlanTexts, firstDraft, makeDemoPlanTexts, showPlans, takePlanForm } from './written/demo-plan.ts';
import { makeOverviews, overviews } from './written/overview.ts';
import { answerWritten } from './written/routes.ts';
import { writtenId } from './written/written.ts';

/** Work Zones: one live page for each person that the user works with. */
export const workZonesFeature: ServerFeature = {
  services: [
    provide(workZones, makeWorkZone),
    provide(accountTeams, makeAccountTeams),
    provide(factsReader, makeFactsReader),
    provide(overviews, makeOverviews),
    provide(demoPlanTexts, makeDemoPlanTexts),
    provide(demoPlans, () => ({ firstDraft })),
    provide(touched, () => new Set()),
    provide(pagesSoon, makePagesSoon),
    provide(workZoneFacts, (app) => async ({ entityId = '' }) => {
      const record = app.use(workZones).get(entityId);
      return { record, accounts: record ? (await app.use(workZones).accountsOf(record)).map(({ name }) => name) : [] };
    }),
    provide(workZoneInvites, makeInvites),
  ],
  routes: [...answerWorkZones, ...answerWritten, ...answerTargets, ...answerFiles],
  tables: { indexed: { work_zone: ['email', 'roomId', 'partnerId'] } },
  rowsByRecord: { account_share: shareIdOf, company_overview: writtenId.company_overview, demo_plan: writtenId.demo_plan },
  beforeWrite({ table, record, previous }) {
    if (table === 'work_zone') joinAccounts(record as Partial<WorkZone>, previous as Partial<WorkZone> | undefined);
  },
  onWrite(write, app) {
    noteWrite(write, app);
    return endTasks(write, app);
  },
  handOver: [handOver],
  addressMoved: followReader,
  zones: {
    onActs: fileForms,
    async renew({ entityType, entityId = '' }, app) {
      if (entityType !== 'work_zone') return false;
      await app.use(workZones).publish({ id: entityId }, 'update now', true);
      return true;
    },
    describe({ entityType, entityId = '' }, app) {
      const zone = entityType === 'work_zone' ? app.use(workZones).get(entityId) : undefined;
      return (
        zone && {
          salesZone: zone.lens === 'manager',
          partnerZone: Boolean(zone.partnerId),
          partnerPeople: 1 + readersOf(zone).length,
          // Each of the partner's people has a page of their own.
          ...(zone.partnerId && { partnerId: zone.partnerId, entityName: `${zone.partnerName || 'Partner'} · ${zone.name || zone.email}` }),
        }
      );
    },
  },
  workZones: {
    expand,
    forms: { ...ownForms, ...targetForms, ...requestForms, wz_plan: takePlanForm },
    beforeSweep: settleRequests,
    async compose(page, app) {
      showTargets(page);
      showRequests(page, app);
      await showPlans(page, app);
      await showFiles(page, app);
      await noteChat(page, app);
    },
    beforePublish: onPublish,
  },
};
