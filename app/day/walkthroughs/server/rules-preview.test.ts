import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { rules as ruleEngine } from '#outreach/automations/server/door.ts';
import { ignoreDomains, rulesPreview } from '../shared/engagement-rules.ts';

test('the preview names the people whom the live rules then flag, and writes nothing', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  const ago = (days: number, seconds = 0): string => new Date(Date.now() - days * 86_400_000 + seconds * 1000).toISOString();
  await app.saveConfig({ userEmail: 'me@quill.example' });
  const people = {
    dana: 'dana@marsvik.example',
    colleague: 'ben@quill.example',
    ignored: 'zoe@agency.example',
    named: 'ned@corvane.example',
    machine: 'pat@corvane.example',
    old: 'old@corvane.example',
    out: 'out@corvane.example',
    reader: 'rita@harlow.example',
  };
  await store.put('company', { id: 'm', companyName: 'Marsvik' });
  for (const [id, email] of Object.entries(people))
    await store.put('contact', {
      id,
      firstName: id,
      email,
      ...(id === 'dana' && { companyId: 'm' }),
      ...(id === 'out' && { optedOut: true }),
    });
  const sends = {
    dana: { clickCount: 2, lastClickAt: ago(1, 60) },
    colleague: { clickCount: 1 },
    ignored: { clickCount: 1 },
    named: { clickCount: 1 },
    machine: { openCount: 4, firstOpenAt: ago(2, 3), lastOpenAt: ago(2, 4) },
    old: { clickCount: 1, sentAt: ago(40) },
    out: { clickCount: 1 },
    reader: { openCount: 3, firstOpenAt: ago(1), lastOpenAt: ago(1) },
  };
  for (const [contactId, figures] of Object.entries(sends))
    await store.put('email_track', {
      id: `t-${contactId}`,
      contactId,
      toKey: people[contactId as keyof typeof people],
      sentAt: ago(2),
      ...figures,
    });
  const domains = ['www.agency.example', 'ned@corvane.example'];
  expect(await app.api(ignoreDomains, { domains: 'https://www.Agency.example/x, Ned@corvane.example' })).toEqual({ ok: true, domains });

  const versions = (): number[] => (['contact', 'email_track', 'activity'] as const).map((table) => store.tableVersion(table));
  const before = versions();
  const seen = await app.api(rulesPreview, { days: 30, clicks: 1, opens: 3 });
  expect(versions()).toEqual(before);
  expect(seen).toMatchObject({
    sends: 7,
    people: { clicked: 1, opened: 1, flagged: 2, excluded: 3 },
    excludedBy: { colleague: 1, ignored: 2 },
    sample: [
      { name: 'dana', company: 'Marsvik', why: '2 clicks' },
      { name: 'reader', why: 'opened 3 times' },
    ],
  });
  expect(await app.api(rulesPreview, { days: 30, clicks: 0, opens: 0 })).toMatchObject({ people: { flagged: 0, excluded: 0 } });

  const recent = store.getAll('email_track').filter(({ id }) => id !== 't-old');
  await app.use(ruleEngine)._engRulesEval(recent);
  const hot = store.getAll('contact').flatMap(({ id, hot: isHot }) => (isHot ? id : []));
  expect(hot.toSorted()).toEqual(['dana', 'reader']);
  await app.close();
});
