import { expect, test } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { removeType } from '#book/records/shared/type-routes.ts';
import { parse } from '../shared/find/buyer-text.ts';
import { publishFind } from '../shared/find/find.ts';
import { lookAfterLink } from './find/find.ts';
import { createDay, dayBuyers, dayHomes } from '#packs/showings/shared/day-flow.ts';
import { exchange, startTeam } from '../../../../services/cloud/testing-team.ts';
import { installPack } from '#packs/registry/shared/pack.ts';

test('whoever does without a pack’s types takes nothing from colleagues, and no page of theirs goes on asking', async () => {
  await using team = await startTeam(['ida@homes.example', 'tom@homes.example']);
  const [ida, tom] = team.installs;
  for (const app of [ida, tom]) await app.api(installPack, { id: 'real_estate', sample: app === tom });
  const house = tableName('open_house');
  await ida.store.put(house, { id: 'idas', name: 'Open at Cedar' });
  await exchange(ida, tom);
  await exchange(tom, ida);
  // The worked example is the install's own: colleagues have buyers of their own to match.
  expect(['on_market', 'property', 'contact', 'showing_day', 'showing'].map((type) => ida.store.count(tableName(type)))).toEqual([
    0, 0, 1, 0, 0,
  ]);
  expect(tom.store.get(house, 'idas')).not.toBeNull();

  await tom.api(publishFind, {});
  const [buyers, found] = [await tom.api(dayBuyers, { q: 'whitfield' }), await tom.api(dayHomes, { q: 'cedar bend' })];
  if (!buyers.ok || !found.ok) throw new Error('no example');
  const homes = found.homes.slice(0, 1).map(({ id, type }) => ({ id, type, note: '', confirm: false }));
  const { contactIds } = buyers.buyers[0]!;
  const made = await tom.api(createDay, { homes, start: '10:00', mins: 25, breaks: [], contactIds, date: '2999-05-04' });
  const { zevirToken: zevir, zevirLinks = {}, stops = [] } = tom.store.get('showing_day', made.ok ? made.dayId : '')!;
  const person = new URL(Object.values(zevirLinks)[0]!).searchParams.get('p');
  const rate = () => team.post('/showings/rate', { zevir, person, stop: stops[0]!.id, answers: {}, note: '' });
  expect(await rate()).toMatchObject({ ok: true });

  for (const type of ['open_house', 'showing_day', 'buyer_need']) expect(await tom.api(removeType, { type })).toMatchObject({ ok: true });
  await lookAfterLink(tom, 'timer');
  await exchange(tom, ida);
  expect(tom.store.get(house, 'idas')).toBeNull();
  expect(ida.store.get(house, 'idas')).toMatchObject({ name: 'Open at Cedar' });
  await expect.poll(rate).toMatchObject({ ok: false });
  const { token } = tom.loadConfig().findLink!;
  const contact = { first: 'Dana', last: '', email: 'dana@mail.example', phone: '', textConsent: false, hasAgent: '' };
  const sent = { token, words: 'a condo', profile: parse('a condo'), answers: {}, contact };
  expect(await team.post('/find/send', sent)).toMatchObject({ ok: false });
});
