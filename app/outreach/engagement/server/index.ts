import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerAccountEngagement, makeAccountEngagement, REUSE_MS } from './account-run.ts';
import { addUp, communicationWith, metricsOf } from './communication.ts';
import { answerContactRelationship } from './contact-relationship.ts';
import { _tradeIds, _acctEng, communications } from './door.ts';
import { answerStanding } from './standing.ts';
import { makeTradeRule } from './trade.ts';

export const engagement: ServerFeature = {
  services: [
    provide(communications, (app) => ({
      async with(companyId, people) {
        const each = await communicationWith(app, { companyId, people });
        const metrics = new Map([...each].map(([id, one]) => [id, metricsOf(one, app.now())]));
        return { ...metricsOf(addUp(each.values()), app.now()), each: metrics };
      },
      async lastWith(person) {
        const each = await communicationWith(app, { companyId: person.companyId ?? '', people: [person] });
        const { lastAt } = addUp(each.values());
        return lastAt ? new Date(lastAt).toISOString() : '';
      },
    })),
    provide(_tradeIds, makeTradeRule),
    provide(_acctEng, makeAccountEngagement),
  ],
  routes: [answerContactRelationship, ...answerStanding, ...answerAccountEngagement],
  tables: { unaudited: ['account_engagement'] },
  async onWrite({ action, table, record, into }, app) {
    // A run takes minutes on a large book, and no write waits for it.
    if (action === 'delete' && table === 'company') app.after('an account that is gone', 0, () => app.use(_acctEng).leave(record.id, into));
  },
  start: (app) => app.every('freeing the engagement of accounts', REUSE_MS, () => app.use(_acctEng).release(REUSE_MS)),
};
