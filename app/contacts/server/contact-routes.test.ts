import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { contactById, updateContact } from '../shared/contact-routes.ts';

test('only what is sent changes; an address on LinkedIn that was emptied stays so, whatever key it came under', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const linkedIn = 'https://www.linkedin.com/in/ada';
  await app.store.put('contact', { id: 'p1', firstName: 'Ada', email: 'ada@x.example', linkedIn, linkedin_url: 'https://uk.linkedin.com/in/ada' } as never);
  expect(await app.api(updateContact, { contactId: 'p1', email: 'new@x.example', updates: { linkedinProfile: '', jobTitle: 'Buyer' } })).toEqual({ ok: true });
  const read = await app.api(contactById, { contactId: 'p1' });
  expect(read).toMatchObject({ contact: { firstName: 'Ada', jobTitle: 'Buyer', linkedinProfile: '', linkedIn: '', linkedin_url: '' } });
  await app.api(updateContact, { email: 'ada@x.example', updates: { linkedinProfile: linkedIn } });
  expect(await app.api(contactById, { contactId: 'p1' })).toMatchObject({ contact: { linkedinProfile: linkedIn, linkedIn } });
  expect(await app.api(updateContact, { contactId: 'gone', updates: {} })).toMatchObject({ ok: false });
  expect(await app.api(contactById, { contactId: 'gone' })).toEqual({ ok: true });
});
