import { expect, test } from 'vitest';
import { features } from '#features.server.ts';
import type { App } from '#core/server/app.ts';
import { publishZone } from '#zones/hub/shared/zone.ts';
import { trackingFigures } from '#outreach/tracking/server/door.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { correctReader, inviteByAddress, sendInvites, sendUpdate } from '../shared/invite-routes.ts';

const elin = { id: 'Cont-1', name: 'Elin Berg', email: 'elin@marsvik.example' };
const tom = { id: 'Cont-2', name: 'Tom Dahl', email: 'tom@marsvik.example' };

async function publish(app: App, contacts: (typeof elin)[], password = ''): Promise<string> {
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  const blocks = [
    { kind: 'pricing', title: 'Only Tom’s', note: 'For the cold room', audIds: [tom.id] },
    { kind: 'docs', title: 'Papers', rows: [{ label: 'Terms', url: 'https://quill.example/terms' }] },
    { kind: 'overview', title: 'Now' },
  ];
  const answer = await app.api(publishZone, { entityId: 'Comp-1', title: 'The cold room', contacts, password, blocks });
  return answer.ok ? answer.id : '';
}

test('each reader is invited once with their own link, and a corrected address gets the same link without a publish', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.store.put('contact', { ...elin, firstName: 'Elin', companyId: 'Comp-1' });
  const id = await publish(app, [elin, tom], 'herring');
  const zone = (): NonNullable<ReturnType<typeof app.store.get<'prospect_room'>>> => app.store.get('prospect_room', id)!;
  const refs = Object.keys(zone().content?.viewers ?? {});
  const [ofElin = '', ofTom = ''] = refs;
  const { publishedAt } = zone();
  const mails = (): string[][] =>
    world.smtp.deliveries.map(({ to, source }) => {
      const mail = source.toString().replace(/=\r\n/g, '').replaceAll('=3D', '=');
      return [
        to.join(),
        ...refs.filter((ref) => mail.includes(`p=${ref}`)),
        ...(/herring/.exec(mail) ?? []),
        ...(/Only Tom/.exec(mail) ?? []),
      ];
    });

  const answers = await Promise.all([app.api(sendInvites, { id, refs }), app.api(sendInvites, { id, refs })]);
  expect(answers.map((one) => (one.ok ? one.sent + one.skipped.length : 0))).toEqual([2, 2]);
  expect(mails().sort()).toEqual([
    [elin.email, ofElin],
    [tom.email, ofTom, 'Only Tom'],
  ]);

  // Who opened an invite is known from then on.
  const links = world.smtp.deliveries.flatMap(({ source }) => {
    const mail = source.toString().replace(/=\r\n/g, '').replaceAll('=3D', '=').replaceAll('&amp;', '&');
    return /<img src="([^"]*[?&]t=[^"]*)" width="1"/.exec(mail)?.[1] ?? [];
  });
  expect(links).toHaveLength(2);
  for (const link of links) await fetch(link);
  await app.use(trackingFigures).sync();
  expect(await app.store.find('email_track', { via: 'zone_invite' })).toMatchObject(
    Array.from({ length: 2 }, () => ({ entityId: 'Comp-1', viewerKind: 'buyer', openCount: 1 })),
  );

  expect(await app.api(correctReader, { id, ref: ofElin, email: ' Elin@Marsvik.no ' })).toEqual({ ok: true, email: 'elin@marsvik.no' });
  expect(await app.api(correctReader, { id, ref: ofElin, email: 'elin' })).toMatchObject({ ok: false });
  expect(zone().inviteLog?.[ofElin]?.at).toBeUndefined();
  expect(await app.api(sendInvites, { id, refs: [ofElin] })).toMatchObject({ sent: 1 });
  expect(mails().at(-1)).toEqual(['elin@marsvik.no', ofElin]);
  expect(zone().publishedAt).toBe(publishedAt);
  expect(app.store.get('contact', elin.id)?.email).toBe('elin@marsvik.no');

  const recipients = [{ email: 'ELIN@marsvik.no' }, { email: 'stranger@marsvik.example' }];
  expect(await app.api(inviteByAddress, { id, recipients, note: 'As promised' })).toMatchObject({
    sent: 1,
    results: [{ ok: true }, { ok: false }],
  });
  expect(mails().slice(-2)).toEqual([
    ['elin@marsvik.no', ofElin],
    ['ann@quill.example', ofElin],
  ]);

  await app.store.patch('contact', elin.id, { email: 'elin@berg.example' });
  await expect.poll(() => zone().content?.viewers?.[ofElin]?.email).toBe('elin@berg.example');
  expect(await app.api(sendInvites, { id, refs: [ofElin], resend: true })).toMatchObject({ sent: 1 });
  expect(mails().at(-1)).toEqual(['elin@berg.example', ofElin]);

  // A form that has stood open since before then names the old address.
  await publish(app, [elin, tom], 'herring');
  expect(zone().content?.viewers?.[ofElin]?.email).toBe('elin@berg.example');
});

