import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { leadNews } from '#book/leads/shared/news.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { _ifMoney } from '../../shared/home-price.ts';
import { _ifSpec, addPerson, intakeEmail } from '../../shared/intake.ts';
import { _ifApply, _ifPull, _ifSweep, valueOf } from './forms.ts';

test('money is read as people write it', () => {
  const prices = ['550', '1.2', '$1,250,000', '750k', '2 million', '15', '25000', 'no idea'];
  expect(prices.map((answer) => _ifMoney(answer))).toEqual([550_000, 1_200_000, 1_250_000, 750_000, 2_000_000, 15_000_000, 25_000, 0]);
  expect([_ifMoney('450', false), _ifMoney('0'), _ifMoney(null)]).toEqual([450, 0, 0]);
  const most = ['20% down on 450k', '3 beds under 400k', '$3,000 a month', 'half a million', '1.200.000'];
  expect(most.map((answer) => valueOf('priceMax', answer))).toEqual([450_000, 400_000, '', 500_000, 1_200_000]);
  expect([valueOf('hoaFee', '$95 a month + $200 yearly'), valueOf('sqft', '170 m²')]).toEqual([95, 1830]);
  expect(valueOf('hoaFee', '$350 per month, goes up every year')).toBe(350);
  expect([valueOf('hoaFee', '$600 a year'), valueOf('yearBuilt', 'about 1987, I think')]).toEqual([50, '1987']);
  const hoped = ['2 offers of 380k already', 'we paid 310 in 2016, hoping for 475', 'over 600k'];
  expect(hoped.map((answer) => valueOf('hopedPrice', answer))).toEqual([380_000, 475_000, 600_000]);
  const facts = { baths: '2 full, 1 half', sqft: '~2k', yearBuilt: 'remodeled 2015, built 1926ish', beds: '4 (one in the basement)' };
  expect(Object.entries(facts).map(([field, answer]) => valueOf(field, answer))).toEqual([2.5, 2000, '1926', 4]);
  const approved = [
    'Navy Federal approved us',
    'We were pre-approved',
    'Yes, but we don’t have the letter yet',
    'Haven’t yet',
    'We are not',
    'No',
    'I am working on it',
  ];
  expect(approved.map((answer) => valueOf('preApproved', answer))).toEqual([
    'Navy Federal approved us',
    'Yes',
    'Yes',
    'No',
    'No',
    'No',
    'I am working on it',
  ]);
  // The page cuts longer questions, and their answers would name no field.
  for (const kind of ['buyer', 'seller']) expect(_ifSpec(kind).fields.filter((question) => question.length > 60)).toEqual([]);
  expect(_ifSpec('x')).toMatchObject({ title: _ifSpec('buyer').title, groups: [{ at: 0 }, {}] });
});

test('a seller’s home is the one in their town, and a home that is offered already is not offered twice', async () => {
  const app = await startTestApp(features);
  await app.store.put('property', { id: 'far', name: '12 Main Street', address: '12 Main Street', city: 'Boone', owner: 'Somebody' });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', email: 'dana@lee.example' });
  const add = (city: string, address: string): Promise<unknown> => {
    const person = { firstName: 'Dana', email: 'dana@lee.example', phone: '503 555 0142' };
    return app.api(addPerson, {
      kind: 'seller',
      person,
      home: 'known',
      property: { address, city, beds: '3 or so', baths: 'some' },
      listing: true,
    });
  };
  await add('Cedar', '12 Main Street');
  await add('Cedar', '12 Main St.');
  const homes = await app.store.find('property', {});
  expect(homes.map(({ id, city, owner }) => [id === 'far', city, owner])).toEqual([
    [true, 'Boone', 'Somebody'],
    [false, 'Cedar', 'Dana'],
  ]);
  const own = homes.find(({ id }) => id !== 'far')!;
  expect(await app.store.find('on_market', {})).toMatchObject([{ propertyRef: `property:${own.id}`, sellerRef: 'contact:dana' }]);
  expect(app.store.get('contact', 'dana')).toMatchObject({ phone: '(503) 555-0142' });
  // A home with an owner from the county's roll is the seller's where it names them.
  for (const [id, owner] of Object.entries({ '5 Elm Street': 'ODELL WALTER & ANN', '6 Elm Street': 'KESSLER DANA' }))
    await app.store.put('property', { id, name: id, address: id, city: 'Cedar', owner });
  const walter = { firstName: 'Walter', lastName: 'Odell', email: 'walter@odell.example' };
  for (const address of ['5 Elm St', '6 Elm St'])
    await app.api(addPerson, { kind: 'seller', person: walter, home: 'known', property: { address, city: 'Cedar' } });
  const [him] = await app.store.find('contact', { lastName: 'Odell' });
  expect(['5 Elm Street', '6 Elm Street'].map((id) => app.store.get('property', id)?.ownerRef)).toEqual([`contact:${him!.id}`, undefined]);
  await app.close();
});

