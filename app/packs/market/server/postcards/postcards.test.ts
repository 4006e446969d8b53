import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { _parseCsvBuffer } from '#core/server/csv.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { startCounties, type Counties } from '../../../../../services/stand-ins/counties.ts';
import { probeCounty, saveSource } from '../../shared/county.ts';
import { buildMailer, mailerOptions, previewMailer, revealMailer, type MailerOptions } from '../../shared/postcard.ts';
import { _mlrSpec } from './mailings.ts';

let app: TestApp;
let counties: Counties;
beforeAll(async () => {
  [app, counties] = await Promise.all([startTestApp(features, { mayReach: () => true }), startCounties()]);
  const [one, other] = [counties.layers[0]!.parcels[10]!, counties.layers[0]!.parcels[15]!];
  [one.attributes['MAIL_ADDR_1'], other.attributes['MAIL_ADDR_1']] = ['PO BOX 12', 'P.O. BOX 12'];
  await app.saveConfig({ ...counties.config, userEmail: 'ida@homes.example', userName: 'Ida <Berg>' });
  await app.api(installPack, { id: 'real_estate', sample: true });
  const url = counties.layerUrl(counties.layers[0]!);
  const probe = await app.api(probeCounty, { url });
  if (!probe.ok) throw new Error(probe.error);
  await app.api(saveSource, { county: '__custom', url, map: probe.map, name: 'Clatsop County', nameOrder: 'last-first', zips: '97103' });
});
afterAll(() => Promise.all([app.close(), counties.close()]));

const options = async (): Promise<MailerOptions> => {
  const answer = await app.api(mailerOptions, {});
  if (!answer.ok) throw new Error(answer.error);
  return answer;
};

test('a request is brought to its normal form', () => {
  expect(
    _mlrSpec({
      kind: 'poster',
      listingId: 'L1',
      audience: { mode: 'around', feet: 0 },
      filters: { who: 'nobody' as 'away' },
      message: ` ${'a'.repeat(700)}`,
    }),
  ).toMatchObject({
    kind: 'market',
    audience: { mode: 'around', listingId: 'L1', feet: 1320 },
    filters: { homesOnly: true, who: 'everyone', skipCompanies: false },
    message: 'a'.repeat(600),
    orResident: true,
    addressed: false,
  });
  expect(_mlrSpec({ homesOnly: false, who: 'away', orResident: false })).toMatchObject({
    filters: { homesOnly: false, who: 'away' },
    orResident: false,
  });
});

test('an area’s sales come as a card of nine inches and a list with one row a mailbox', async () => {
  const { areas, sources } = await options();
  expect(areas).toMatchObject([{ label: 'zip 97103', canMarket: true }]);
  const audience = { mode: 'area', key: areas[0]!.key };
  const preview = await app.api(previewMailer, { kind: 'market', audience, license: 'OR 2012' });
  if (!preview.ok) throw new Error(preview.error);
  // 200 homes: the town hall gets no card, one owner with four of them gets one, and so does a box written in two ways.
  expect(preview.audience).toMatchObject({ cards: 195, homes: 199, left: { filtered: 1 }, more: false });
  expect(preview.html).toContain('What homes in zip\u00A097103 sold for this year');
  expect(preview.html).toContain('Ida &lt;Berg&gt;');
  expect(preview.html).toContain('or current resident');
  expect(preview).toMatchObject({
    content: { kind: 'market', priceKnown: true },
    defaults: { headline: '25 homes near you changed hands' },
  });

  const built = await app.api(buildMailer, { kind: 'market', audience, license: 'OR 2012' });
  if (!built.ok) throw new Error(built.error);
  const pdf = (await readFile(join(built.mailer.dir, 'postcard.pdf'))).toString('latin1');
  expect(pdf.match(/\/MediaBox ?\[0 0 648 432\]/g)).toHaveLength(2);
  const { headers, rows } = _parseCsvBuffer(await readFile(join(built.mailer.dir, 'mailing-list.csv')));
  expect([headers.length, rows.length, built.mailer.cards]).toEqual([13, 195, 195]);
  const boxes = rows.map((row) => row.slice(3, 8).join());
  expect(new Set(boxes).size).toBe(boxes.length);
  expect(rows.find(([name]) => name === 'Tide Holdings LLC')).toMatchObject({
    1: 'or Current Resident',
    3: '9 PIER SQ STE 4',
    7: '97209',
    8: '1234',
    10: 'no',
    11: '4',
  });

  expect(await options()).toMatchObject({ license: 'OR 2012', recent: [{ cards: 195 }] });
  expect(await app.api(revealMailer, { id: built.mailer.id })).toMatchObject({ ok: true });
  await rm(built.mailer.dir, { recursive: true });
  expect(await app.api(revealMailer, { id: built.mailer.id })).toMatchObject({
    error: `The files for that mailing are gone from ${built.mailer.dir}.`,
  });

  const zip = { mode: 'zip', source: sources[0]!.id, zip: '97138' };
  const who = async (more: object): Promise<number> => {
    const answer = await app.api(previewMailer, { audience: zip, ...more });
    return answer.ok ? answer.audience.cards : -1;
  };
  const [everyone, away, live, people] = [
    await who({}),
    await who({ who: 'away' }),
    await who({ who: 'live-there' }),
    await who({ audience, skipCompanies: true }),
  ];
  expect([everyone, away + live, people]).toEqual([100, 100, 194]);
  expect(await app.api(previewMailer, { audience: { ...zip, zip: '971' } })).toMatchObject({
    error: 'Type the zip the cards go to, in five digits.',
  });
});

