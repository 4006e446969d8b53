import { expect, onTestFinished, test } from 'vitest';
import { type Asked, assistant, type Said } from '#ai/models/server/door.ts';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { companyReport } from '#book/record-page/shared/report-routes.ts';
import { features } from '#features.server.ts';

test('an account is reported on from all that people put on file about it', async () => {
  const asked: Asked[] = [];
  const said: Said[] = [
    { ok: true, text: '```html\n<h3>Summary</h3><p onclick="x()">Well.</p><script>x()</script>\n```' },
    { ok: false, error: 'No credit is left.' },
  ];
  const app = await startTestApp([
    ...features,
    { services: [provide(assistant, () => ({ answer: (question: Asked) => (asked.push(question), said.shift()!) }))] },
  ]);
  onTestFinished(() => app.close());
  const { store } = app;
  await store.put('company', { id: 'c1', companyName: 'Marsvik', companyCity: 'Astoria' });
  await store.put('contact', { id: 'p1', companyId: 'c1', firstName: 'Dana', lastName: 'Castell', jobTitle: 'Purchasing' });
  await store.put('contact', { id: 'p2', companyId: 'c1', firstName: 'Ole', lastName: 'Lund', status: 'inactive' });
  await store.put('contact', { id: 'p3', companyId: 'c1', firstName: 'Guess', lastName: 'Ed', _pendingConfirm: true } as never);
  await store.put('opportunity', {
    id: 'd1',
    companyId: 'c1',
    name: 'Loggers',
    stage: 'Proposal',
    amount: 4200,
    dealSummary: { competition: 'Frostly' },
  });
  // These two carry no id of the account, and stand on its page all the same.
  await store.put('contact', { id: 'p4', company: 'Marsvik', firstName: 'Ida', lastName: 'Named' });
  await store.put('opportunity', { id: 'd2', contactId: 'p1', name: 'Of Dana', stage: 'Demo' });
  await store.put('note', { id: 'n1', companyId: 'c1', text: 'Wants  ten.', date: new Date('2026-10-01T09:00').toISOString() });
  await store.put('note', { id: 'n4', companyId: 'c1', text: 'Twelve now.', date: new Date('2026-10-01T10:00').toISOString() });
  await store.put('note', {
    id: 'n3',
    companyId: 'c1',
    text: 'Spoke with them.',
    // Written down the day after.
    date: '2026-10-03',
    mentions: [{ id: 'p1' }, { type: 'opportunity', id: 'd1', label: 'Loggers' }],
    speakers: [{ name: 'Ole' }],
    aiHighlights: ['Ten rooms'],
  } as never);
  await store.put('note', { id: 'n2', companyId: 'c1', text: 'Of an AI', promptName: 'Summary' });
  await store.put('email', {
    id: 'm1',
    companyId: 'c1',
    subject: 'Offer',
    from: 'dana@x.example',
    date: '2026-10-02T08:00:00Z',
    bodyText: 'When can it come?',
  } as never);
  await app.saveConfig({
    gmailEmail: 'me@seller.example',
    extraInboxes: [{ id: 'own', label: '', email: 'me@gmail.com', appPassword: '' }],
  });
  const friend = { from: 'dana@x.example', contactId: 'p1', accountEmail: 'me@gmail.com', date: '2026-10-03T08:00:00Z' };
  await store.put('email', { id: 'm2', subject: 'Sailing on Sunday', ...friend } as never);

  const ask = (companyId: string): Promise<unknown> => app.api(companyReport, { companyId, name: '', mode: 'condensed', force: true });
  expect(await ask('c1')).toMatchObject({
    ok: true,
    html: '<h3>Summary</h3><p>Well.</p>',
    counts: { contacts: 3, opps: 2, notes: 3, emails: 1 },
    generatedAt: expect.stringMatching(/^20/),
  });
  for (const known of [
    `Today is ${localDay(new Date(app.now()))}.`,
    'City: Astoria',
    '- Dana Castell, Purchasing',
    '- Ole Lund, has left or wants no mail',
    '- Ida Named',
    '- Of Dana | stage: Demo',
    '- Loggers | stage: Proposal | amount: 4200 | rating: ',
    '  competition: Frostly\n  >> Competitors on this deal: Frostly.',
    '- Meeting (2026-10-03) — attendees: Dana Castell, Ole\n    Spoke with them.\n    Highlights: Ten rooms',
    '- [2026-10-01] Twelve now.\n- [2026-10-01] Wants ten.',
    'Offer — When can it come?',
  ])
    expect(asked[0]?.context).toContain(known);
  expect(asked[0]?.context).not.toContain('Sailing');
  expect(asked[0]?.text).toMatch(/Marsvik.*150 words/s);
  expect(await ask('c1')).toMatchObject({ ok: false, error: 'No credit is left.' });
  expect(await ask('gone')).toMatchObject({ ok: false });
  // A deal of the team may be with a partner.
  await store.put('partner', { id: 'q1', name: 'Quay Partners' } as never);
  await store.put('contact', { id: 'p5', partnerId: 'q1', firstName: 'Pia', lastName: 'Quay' });
  await store.put('opportunity', { id: 'd3', partnerId: 'q1', name: 'Resale', stage: 'Proposal' });
  said.push({ ok: true, text: '<p>Well.</p>' });
  expect(await ask('q1')).toMatchObject({ ok: true, counts: { contacts: 1, opps: 1 } });
});