test('what a seller says of another home is not written onto the one that they have on file', async () => {
  const app = await startTestApp(features);
  await app.store.put('contact', { id: 'dana', firstName: 'Dana' });
  const known = { address: '12 Main Street', city: 'Cedar', owner: 'Dana', ownerRef: 'contact:dana' };
  await app.store.put('property', { id: 'main', name: '12 Main Street', ...known });
  const answer = (address: string, beds: string) =>
    _ifApply(app, { id: 'form', kind: 'seller', contactId: 'dana' }, {
      kind: 'form',
      at: '2030-01-02T10:00:00.000Z',
      fields: { 'What is its address?': address, 'Which town?': 'Cedar', 'How many bedrooms?': beds },
    } as Act);
  await answer('88 Orchard Way', '5');
  const homes = () => app.store.getAll('property').map(({ address, beds }) => [address, beds]);
  expect(homes()).toEqual([
    ['12 Main Street', undefined],
    ['88 Orchard Way', 5],
  ]);
  // The same home, in fewer words.
  await answer('12 Main', '3');
  expect(homes()[0]).toEqual(['12 Main Street', 3]);
  expect(homes()).toHaveLength(2);
  // The whole address in one line, as people write it: a feed that names its parts is to find the home.
  await answer('55 Harbor View, Cedar, OR 97701', '2');
  expect(await app.store.find('property', { address: '55 Harbor View' })).toMatchObject([{ city: 'Cedar', state: 'OR', zip: '97701' }]);
  // One of which only a name is known is meant where no other has the number.
  await app.store.put('property', { id: 'cabin', name: 'The cabin', ownerRef: 'contact:dana' });
  await app.store.put('property', { id: 'lake', name: '7 Lake Road', address: '7 Lake Road', ownerRef: 'contact:dana' });
  await answer('7 Lakeside Road', '2');
  expect([app.store.get('property', 'cabin')?.beds, app.store.get('property', 'lake')?.beds]).toEqual([undefined, 2]);
  await app.close();
});

test('answers reach the search once, and one that can’t be filed yet is asked for again', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  const person = { firstName: 'Ana', email: 'ana@lee.example' };
  const added = await ida.api(addPerson, { kind: 'buyer', person, form: true, profile: { areas: 'Cedar Bend', bedsMin: '' } });
  expect(added).toMatchObject({ ok: true, contactName: 'Ana', form: { url: expect.stringContaining('/r/') } });
  if (!added.ok || !added.form) return;
  expect(await ida.api(intakeEmail, { id: added.form.id })).toMatchObject({ to: 'ana@lee.example', html: expect.stringContaining('/r/') });
  // Somebody who is on file already is not added again; the one they share a number with is another person.
  expect(await ida.api(addPerson, { kind: 'buyer', person })).toMatchObject({ contactId: added.contactId });
  await ida.store.patch('contact', added.contactId, { phone: '(503) 555-0141' });
  const [same, other] = [{ firstName: 'A.' }, { firstName: 'Marcus' }].map((one) => ({ ...one, phone: '503 555 0141' }));
  expect(await ida.api(addPerson, { kind: 'seller', person: same! })).toMatchObject({ contactId: added.contactId });
  expect(await ida.api(addPerson, { kind: 'seller', person: other! })).toMatchObject({ contactName: 'Marcus' });

  const form = ida.store.get('intake_form', added.form.id)!;
  const fields = {
    'What is the most you want to spend?': '400-450k',
    'Which towns or neighborhoods?': 'Mill Lake',
    'How many bedrooms, at least?': 'three or 4',
  };
  await world.post('/transport', { op: 'roomDelta', room: form.roomToken, kind: 'form', formTitle: 'x', fields, name: 'Ana' });
  const contact = ida.store.get('contact', added.contactId)!;
  await ida.store.remove('contact', contact.id);
  expect(await _ifPull(ida, ida.loadConfig(), form)).toEqual({ ok: true, applied: 0 });
  await ida.store.put('contact', contact);
  await _ifSweep(ida);
  expect(await _ifPull(ida, ida.loadConfig(), form)).toEqual({ ok: true, applied: 0 });
  expect(ida.store.getAll('buyer_need')).toMatchObject([{ areas: 'Cedar Bend', priceMax: 450_000, bedsMin: 3 }]);
  expect(await ida.store.find('note', { kind: 'intake_form' })).toMatchObject([{ text: expect.stringContaining('Mill Lake') }]);
  expect(await ida.api(leadNews, { since: '' })).toMatchObject({ items: [{ title: 'Ana answered your questions', entityId: contact.id }] });
});