test('the agent’s license and the fine print stay on the card, however long its words are', async () => {
  const { areas } = await options();
  const lines = [
    'Three homes on your street sold.',
    'What would yours bring?',
    '- A free price check\n- No sign in the yard',
    'Call me, or come by.',
  ];
  const request = {
    audience: { mode: 'area', key: areas[0]!.key },
    license: 'Licensed in Oregon 2012',
    headline: 'What the homes on your street have sold for this year',
  };
  for (const message of [[...lines, ...lines, 'Yours,\nIda'].join('\n\n'), 'I have sold homes here for years. '.repeat(17)]) {
    const built = await app.api(buildMailer, { ...request, message });
    if (!built.ok) throw new Error(built.error);
    const data = new Uint8Array(await readFile(join(built.mailer.dir, 'postcard.pdf')));
    const pdf = await getDocument({ data, verbosity: 0 }).promise;
    const { items } = await (await pdf.getPage(2)).getTextContent();
    const found = items.flatMap((item) => ('str' in item && /Licensed|Equal/.test(item.str) ? [item.transform[5] as number] : []));
    await pdf.loadingTask.destroy();
    expect(found).toHaveLength(2);
    // In points from the lower edge.
    expect(Math.min(...found)).toBeGreaterThan(20);
  }
});

test('a card about a listing goes around it, with its photo, and never about another agent’s', async () => {
  const [listing] = await app.store.find('on_market', { property: '18 Juniper Lane' });
  await app.store.patch('on_market', listing!.id, { listingStatus: 'Sold' });
  const { listings } = await options();
  const sold = listings.find(({ suggest }) => suggest === 'just_sold')!;
  expect(sold.label).toBe('18 Juniper Lane');
  const propertyId = listing!.propertyRef!.replace('property:', '');
  await app.store.patch('property', propertyId, { lat: 46.182, lon: -123.826 });
  const photo = await sharp({ create: { width: 3000, height: 2000, channels: 3, background: '#7aa' } })
    .png()
    .toBuffer();
  await app.use(documentFiling).file({ entityType: 'property', entityId: propertyId, filename: 'front.png', mimeType: 'image/png' }, photo);
  const request = { kind: 'just_sold', listingId: sold.id, audience: { mode: 'around', feet: 660 }, message: 'Hello <neighbour>' };
  const preview = await app.api(previewMailer, request);
  expect(preview).toMatchObject({ ok: true, content: { label: '18 Juniper Lane', hasPhoto: true, priceKnown: false } });
  expect(preview.ok && preview.audience.cards).toBeGreaterThan(5);
  expect(preview.ok && preview.audience.cards).toBeLessThan(60);
  expect(preview.ok && preview.html).toContain('Hello &lt;neighbour&gt;');

  // The seller had bought it with the same agent.
  const bought = { propertyRef: listing!.propertyRef!, transactionStatus: 'Closed', closingDate: '2019-05-04', salePrice: 250_000 };
  await app.store.put('transaction', { id: 'T0', ...bought });
  expect(await app.api(previewMailer, request)).toMatchObject({ content: { priceKnown: false } });
  await app.store.put('transaction', {
    id: 'off',
    listingRef: `on_market:${sold.id}`,
    transactionStatus: 'Fell through',
    salePrice: 399_000,
  });
  expect(await app.api(previewMailer, request)).toMatchObject({ content: { priceKnown: false } });
  await app.store.put('transaction', {
    id: 'T1',
    listing: listing!.name!,
    listingRef: `on_market:${sold.id}`,
    transactionStatus: 'Pending',
    salePrice: 391_000,
  });
  expect(await app.api(previewMailer, request)).toMatchObject({ content: { priceKnown: true } });
  expect(await app.api(previewMailer, { ...request, kind: 'market' })).toMatchObject({
    error: expect.stringContaining('A market card is about an area'),
  });

  const others = (await app.store.find('on_market')).find(({ id }) => !listings.some((own) => own.id === id));
  expect(others?.listingAgent).toBe('Dana Kessler');
  expect(await app.api(previewMailer, { ...request, listingId: others!.id })).toMatchObject({
    error: expect.stringContaining('This listing is Dana Kessler’s.'),
  });
});
