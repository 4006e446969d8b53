import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { contactById, updateContact, updateStatus } from '../shared/contact-routes.ts';

test('only what is sent changes; an address on LinkedIn that was emptied stays so, whatever key it came under', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const linkedIn = 'https://www.linkedin.com/in/ada';
  await app.store.put('contact', {
    id: 'p1',
    firstName: 'Ada',
    email: 'ada@x.example',
    linkedIn,
    linkedin_url: 'https://uk.linkedin.com/in/ada',
  } as never);
  expect(
    await app.api(updateContact, { contactId: 'p1', email: 'new@x.example', updates: { linkedinProfile: '', jobTitle: 'Buyer' } }),
  ).toEqual({ ok: true });
  const read = await app.api(contactById, { contactId: 'p1' });
  expect(read).toMatchObject({ contact: { firstName: 'Ada', jobTitle: 'Buyer', linkedinProfile: '', linkedIn: '', linkedin_url: '' } });
  await app.api(updateContact, { email: 'ada@x.example', updates: { linkedinProfile: linkedIn } });
  expect(await app.api(contactById, { contactId: 'p1' })).toMatchObject({ contact: { linkedinProfile: linkedIn, linkedIn } });
  expect(await app.api(updateContact, { contactId: 'gone', updates: {} })).toMatchObject({ ok: false });
  // What was typed while the person was merged is theirs all the same.
  await app.store.put('contact', { id: 'p9', name: 'Ada' });
  await app.api(dupesMerge, { type: 'contact', keepId: 'p1', mergeIds: ['p9'] });
  expect(await app.api(updateContact, { contactId: 'p9', updates: { jobTitle: 'Head buyer' } })).toEqual({ ok: true });
  expect(app.store.get('contact', 'p1')).toMatchObject({ id: 'p1', jobTitle: 'Head buyer' });
  expect(await app.api(contactById, { contactId: 'gone' })).toEqual({ ok: true });
});

test('what is no address is refused as one; a town has one value, whatever it came under', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('contact', { id: 'p1', firstName: 'Ada', email: 'ada@x.example', city: 'Astoria' } as never);
  const update = (updates: object): Promise<unknown> => app.api(updateContact, { contactId: 'p1', updates: { ...updates } });
  expect(await update({ email: 'ada at x', jobTitle: 'Buyer' })).toEqual({
    ok: false,
    error: 'Email: “ada at x” is no full email address.',
  });
  expect(app.store.get('contact', 'p1')).toMatchObject({ email: 'ada@x.example', personCity: 'Astoria' });
  expect(await update({ email: ' ada@y.example ', personCity: '' })).toEqual({ ok: true });
  expect(app.store.get('contact', 'p1')).toMatchObject({ email: 'ada@y.example', personCity: '', city: '' });
});

test('who wants no more mail gets none, and it can be taken back', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('contact', { id: 'p1', firstName: 'Ada', email: 'ada@x.example', sequence: 'Spring' } as never);
  await app.store.put('scheduled_email', { id: 's1', contactId: 'p1', status: 'pending' } as never);
  expect(await app.api(updateStatus, { email: 'ada@x.example', status: 'opt-out' })).toEqual({ ok: true, updated: 1, cancelled: 1 });
  expect([app.store.get('contact', 'p1'), app.store.get('scheduled_email', 's1')]).toMatchObject([
    { status: 'opt-out', sequence: '' },
    { status: 'cancelled' },
  ]);
  await app.api(updateStatus, { email: '', status: '', contactId: 'p1', liftOptOut: true });
  expect((await app.store.find('note', { entityId: 'p1' })).map(({ text }) => text)).toEqual(
    expect.arrayContaining(['Marked as opt-out', 'Opt-out removed']),
  );
  expect(await app.api(updateStatus, { email: 'nobody@x.example', status: 'opt-out' })).toMatchObject({ updated: 0 });
  await app.store.put('lead', { id: 'l1', firstName: 'Kai', email: 'kai@x.example' });
  await app.store.put('scheduled_email', { id: 's-lead', contactId: 'l1', status: 'pending', dueAt: '2999-01-01T00:00:00Z' });
  expect(await app.api(updateStatus, { email: 'Kai@x.example', status: 'opt-out' })).toEqual({ ok: true, updated: 1, cancelled: 1 });
  expect(app.store.get('lead', 'l1')).toMatchObject({ unsubscribed: true });
});

test('an address counts as guessed until another is typed', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const marks = { emailIsGuess: true, emailGuessed: true };
  const marksAfter = async (updates: object): Promise<(boolean | undefined)[]> => {
    await app.api(updateContact, { contactId: 'p1', updates: { ...updates } });
    const { emailIsGuess, emailGuessed } = app.store.get('contact', 'p1') ?? {};
    return [emailIsGuess, emailGuessed];
  };
  await app.store.put('contact', { id: 'p1', firstName: 'Ada', email: 'ada@x.example', ...marks });
  expect(await marksAfter({ jobTitle: 'Buyer' })).toEqual([true, true]);
  expect(await marksAfter({ email: 'a@x.example', ...marks })).toEqual([true, true]);
  expect(await marksAfter({ email: 'lovelace@x.example' })).toEqual([undefined, undefined]);
});
