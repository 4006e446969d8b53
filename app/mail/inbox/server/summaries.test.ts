import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { fails, scriptAi } from '../../../../services/stand-ins/ai.ts';
import { threadSummary } from '../shared/summaries.ts';

test('a summary is written on request, read without an AI call, and stale once a mail or a note is newer', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', companyUrl: 'marsvik.example' });
  const arrive = (at: number, body: string): Promise<unknown> => {
    const from = { from: 'Dana <dana@marsvik.example>', addr: 'dana@marsvik.example', companyId: 'sea' };
    return app.store.put('email', {
      id: `m${at}`,
      dir: 'in',
      subject: 'Sensors',
      date: new Date(2026, 2, at, 10).toISOString(),
      body,
      ...from,
    });
  };
  await arrive(1, 'Please send the quote for two trucks.');
  const read = (generate: boolean, ...messageIds: string[]): Promise<unknown> => app.api(threadSummary, { messageIds, generate });
  expect(await read(false, 'm1')).toEqual({ ok: true, needsSetup: true });

  const model = await scriptAi(app, 'Dana waits.\n[ ] Send the quote\n[ ] Book flights to Lisbon');
  const summary = 'Dana waits.\n[ ] Send the quote';
  expect([await read(true, 'm1'), await read(false, 'm1')]).toEqual(Array(2).fill({ ok: true, summary, stale: false }));
  expect(model.asked).toHaveLength(1);

  await app.store.put('note', { id: 'n1', entityType: 'company', entityId: 'sea', text: 'We could go down by ten percent.' });
  expect(await read(false, 'm1')).toMatchObject({ summary, stale: true, staleReason: 'record' });
  await arrive(2, 'Make it three.\n\nOn Monday, Dana <dana@marsvik.example> wrote:\n> Please send the quote for two trucks.');
  model.say(fails.outOfCredit);
  expect(await read(true, 'm2', 'm1')).toMatchObject({ ok: false });
  expect(await read(false, 'm2', 'm1')).toMatchObject({ summary, stale: true, staleReason: 'message' });

  // Nobody has rung her yet.
  const task = { activityType: 'task', subject: 'Ring Dana', status: 'open', meetingStart: '2026-03-02T09:00:00Z' };
  await app.store.put('activity', { id: 'a1', companyId: 'sea', ...task });
  const demo = { activityType: 'meeting', subject: 'Demo', status: 'open', meetingStart: '2026-03-02T09:00:00Z' };
  await app.store.put('activity', { id: 'a2', companyId: 'sea', ...demo });
  await app.store.put('activity', { id: 'a3', companyId: 'sea', ...demo, subject: 'Visit', outcome: 'rescheduled' });
  // Sent from the phone: only its copy from the Sent folder is here.
  const copy = {
    dir: 'out',
    from: 'me@own.example',
    to: 'Dana <dana@marsvik.example>',
    date: new Date(2026, 2, 3, 10).toISOString(),
  } as const;
  await app.store.put('email', { id: 'm3', subject: 'Quote Q-7', companyId: 'sea', addr: 'dana@marsvik.example', ...copy });
  model.say('Three trucks now.');
  expect(await read(true, 'm2', 'm1')).toMatchObject({ summary: 'Three trucks now.', stale: false });
  const prompt = model.asked.at(-1)?.prompt ?? '';
  expect([prompt.match(/two trucks/g)?.length, /\(internal\).*ten percent/.test(prompt)]).toEqual([1, true]);
  expect(prompt).toMatch(/SAME PEOPLE: 2026-03-03 "Quote Q-7" to Dana/);
  expect(prompt).toMatch(/TOOK PLACE\): (?=.*Demo — 2026-03-02 \(held\))(?=.*Visit — 2026-03-02(?! \(held\)))/);
  expect(prompt).toMatch(/Logged activity: Ring Dana \[task\] \(2026-03-02\)\n/);
  expect(await app.store.find('thread_summary', {})).toMatchObject([{ threadKey: 'th|m2,m1' }]);
  await app.close();
});

test('a model is not told who writes, on file or not', async () => {
  const app = await startTestApp(features);
  const from = { from: '"O\'Hara, Dana" <dana@marsvik.example>', addr: 'dana@marsvik.example' };
  await app.store.put('email', {
    id: 'm1',
    dir: 'in',
    subject: 'Sensors',
    date: '2026-03-01T10:00:00Z',
    body: 'Two trucks, please.',
    ...from,
  });
  const model = await scriptAi(app, 'She waits.');
  await app.saveConfig(model.config('anthropic'));
  expect(await app.api(threadSummary, { messageIds: ['m1'], generate: true })).toMatchObject({ ok: true });
  expect(model.asked[0]?.prompt).toMatch(/\] \[PERSON_\d\] <\[EMAIL_1\]>: Two trucks/);
  await app.close();
});

test('what an English summary says is open in a German conversation stays, though it repeats none of its words', async () => {
  const app = await startTestApp(features);
  const body = 'Vielen Dank. Können Sie uns noch die Wartungskosten nennen? Der Vertrag muss danach durch die Rechtsabteilung.';
  await app.store.put('email', {
    id: 'm1',
    dir: 'in',
    subject: 'Kühlraum',
    date: '2026-03-01T10:00:00Z',
    from: 'einkauf@marsvik.example',
    body,
  });
  const summary = 'They have the quote and ask for more detail.\n[ ] Send the maintenance costs\n[ ] Have the legal department read it';
  await scriptAi(app, summary);
  expect(await app.api(threadSummary, { messageIds: ['m1'], generate: true })).toMatchObject({ summary });
  await app.close();
});
