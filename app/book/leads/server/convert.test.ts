import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { hotList } from '#outreach/automations/shared/routes.ts';
import { features } from '#features.server.ts';
import { recordNotes } from '#book/notes/shared/contact-data.ts';
import { convertRecord } from '#book/records/shared/convert.ts';
import { enrolment, whyHeld } from '#outreach/sequences/server/door.ts';
import { startSequence, statusesOf } from '../../../../tests/kit/outreach.ts';
import { convertLead } from '../shared/convert.ts';
import { nameWhole, openAgain } from './index.ts';

test('a contact keeps what was known of the lead, also that they want no mail', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const lead = { id: 'l1', name: 'Ada Lund', email: 'ada@marsvik.example', company: 'Marsvik Seafood', source: 'Website', leadScore: 64 };
  const more = {
    mobile: '5035550148',
    status: 'opt-out',
    notes: 'Asked for a trial in spring.',
    photo: 'data:image/jpeg;base64,AAAA',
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
  expect(app.store.getAll('company')).toMatchObject([{ companyName: 'Marsvik Seafood', source: 'Website' }]);
  expect(app.store.get('document', docId)).toMatchObject({ entityType: 'contact', entityId: contactId });
  expect(app.store.get('contact_photo', contactId)?.photo).toBe(more.photo);
  expect(app.store.get('contact', contactId)?.mobile).toContain('555');
  expect(await app.api(recordNotes, { id: contactId })).toMatchObject({ notes: [{ text: more.notes, date: more.createdAt }] });
});

test('who gave no company names the one that their address told of', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'marsvik', companyName: 'Marsvik Seafood', companyUrl: 'https://marsvik.example' });
  await app.store.put('lead', { id: 'l1', name: 'Ada Lund', email: 'ada@marsvik.example' });
  await app.api(convertLead, { leadId: 'l1' });
  expect(await app.store.find('contact')).toMatchObject([{ companyId: 'marsvik', company: 'Marsvik Seafood' }]);
});

test('what a visitor wrote in a web form is their note, and not the user’s', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('lead', {
    id: 'l2',
    name: 'Bea Brand',
    email: 'bea@brand.example',
    webLeadId: 'web-1',
    notes: 'Two reels in March?',
  });
  await app.api(convertLead, { leadId: 'l2' });
  expect(await app.store.find('note')).toMatchObject([{ text: 'Two reels in March?', sentBy: 'Bea Brand' }]);
});

test('tags, source, clicks and a drafted answer go along, also to a contact who was there', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const ada = { email: 'ada@marsvik.example', tags: ['Fair', 'vip'] };
  await app.store.put('lead', { id: 'l1', name: 'Ada Lund', source: 'Badges', hot: true, hotReason: 'Clicked a link', ...ada } as {
    id: string;
  });
  await app.store.put('contact', { id: 'c1', firstName: 'Ada', email: ada.email, tags: ['VIP'] } as { id: string });
  await app.store.put('email_track', { id: 't1', contactId: 'l1', clickCount: 1 });
  await app.store.put('engagement_signal', { id: 's1', kind: 'click', entityType: 'lead', entityId: 'l1' });
  const reply = { ruleId: 'qvl', kind: 'qvl.reply_draft', status: 'pending', entityType: 'lead', entityId: 'l1' } as const;
  await app.store.put('automation_pending', { id: 'p1', ...reply });
  await app.store.put(tableName('list'), { id: 'fair', name: 'Fair' });
  await app.store.link('fair', 'l1');
  expect(await app.api(convertLead, { leadId: 'l1' })).toMatchObject({ contactId: 'c1' });
  expect(app.store.getLinked('fair')).toEqual(['c1']);
  expect(app.store.get('contact', 'c1')).toMatchObject({ tags: ['VIP', 'Fair'], source: 'Badges' });
  expect(app.store.get('email_track', 't1')?.contactId).toBe('c1');
  expect(app.store.get('engagement_signal', 's1')).toMatchObject({ entityType: 'contact', entityId: 'c1' });
  expect(await app.api(hotList, {})).toMatchObject({ hot: [{ type: 'contact', id: 'c1', hotReason: 'Clicked a link' }] });
  expect(app.store.get('automation_pending', 'p1')).toMatchObject({ entityType: 'contact', entityId: 'c1' });
});

test('a firm that comes with its lead has the site of their address, where that is named like it', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  for (const [id, company] of Object.entries({ zoe: 'Kälte & Söhne GmbH', tom: 'Harlow' }))
    await app.store.put('lead', { id, name: `${id} Neu`, email: `${id}@kaelte-${id}.example`.replace('-zoe', ''), company });
  for (const leadId of ['zoe', 'tom']) await app.api(convertLead, { leadId });
  expect((await app.store.find('company')).map(({ name, companyUrl }) => [name, companyUrl])).toEqual([
    ['Kälte & Söhne GmbH', 'kaelte.example'],
    ['Harlow', undefined],
  ]);
});

test('who came in twice is no lead any more by either', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const email = 'ada@marsvik.example';
  await app.store.put('lead', { id: 'fair', name: 'Ada Lund', email, notes: 'Met at the fair' });
  await app.store.put('lead', { id: 'dinner', name: 'Ada Lund', email, eventId: 'dinner', status: 'registered' });
  await app.store.put('lead', { id: 'bo', name: 'Bo Lund', email });
  const made = await app.api(convertLead, { leadId: 'dinner' });
  const contactId = made.ok && made.contactId;
  expect(await app.store.find('lead', { contactId: String(contactId) })).toMatchObject([
    { id: 'fair', converted: true, status: 'Converted' },
    { id: 'dinner', converted: true, status: 'registered' },
  ]);
  expect(await app.api(recordNotes, { id: String(contactId) })).toMatchObject({ notes: [{ text: 'Met at the fair' }] });
  expect(app.store.count('contact')).toBe(1);
  // Whoever has no company says so where the form wants one: they are no colleagues.
  for (const id of ['cy', 'dee']) await app.store.put('lead', { id, name: id, email: `${id}@gmail.com`, company: 'n/a' });
  for (const leadId of ['cy', 'dee'])
    expect(await app.api(convertLead, { leadId })).toMatchObject({ companyId: '', companyCreated: false });
});

