import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { hotList } from '#outreach/automations/shared/routes.ts';
import { features } from '#features.server.ts';
import { recordNotes } from '#book/notes/shared/contact-data.ts';
import { convertLead } from '../shared/convert.ts';

test('a contact keeps what was known of the lead, also that they want no mail', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const lead = { id: 'l1', name: 'Ada Lund', email: 'ada@marsvik.example', company: 'Marsvik Seafood', source: 'Website', leadScore: 64 };
  const more = {
    hot: true,
    hotReason: 'Clicked a link',
    mobile: '5035550148',
    status: 'opt-out',
    notes: 'Asked for a trial in spring.',
    createdAt: '2026-01-02T09:00:00.000Z',
  };
  await app.store.put('lead', { ...lead, ...more } as typeof lead);
  const offer = { entityType: 'lead', entityId: 'l1', filename: 'Offer.txt', mimeType: '' };
  const { id: docId } = await app.use(documentFiling).file(offer, Buffer.from('From March on'));
  const answer = await app.api(convertLead, { leadId: 'l1', owner: 'Elin Hale' });
  const contactId = answer.ok ? answer.contactId : answer.error;
  // What the card "Lead origin" shows.
  const origin = { leadId: 'l1', source: 'Website', owner: 'Elin Hale', leadScore: 64, leadCreatedAt: more.createdAt };
  expect(app.store.get('contact', contactId)).toMatchObject({
    ...origin,
    firstName: 'Ada',
    status: 'opt-out',
    convertedAt: expect.any(String),
  });
  expect(app.store.get('document', docId)).toMatchObject({ entityType: 'contact', entityId: contactId });
  expect(app.store.get('contact', contactId)?.mobile).toContain('555');
  expect(await app.api(hotList, {})).toMatchObject({ hot: [{ type: 'contact', id: contactId, hotReason: 'Clicked a link' }] });
  expect(await app.api(recordNotes, { id: contactId })).toMatchObject({ notes: [{ text: more.notes, date: more.createdAt }] });
});
