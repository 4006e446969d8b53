import { expect, test } from 'vitest';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { features } from '#features.server.ts';
import { manageAgent } from '#packs/homes/shared/listing-agents.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { bookShowing, changeShowing, listingShowings } from '../../shared/listing-showings.ts';
import { pullAnswers } from '../ratings/answers.ts';

test('another agent books a home once, is mailed the way in, and what her buyers say lands on the listing', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.api(installPack, { id: 'real_estate', sample: true });
  const home = async (property: string) => (await ida.store.find('on_market', { property }))[0]!;
  const [juniper, harbor] = [await home('18 Juniper Lane'), await home('55 Harbor View')];
  await ida.store.patch('on_market', juniper.id, { showingInstructions: 'Side door\nMind the cat', lockboxCode: '4411' });
  const booking = {
    listingId: juniper.id,
    listingType: 'on_market',
    date: '2030-01-05',
    time: '11:00',
    agentName: 'Vi Moss',
    agentEmail: 'vi@mill.example',
    agentPhone: '',
    brokerage: 'Mill Homes',
    notes: '',
    source: 'manual',
  };
  const before = world.smtp.deliveries.length;
  const mistyped = { ...booking, agentEmail: 'vi@mill' };
  expect(await ida.api(bookShowing, mistyped)).toMatchObject({ ok: false, error: 'vi@mill is no email address.' });
  const copied = { ...booking, agentEmail: 'Vi Moss <vi@mill.example>' };
  const both = await Promise.all([ida.api(bookShowing, booking), ida.api(bookShowing, copied)]);
  expect(both).toMatchObject([{ published: true, mail: { ok: true } }, { duplicate: true }]);
  const mail = String(world.smtp.deliveries[before]?.source).replaceAll('=\r\n', '');
  expect([world.smtp.deliveries.length, mail]).toEqual([before + 1, expect.stringMatching(/Side door<br>Mind the cat[^]*4411[^]*zevir/)]);
  // Another agent's listing books here once the user manages hers.
  const theirs = { ...booking, listingId: harbor.id };
  expect(await ida.api(bookShowing, theirs)).toMatchObject({ ok: false, error: expect.stringContaining('Dana Kessler’s listing') });
  await ida.api(manageAgent, { name: 'Dana Kessler', on: true });
  expect(await ida.api(bookShowing, { ...theirs, agentEmail: '' })).toMatchObject({ ok: true, mail: { ok: false } });

  // Her buyers come by one link, each under a key and a name of their own.
  const id = both[0]!.ok ? both[0]!.id : '';
  const day = ida.store.get('showing_day', id)!;
  const [page, stop] = [new URL(day.zevirAgentUrl!), day.stops![0]!.id];
  const zevir = page.searchParams.get('r')!;
  const rate = (person: string, name = '') =>
    world.post('/showings/rate', { zevir, person, name, stop, answers: { how_interested_are_you: 'want_it' }, note: name && 'Sunny' });
  expect(await rate('guest-1234567890abcdef', 'Lou')).toMatchObject({ ok: true });
  expect(await rate(page.searchParams.get('p')!)).toMatchObject({ ok: true });
  expect(await rate('guest')).toMatchObject({ ok: false });
  await pullAnswers(ida);
  const shown = await ida.api(listingShowings, { listingId: juniper.id });
  expect(shown).toMatchObject({
    own: { mine: true },
    showings: [{ when: 'Sat, Jan 5 · 11:00 AM', answers: 2, buyers: 1, feedback: [{ who: 'Lou', note: 'Sunny' }, {}] }, {}],
  });
  expect((await home('18 Juniper Lane')).sdFeedback).toMatchObject({ structured: { n: 1 } });

  // Moved, it is told of at its new hour, in the mail and on the page; called off, it leaves its slot.
  await ida.store.patch('showing_day', id, { time: '14:00' });
  expect(await ida.api(changeShowing, { id, action: 'resend' })).toMatchObject({ ok: true });
  expect(String(world.smtp.deliveries.at(-1)?.source)).toContain('2:00 PM');
  expect(await (await fetch(page)).text()).toContain('"at":"14:00"');
  // Once she was there, she is asked what her buyers thought, and given no code any more.
  await ida.store.patch('showing_day', id, { date: '2020-01-05' });
  expect(await ida.api(changeShowing, { id, action: 'resend' })).toMatchObject({ ok: true });
  const thanks = String(world.smtp.deliveries.at(-1)?.source);
  expect(thanks).toContain('Thank you for showing');
  expect(thanks).not.toContain('4411');
  await ida.store.patch('showing_day', id, { status: 'Cancelled', date: '2030-01-05' });
  expect(await ida.api(changeShowing, { id, action: 'resend' })).toMatchObject({ ok: false });
  expect(await ida.api(bookShowing, { ...booking, time: '14:00', agentEmail: '' })).not.toHaveProperty('duplicate');
  expect(await ida.api(changeShowing, { id, action: 'delete' })).toMatchObject({ ok: true });
  expect([(await fetch(page)).status, ida.store.get('showing_day', id)]).toEqual([404, null]);
  expect((await home('18 Juniper Lane')).sdFeedback).toMatchObject({ structured: { n: 1 } });
});