test('who shares an address with a contact becomes one of their own', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const email = 'info@lund.example';
  await app.store.put('contact', { id: 'ada', firstName: 'Ada', lastName: 'Lund', email });
  // Such a lead was taken for the contact when it came in.
  await app.store.put('lead', { id: 'bo', name: 'Bo Berg', email: 'Info@Lund.example', contactId: 'ada', jobTitle: 'Buyer' });
  await app.store.put('lead', { id: 'again', name: 'Berg, Bo', email });
  await app.store.put('lead', { id: 'dr', name: 'Dr. Ada Lund', email });
  await app.store.put('lead', { id: 'office', name: 'Lund', email });
  const ids = [];
  for (const leadId of ['bo', 'again', 'dr', 'office']) {
    const made = await app.api(convertLead, { leadId });
    ids.push(made.ok && made.contactId);
  }
  expect(ids).toEqual([ids[0], ids[0], 'ada', 'ada']);
  expect(app.store.get('contact', String(ids[0]))).toMatchObject({ firstName: 'Bo', lastName: 'Berg', jobTitle: 'Buyer' });
  expect(app.store.get('contact', 'ada')?.jobTitle).toBeFalsy();
});

test('a lead keeps their place in a sequence, which nobody is in twice', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  for (const name of ['lea', 'max']) await app.store.put('lead', { id: name, name, email: `${name}@marsvik.example` });
  const sequence = await startSequence(app, []);
  await app.use(enrolment).enroll(['lea', 'max'], sequence);
  const made = await app.api(convertLead, { leadId: 'lea' });
  expect(app.store.get('contact', made.ok ? made.contactId : '')?.currentSequence).toBe(sequence);
  await app.store.put('contact', { id: 'max too', email: 'max@marsvik.example' });
  await app.use(enrolment).enroll(['max too'], sequence, { force: true });
  await app.api(convertLead, { leadId: 'max' });
  expect((await statusesOf(app, 'max too')).toSorted()).toEqual([...Array(3).fill('cancelled'), ...Array(3).fill('pending')]);
});

test('whose contact is deleted is an open lead again, and one who wanted no mail gets none', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('lead', { id: 'l1', firstName: 'Karl', lastName: 'Berg', email: 'karl@berg.example' });
  const made = await app.api(convertLead, { leadId: 'l1' });
  const contactId = made.ok ? made.contactId : '';
  await app.store.patch('contact', contactId, { status: 'opt-out' });
  await app.store.remove('contact', contactId);
  await expect.poll(() => app.store.get('lead', 'l1')?.contactId).toBeUndefined();
  const { converted, convertedAt, status } = app.store.get('lead', 'l1')!;
  expect([converted, convertedAt, status]).toEqual([undefined, undefined, undefined]);
  expect(await whyHeld(app, { purpose: 'outreach', to: 'karl@berg.example' })).toBe('opted out of email');
});

test('a lead that came with the parts of their name has it whole, also one who was on file before', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  for (const id of ['new', 'old']) await app.store.put('lead', { id, firstName: 'Karl', lastName: 'Berg' });
  expect(app.store.get('lead', 'new')?.name).toBe('Karl Berg');
  app.store.rawRun(`UPDATE lead SET data = json_remove(data, '$.name') WHERE id = ?`, ['old']);
  await nameWhole(app);
  expect(app.store.get('lead', 'old')?.name).toBe('Karl Berg');
});

test('a lead of an account that became a partner becomes the partner’s person', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  await app.store.put('lead', { id: 'l1', name: 'Ada Lund', company: 'Marsvik', companyId: 'Comp-1' });
  await app.api(convertRecord, { fromType: 'company', id: 'Comp-1', toType: 'partner' });
  const made = await app.api(convertLead, { leadId: 'l1' });
  expect(app.store.get('contact', made.ok ? made.contactId : '')).toMatchObject({ partnerId: 'Comp-1', partnerName: 'Marsvik' });
  // One who only names the partner is theirs too.
  await app.store.put('lead', { id: 'l2', name: 'Bo Orr', company: 'Marsvik, Inc.' });
  const second = await app.api(convertLead, { leadId: 'l2' });
  expect(app.store.get('contact', second.ok ? second.contactId : '')).toMatchObject({ partnerId: 'Comp-1' });
  expect(app.store.count('company')).toBe(0);
});

test('a yes or no that came as a word is one, and who was never converted stays an open lead', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('lead', { id: 'l1', name: 'Ada Lund', converted: 'No', attended: 'Yes', noShow: 'false' } as never);
  const lead = app.store.get('lead', 'l1');
  expect([lead?.converted, lead?.attended, lead?.noShow]).toEqual([undefined, true, undefined]);

  // As an earlier import left them.
  await app.store.put('lead', { id: 'l2', name: 'Bo Ray', converted: true });
  app.store.rawRun(`UPDATE lead SET data = json_set(data, '$.converted', 'No') WHERE id = ?`, ['l1']);
  expect(app.store.get('lead', 'l1')?.converted).toBe('No');
  await openAgain(app);
  expect(['l1', 'l2'].map((id) => app.store.get('lead', id)?.converted)).toEqual([undefined, true]);
});
