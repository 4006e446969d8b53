import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { renderPreview } from '#mail/templates/shared/template.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { queueMatches } from '../../shared/matches-routes.ts';
import { buyerPages, personKeys } from '../door.ts';
import { _mqBlock, _mqBody, _mqCompose, _mqEnsureTemplate } from './matches-mail.ts';
import { sentHomes } from './sent-homes.ts';

test('the mail is written from the user’s template, and nothing in it is taken for markup or for a token', () => {
  const block = _mqBlock({
    address: '<b>1 Elm</b> {{notes}}',
    price: '$450,000',
    beds: 3,
    baths: 2,
    sqft: 1850,
    url: 'javascript:alert(1)',
  });
  expect(block).toContain('&lt;b&gt;1 Elm&lt;/b&gt; &#123;&#123;notes}}');
  expect(block).toContain('<b>$450,000</b> · 3 bd · 2 ba · 1,850 sq ft');
  expect(block).not.toContain('See it in');
  expect(_mqBlock({ beds: '0', baths: 0, propertyType: 'Land' })).not.toMatch(/0 b[da]/);
  const context = { first: '<i>Ana</i>', count: 2, blocks: [block, block], zoneUrl: 'https://z.example/r/1' };
  const mail = _mqCompose(
    { subject: '{{count}} {{HOMEWORD}}{{nothing}}', body: 'Hi {{FIRSTNAME}},\nhello\n\n{{ Homes }}\n\n{{zone}}' },
    context,
  );
  expect(mail?.subject).toBe('2 homes');
  expect(mail?.body).toContain('Hi &lt;i&gt;Ana&lt;/i&gt;,<br>hello</p>');
  expect(mail?.body).toContain('<a href="https://z.example/r/1"');
  expect(_mqCompose({ subject: 'x', body: 'Hi {{FirstName}}' }, context)).toBeUndefined();
  // Who wrote their name into the template is not named twice where it stands in for a signature.
  for (const end of ['Best,\nIda Alm\n\n{{signature}}', 'Best,\n\n{{signature}}'])
    expect(
      _mqCompose({ subject: 'x', body: `{{homes}}\n\n${end}` }, { ...context, signature: 'Ida Alm' })?.body.match(/Ida Alm/g),
    ).toHaveLength(1);
  expect(_mqBody('<i>Ana</i>', [block])).toContain('Hi &lt;i&gt;Ana&lt;/i&gt;,');
});

test('a home counts as had by the mail that came furthest, and a cancelled one counts for nothing', async () => {
  const app = await startTestApp(features);
  const put = (id: string, status: string, ...matchListingIds: string[]) =>
    app.store.put('scheduled_email', { id, kind: 'matches', contactId: 'ana', status, matchListingIds, dueAt: `2030-01-0${id}` });
  await put('1', 'cancelled', 'a', 'b');
  await put('2', 'sent', 'b');
  await put('3', 'paused', 'b', 'c');
  const { _mqSentMap, _mqSentByListing } = app.use(sentHomes);
  expect([..._mqSentMap().get('ana')!].map(([home, { status }]) => [home, status])).toEqual([
    ['b', 'sent'],
    ['c', 'paused'],
  ]);
  expect(_mqSentByListing().get('b')).toEqual({ emailed: 1, sent: 1, held: 0 });
  const template = await _mqEnsureTemplate(app);
  await app.store.patch('followup', template!.id, { subject: 'Mine' });
  expect(await _mqEnsureTemplate(app)).toMatchObject({ subject: 'Mine' });
  await app.close();
});

test('any template tells a buyer of the homes that fit their search, and of new ones until they were mailed', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: true });
  const [need] = await app.store.find('buyer_need', { name: 'Ana Whitfield — search' });
  const contactId = need!.buyerRef!.replace('contact:', '');
  const preview = async (body: string): Promise<string> => {
    const answer = await app.api(renderPreview, { body, contactId });
    return answer.ok ? answer.rendered : answer.error;
  };
  expect(await preview('{{high_fits}}')).toMatch(/^<table[^]*<b>18 Juniper Lane<\/b>/);
  const count = Number(await preview('{{count}}'));
  expect(await preview('{{intro}}{{homes}}')).toContain('18 Juniper Lane');

  const [juniper] = await app.store.find('on_market', { property: '18 Juniper Lane' });
  await app.store.put('scheduled_email', { id: 's', sequenceId: 'q', contactId, status: 'sent', matchListingIds: [juniper!.id] });
  expect(Number(await preview('{{count}}'))).toBe(count - 1);
  expect(await preview('{{homes}}')).not.toContain('18 Juniper Lane');
  expect(await preview('{{all_fits}}')).toContain('18 Juniper Lane');
  await app.close();
});

