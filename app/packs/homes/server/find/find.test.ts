import { expect, test } from 'vitest';
import { features } from '#features.server.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { zoneUsage } from '#zones/desk/shared/routes.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { parse } from '../../shared/find/buyer-text.ts';
import { findLink, publishFind, rotateFind, type SentBuyer, sendFind } from '../../shared/find/find.ts';
import { _findHome } from './find.ts';

test('who writes by the agent’s link becomes a contact with a search and a page of their own, and is sent it once', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.api(installPack, { id: 'real_estate' });
  await ida.store.put('area', { id: 'a', name: 'Cedar Bend', serve: 'Served' });
  await ida.store.put('area', { id: 'b', name: 'Elm Park', serve: 'No' });
  await ida.store.put('contact', { id: 'dana', firstName: 'Dana', email: 'Dana@Mail.example', phone: '503 555 0100', textOptOut: 'yes' });
  const link = ida.use(_findHome);
  expect(await link.sweep('timer')).toEqual({ state: 'no link', ok: true });
  expect(await ida.api(publishFind, {})).toMatchObject({ ok: true, link: { paused: false } });
  const { token } = ida.loadConfig().findLink!;
  expect(await link.republishIfChanged()).toEqual({ ok: true, skipped: 'unchanged' });

  const send = (words: string, contact: Partial<SentBuyer['contact']>, to = token): Promise<{ ok?: boolean }> =>
    world.post('/find/send', {
      token: to,
      words,
      profile: parse(words),
      answers: { money: 'cash' },
      contact: { first: 'Dana', last: '', email: '', phone: '', textConsent: true, hasAgent: '', ...contact },
    });
  await send('3 beds under 450k in Cedar Bend, no pool', { email: 'dana@mail.example', hasAgent: 'yes' });
  await send('a condo', { first: 'Tom', last: 'Reyes', phone: '(971) 555-0177' });
  expect(await send('anything', {})).toMatchObject({ ok: false });
  expect(await link.sweep('timer')).toMatchObject({ state: 'filed', found: 2, filed: 2, acked: 2, skipped: 0, error: '' });
  expect(await link.sweep('timer')).toMatchObject({ state: 'nothing new', found: 0 });

  const inbox = (contactId: string) => ida.store.find('find_inbox', { contactId });
  const [first] = await inbox('dana');
  expect(first).toMatchObject({ matchedBy: 'email', contactMade: false, needMade: true, zoneMade: true, textOk: false });
  expect(ida.store.get('contact', 'dana')).toMatchObject({ email: 'Dana@Mail.example', hasAgent: 'Yes' });
  expect(ida.store.get('contact', 'dana')?.textConsent).toBeUndefined();
  const need = ida.store.get('buyer_need', first!.needId);
  expect(need).toMatchObject({ priceMax: 450_000, areas: 'Cedar Bend', dealBreakers: 'Pool', searchStatus: 'Active' });
  const tom = (await ida.store.find('contact')).find(({ firstName }) => firstName === 'Tom');
  expect(tom).toMatchObject({ lastName: 'Reyes', contactType: 'Buyer', textConsent: true, textConsentVia: 'find_my_home' });

  // What the agent wrote stays; what the link wrote follows the buyer.
  await ida.store.patch('buyer_need', need!.id, { areas: 'Cedar Bend, Hill Road', notes: 'Likes porches' });
  await send('4 beds under 500k in Elm Park, at least 2 acres', { email: 'dana@mail.example' });
  await link.sweep('timer');
  expect(ida.store.get('buyer_need', need!.id)).toMatchObject({
    priceMax: 500_000,
    areas: 'Cedar Bend, Hill Road',
    notes: 'Likes porches\nFrom the Find my home link: At least 2 acres',
  });
  const pending = (await ida.store.find('automation_pending', { kind: 'qvl.find_buyer' })).filter(({ status }) => status === 'pending');
  expect(pending.filter(({ entityId }) => entityId === 'dana')).toHaveLength(1);
  const notes = (await ida.store.find('note')).filter(({ id }) => id === first!.noteId);
  expect(notes.map(({ text }) => text)).toEqual([
    expect.stringMatching(/^From your Find my home link \(updated 1x\)\.[^]*Earlier, they wrote:\n“3 beds/),
  ]);

  // Homes that fitted when they wrote may be sold by now.
  await ida.store.patch('find_inbox', first!.id, { matches: 99 });
  const sent = await ida.api(sendFind, { id: first!.id });
  expect(sent).toMatchObject({ ok: true, note: 'emailed to Dana@Mail.example' });
  const letter = String(world.smtp.deliveries.at(-1)?.source);
  expect(letter).not.toContain('99 homes');
  expect(letter).toMatch(/right there\.\s+Ida\s/);
  expect(await ida.api(sendFind, { id: first!.id })).toMatchObject({ ok: true, note: 'it had been sent already' });
  const [page] = await ida.store.find('prospect_room', { entityId: first!.zoneId });
  expect(await ida.api(zoneUsage, { id: page!.id })).toMatchObject({
    readers: [{ name: 'Dana', invitedAt: expect.stringMatching(/^2/) }, { own: true }],
  });
  const rows = await link.rows(0);
  expect(rows.map(({ name, sentAt, count, hasAgent }) => [name, sentAt !== '', count, hasAgent])).toEqual([
    ['Dana', true, 2, true],
    ['Tom Reyes', false, 1, false],
  ]);

  // Whom the agent has put on their partner's page gets that one, though their own was made before.
  await send('a garage', { first: 'Kit', last: 'Holt', email: 'kit@mail.example' });
  await link.sweep('timer');
  const [kit] = (await link.rows(0)).filter(({ name }) => name === 'Kit Holt');
  await ida.store.link(first!.zoneId, kit!.contactId);
  // The morning brief and the link's own screen both offer it.
  const twice = await Promise.all([ida.api(sendFind, { id: kit!.id }), ida.api(sendFind, { id: kit!.id })]);
  expect(twice).toMatchObject([{ ok: true }, { ok: true }]);
  expect(world.smtp.deliveries.filter(({ to }) => to.includes('kit@mail.example'))).toHaveLength(1);
  expect(ida.store.get('buyer_zone', first!.zoneId)?.zoneLinks?.[kit!.contactId]).toBeTruthy();
  expect(ida.store.get('buyer_zone', kit!.zoneId)?.roomToken).toBeUndefined();

  // Where the app can't send by itself, the page leaves by the composer, which takes the draft away.
  await send('a condo', { first: 'Eve', last: 'Holt', email: 'eve@mail.example' });
  await link.sweep('timer');
  const [eve] = (await link.rows(0)).filter(({ name }) => name === 'Eve Holt');
  await ida.saveConfig({ emailProvider: undefined, gmailAppPassword: undefined });
  const handed = await ida.api(sendFind, { id: eve!.id });
  expect(handed).toMatchObject({ ok: true, handoff: true });
  await ida.saveConfig(world.smtp.settings);
  const { draftId } = handed as { draftId: string };
  expect(
    await ida.api(sendEmail, { purpose: 'personal', to: ['eve@mail.example'], subject: 'Your home search', text: 'Here', draftId }),
  ).toMatchObject({
    ok: true,
  });
  expect(ida.store.get('find_inbox', eve!.id)?.sentAt).toBeTruthy();
  expect((await ida.store.find('automation_pending', { entityId: eve!.contactId })).map(({ status }) => status)).toEqual(['ran']);

  // Whoever mistypes their address again is no other buyer once the agent has put it right.
  for (const words of ['a condo under 300k', 'a house instead of a condo, over 400k']) {
    await send(words, { first: 'Lee', last: 'Roth', email: 'lee@gmial.example' });
    await link.sweep('timer');
    const [lee, another] = await ida.store.find('contact', { lastName: 'Roth' });
    expect(another).toBeUndefined();
    await ida.store.patch('contact', lee!.id, { email: 'lee@gmail.example' });
  }
  const ofLee = (await ida.store.find('buyer_need')).find(({ buyer }) => buyer === 'Lee Roth');
  expect([ofLee?.priceMin, ofLee?.priceMax || 0, ofLee?.propertyTypes, ofLee?.dealBreakers]).toEqual([400_000, 0, '', 'Condo']);

  // The cards that were handed out before lead to the agent's address only.
  expect(await ida.api(rotateFind, {})).toEqual({ ok: true });
  expect(await send('late', { email: 'late@mail.example' })).toMatchObject({ ok: false });
  expect(await ida.api(findLink, {})).toMatchObject({ link: { paused: false }, agent: { name: 'Ida' }, month: 5 });
  expect(ida.loadConfig().findLink?.token).not.toBe(token);
});
