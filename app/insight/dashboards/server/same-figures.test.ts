import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { dealList } from '#book/deals/shared/deal-routes.ts';
import { quotaRoute } from '#book/deals/shared/quota.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { eveningWrap } from '#day/briefs/shared/morning-brief.ts';
import { queryMetric } from '#day/home/shared/cards.ts';
import { startDay } from '#day/start/shared/day.ts';
import { startList } from '#day/start/shared/records.ts';
import { leadFunnel, pipelineAnalytics } from '#insight/reports/shared/analysis.ts';
import { runDataReport } from '#insight/reports/shared/data-report.ts';
import { readSpec, runReport } from '#insight/reports/shared/report-spec.ts';
import { todaysMail } from '#mail/inbox/shared/routes.ts';
import { computeScorecard } from '#team/dashboard/server/door.ts';
import { queryRecords } from '../shared/query.ts';
import { dealForecast, slotData } from '../shared/slots.ts';

test('wherever deals and mails are counted, the same ones count', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ userName: 'Elin Hale', userEmail: 'elin@marsvik.example', quotaAmount: 1000, quotaPeriod: 'year' });
  const now = new Date().toISOString();
  await app.store.put('team_member', { id: 'm', name: 'Elin Hale', email: 'elin@marsvik.example', aliases: ['E. Hale'] });
  const deals: [stage: string, owner: string][] = [
    ['Proposal', 'Elin Hale'],
    ['Closed Won', ''],
    ['Closed Won', 'E. Hale'],
    ['Closed Won', 'Idris Kaya'],
    ['Lost - competitor won', 'Elin Hale'],
    ['Disqualified', 'Elin Hale'],
    ['Cancelled', 'Elin Hale'],
  ];
  for (const [at, [stage, owner]] of deals.entries())
    await app.store.put('opportunity', {
      id: `d${at}`,
      name: `Deal ${at}`,
      stage,
      owner,
      amount: 100,
      stageEnteredAt: now,
      createdAt: now,
    });

  // What an AI proposed counts once the user says yes.
  const proposed = { id: 'p', name: 'Proposed', stage: 'Proposal', amount: 900, createdAt: now, _pendingConfirm: true };
  await app.store.put('opportunity', proposed);

  await app.store.put('lead', { id: 'l', name: 'Proposed', _pendingConfirm: true } as never);
  const spec = readSpec({ entity: 'opportunity' });
  expect({
    card: await app.api(queryRecords, { type: 'opportunity', aggregate: { agg: 'sum', field: 'amount' } }),
    report: await app.api(runDataReport, { entityType: 'opportunity' }),
    described: await app.api(runReport, { spec }),
    leads: [await app.api(leadFunnel, {}), await app.api(slotData, { q: 'leads_total' }), await app.api(queryRecords, { type: 'lead' })],
  }).toMatchObject({
    card: { count: 7, aggregate: { value: 700 } },
    report: { records: { length: 7 } },
    described: { total: 7 },
    leads: [{ totals: { leads: 0 } }, { value: 0 }, { total: 0 }],
  });

  const list = await app.api(startList, { type: 'opportunity', state: 'open' });
  const opps = await app.api(dealList, {});
  const analysis = await app.api(pipelineAnalytics, { days: 30 });
  expect({
    metric: await app.api(queryMetric, { metric: 'opportunities_open' }),
    forecast: await app.api(dealForecast, {}),
    list,
    board: opps.ok && opps.opps.filter(isOpen).length,
    analysis,
  }).toMatchObject({
    metric: { data: { value: 1 } },
    forecast: { open: 1 },
    list: { total: 1 },
    board: 1,
    analysis: { totals: { open: 1, won: 3, lost: 3 } },
  });
  // What a colleague wins pays the colleague, whoever entered it.
  expect(await app.api(quotaRoute, {})).toMatchObject({ quota: { won: 200 } });
  expect(await app.use(computeScorecard)()).toMatchObject({ metrics: { revenueYTD: 200 } });

  // One mail was handed to a mail program, which sent it: its copy counts, and the file doesn't.
  const mail = { to: 'dana@marsvik.example', contactEmail: 'dana@marsvik.example', subject: 'The roof' };
  await app.store.put('email_send', { id: 's1', ...mail, status: 'sent', sentAt: now });
  await app.store.put('email_send', { id: 's2', ...mail, status: 'handed_off', date: now, emlExportedAt: now } as never);
  await app.store.put('email', { id: 'e2', ...mail, dir: 'out', messageId: '<2@mail.example>', date: now });
  const day = await app.api(startDay, { date: '' });
  expect(await app.api(queryMetric, { metric: 'emails_sent', period: 'today' })).toMatchObject({ data: { value: 2 } });
  expect(day.ok && day.sent).toHaveLength(2);
  expect(await app.api(todaysMail, {})).toMatchObject({ out: 2 });
  expect(await app.api(eveningWrap, {})).toMatchObject({ emailsSent: 2 });
});