test('a mail that waits loses the home that was sold, and tells the new price of another', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: true });
  await app.saveConfig({ userName: 'Ida Alm' });
  const home = async (property: string) => (await app.store.find('on_market', { property }))[0]!;
  const [juniper, alder] = [await home('18 Juniper Lane'), await home('1260 Alder Street')];
  const people = await app.store.find('contact');
  const idOf = (name: string): string => people.find(({ firstName }) => firstName === name)!.id;
  const queue = (listingIds: string[], ...names: string[]) =>
    app.api(queueMatches, { listingIds, contactIds: names.map(idOf), anyFit: true });
  // As forms and lists have it; a letter doesn't shout.
  await app.store.patch('contact', idOf('Marcus'), { firstName: 'MARCUS', lastName: 'WHITFIELD' });
  await queue([juniper.id, alder.id], 'Ana', 'Marcus');
  await queue([juniper.id], 'Priya');
  const mailTo = async (name: string) => (await app.store.find('scheduled_email', { contactId: idOf(name) }))[0]!;
  const edited = await mailTo('Marcus');
  expect(edited.inlineBody).toContain('Hi Marcus,');
  await app.store.patch('scheduled_email', edited.id, { inlineBody: `${edited.inlineBody}<p>See you on Sunday</p>` });

  await app.store.patch('on_market', juniper.id, { listingStatus: 'Sold' });
  await app.store.patch('on_market', alder.id, { listPrice: 399_000 });
  await app.use(buyerPages).settle();
  const anas = await mailTo('Ana');
  expect(anas).toMatchObject({ status: 'paused', matchListingIds: [alder.id], inlineSubject: '1 home picked for you' });
  // Without a signature the letter ends with who wrote it.
  expect(anas.inlineBody).toMatch(/^(?![^]*Juniper)[^]*\$399,000[^]*Ida Alm/);
  // Nobody's own words are written over.
  const pauseReason = 'No longer for sale: 18 Juniper Lane';
  expect(await mailTo('Marcus')).toMatchObject({ status: 'paused', pauseReason, inlineBody: expect.stringContaining('Sunday') });
  expect(await mailTo('Priya')).toMatchObject({ status: 'cancelled', cancelReason: pauseReason });
  expect(await queue([juniper.id], 'Ana')).toMatchObject({ queued: [], skipped: [{ name: '18 Juniper Lane' }] });

  // A second listing of a home that they had is no other home.
  const again = { property: alder.property, propertyRef: alder.propertyRef, listingStatus: 'Active', listPrice: 399_000 };
  await app.store.put('on_market', { id: 'twin', name: 'Alder, by the MLS', ...again });
  expect(await queue(['twin'], 'Ana')).toMatchObject({ queued: [], already: [{ name: 'Ana Whitfield' }] });
  // Nobody has had what still waits to be read by the agent.
  expect(await queue([alder.id], 'Ana')).toMatchObject({ queued: [], already: [{ held: true }] });

  // Nor does a search that rests bring anybody a mail.
  const [need] = await app.store.find('buyer_need', { name: 'Ana Whitfield — search' });
  expect(need?.matches?.rows.map(({ address }) => address)).not.toContain('18 Juniper Lane');
  await app.store.patch('buyer_need', need!.id, { searchStatus: 'Paused' });
  const other = await home('88 Orchard Way');
  expect(await app.api(queueMatches, { listingIds: [other.id], minFit: 'low' })).toMatchObject({
    queued: [],
    skipped: [{ name: 'Ana Whitfield', why: 'Their search is set to “Paused”.' }],
  });
  // Of two searches, the one that goes on counts.
  await app.store.put('buyer_need', { ...need!, id: 'second', searchStatus: 'Active' });
  expect(await app.api(queueMatches, { listingIds: [other.id], minFit: 'low' })).toMatchObject({
    already: [{ name: 'Ana Whitfield' }],
    skipped: [],
  });

  // A colleague's client gets a mail only from whoever picks them.
  await app.store.patch('contact', idOf('Ana'), { syncedFromInstall: 'inst_b9066173cbe8124f' }, { actor: 'sync' });
  expect(await app.api(queueMatches, { listingIds: [other.id], minFit: 'low', resend: true })).toMatchObject({
    queued: [],
    skipped: expect.arrayContaining([{ name: 'Ana Whitfield', why: 'A colleague looks after them.' }]),
  });

  await app.store.patch('contact', idOf('Priya'), { status: 'undeliverable' });
  expect(await queue([other.id], 'Priya')).toMatchObject({ queued: [], skipped: [{ why: 'Their email came back.' }] });
  await app.close();
});

test('nobody is written to of a home that they were shown or put aside, unless the agent picks it for them', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: true });
  const idOf = async (property: string): Promise<string> => (await app.store.find('on_market', { property }))[0]!.id;
  const [juniper, alder] = [await idOf('18 Juniper Lane'), await idOf('1260 Alder Street')];
  const home = { address: '5 Elm Lane', city: 'Cedar Bend', beds: 3, baths: 2, propertyType: 'Single Family' };
  await app.store.put('property', { id: 'elm', ...home });
  await app.store.put('on_market', { id: 'new', name: 'Elm', propertyRef: 'property:elm', listPrice: 420_000, listingStatus: 'Active' });
  const ana = (await app.store.find('contact', { firstName: 'Ana' }))[0]!;
  const [zone] = app.store.getAll('buyer_zone');
  await app.store.put('showing', { id: 'seen', listingId: juniper, buyerRef: `contact:${ana.id}`, showingDate: '2020-05-04' });
  await app.store.patch('buyer_zone', zone!.id, { hiddenHomes: { [app.use(personKeys)._zevirPersonKey(ana.id)]: [alder] } });
  const ask = { contactIds: [ana.id], minFit: 'low' as const };
  await app.api(queueMatches, { ...ask, listingIds: [juniper, alder, 'new'] });
  expect(await app.store.find('scheduled_email', { contactId: ana.id })).toMatchObject([{ matchListingIds: ['new'] }]);
  expect(await app.api(queueMatches, { ...ask, listingIds: [juniper], anyFit: true })).toMatchObject({ queued: [{ listings: 1 }] });
  // A second press with one more home leaves no mail that repeats the first.
  await app.api(queueMatches, { ...ask, listingIds: [juniper, alder], anyFit: true, resend: true });
  const waiting = await app.store.find('scheduled_email', { contactId: ana.id, status: 'paused' });
  expect(waiting.map(({ matchListingIds }) => matchListingIds)).toEqual([['new'], [juniper, alder]]);
  await app.close();
});