test('a couple with one address get an invite each, with the link that is theirs', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const both = [elin, { ...tom, email: elin.email }];
  const id = await publish(app, both);
  const readers = Object.entries(app.store.get('prospect_room', id)?.content?.viewers ?? {});
  const invitedSince = (at: number): string[] =>
    world.smtp.deliveries.slice(at).flatMap(({ to, source }) => {
      const mail = source.toString().replace(/=\r\n/g, '').replaceAll('=3D', '=');
      return to.join() === elin.email ? readers.filter(([ref]) => mail.includes(`p=${ref}`)).map(([, { name = '' }]) => name) : [];
    });
  expect(await app.api(inviteByAddress, { id, recipients: both.slice(1) })).toMatchObject({ sent: 1 });
  expect(invitedSince(0)).toEqual([tom.name]);
  const sent = world.smtp.deliveries.length;
  expect(await app.api(inviteByAddress, { id, recipients: both })).toMatchObject({ sent: 2 });
  expect(invitedSince(sent)).toEqual([elin.name, tom.name]);
});

test('an invite to a zone without a logo bears the one of the settings', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.saveConfig({ orgLogo: 'data:image/png;base64,iVBORw0KGgoAAAAN' });
  const id = await publish(app, [elin]);
  expect(await app.api(inviteByAddress, { id, recipients: [elin] })).toMatchObject({ sent: 1 });
  expect(world.smtp.deliveries[0]?.source.toString()).toMatch(/cid:zvlogo2[^]*Content-ID: <zvlogo2>[^]*iVBORw0KGgoAAAAN/i);
});

test('word of what is new goes to those who were ticked, and a failed mail counts for nobody', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const id = await publish(app, [elin]);
  const [ref = ''] = Object.keys(app.store.get('prospect_room', id)?.content?.viewers ?? {});
  expect(await app.api(sendUpdate, { id, refs: [ref], headline: ' ' })).toMatchObject({ ok: false });
  expect(await app.api(sendUpdate, { id, refs: [ref, 'gone'], headline: 'Pricing <is> in', docLabel: 'Quote' })).toMatchObject({
    sent: 1,
    failed: 1,
  });
  const text = 'Pricing <is> in\n\nMailed from The cold room to Elin Berg';
  expect(app.store.getAll('note')).toMatchObject([{ entityType: 'company', entityId: 'Comp-1', text }]);
  const [mail] = world.smtp.deliveries;
  expect(mail?.source.toString()).toMatch(/Subject: Pricing <is> in[^]*New in the zone: Quote[^]*Pricing &lt;is&gt; =?\s*in/);

  // Several at once get it while they take mail; to write to one alone is up to the user.
  const both = await publish(app, [elin, tom]);
  const refs = Object.keys(app.store.get('prospect_room', both)?.content?.viewers ?? {});
  const ofTom = refs.find((one) => app.store.get('prospect_room', both)?.content?.viewers?.[one]?.email === tom.email) ?? '';
  await app.store.put('contact', { ...tom, status: 'opt-out' });
  const news = { id: both, headline: 'The plan' };
  const held = { ref: ofTom, error: 'opted out of email', held: true };
  expect(await app.api(sendUpdate, { ...news, refs })).toMatchObject({ sent: 1, failed: 0, errors: [held] });
  expect(await app.api(sendUpdate, { ...news, refs: [ofTom] })).toMatchObject({ sent: 1, errors: [] });

  await world.restartCloud(async () => {
    expect(await app.api(sendInvites, { id, refs: [ref] })).toMatchObject({ ok: true, sent: 0, failed: 1 });
  });
  expect(await app.api(sendInvites, { id, refs: [ref] })).toMatchObject({ sent: 1, skipped: [] });
});
