import { expect, test } from 'vitest';
import type { AnyRecord } from '#core/shared/records.ts';
import type { ShowingDay } from '#packs/showings/shared/showing-day.ts';
import { startApp } from './kit/app.ts';

test('the stops of a day are typed in its card: nothing is lost on the way, doubled or left without a home on file', async () => {
  await using app = await startApp({ packs: ['real_estate'] });
  const all = async (type: string): Promise<AnyRecord[]> =>
    ((await (await app.request(`/api/entity/${type}`)).json()) as { records: AnyRecord[] }).records;
  const day = async (): Promise<ShowingDay> => (await all('showing_day'))[0] as ShowingDay;
  const { id, stops: planned = [] } = await day();
  // A line of a stop that the card has no field for.
  const body = JSON.stringify({ record: { id, stops: planned.map((stop) => ({ ...stop, sub: 'Key at the office' })) } });
  await app.request('/api/entity/showing_day', { method: 'POST', body, headers: { 'content-type': 'application/json' } });
  const [listings, properties] = [(await all('on_market')).length, (await all('property')).length];

  const page = await app.open({ viewport: { width: 1440, height: 1100 } });
  page.on('pageerror', ({ message }) => expect(message).toBe(''));
  await page.waitForFunction(() => '_openEntityPage' in globalThis);
  await page.evaluate(`window._openEntityPage('showing_day', ${JSON.stringify(id)})`);
  const card = page.locator('.card[data-edkey=sd_stops]');
  const save = card.getByRole('button', { name: 'Save the stops' });
  const rows = card.locator('[data-sdrow]');
  await card.getByText('3 homes').waitFor();

  // The address box offers what is on file, and a new listing last.
  await card.getByRole('button', { name: 'Add a home' }).click();
  const address = rows.nth(3).getByRole('combobox', { name: 'Address' });
  await address.fill('juniper');
  await page.getByRole('option', { name: '18 Juniper Lane' }).first().waitFor();
  await address.press('ArrowUp');
  await page.getByRole('option', { name: 'Add “juniper” as a new listing', selected: true }).waitFor();
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/day-card-address.png' });
  await address.press('Escape');
  await address.fill('5 Newly Built Road');
  await rows.nth(3).getByLabel('Starts').fill('09:15');

  // Half typed, it outlives somebody who joins, and a look at another record.
  await card.getByRole('searchbox', { name: 'Add somebody' }).fill('walter');
  await card.getByRole('button', { name: /Walter Odell/ }).click();
  await card.locator('#sdPeople').getByText('Walter Odell').waitFor();
  await card.getByText('1 added to it').waitFor();
  expect(await address.inputValue()).toBe('5 Newly Built Road');
  await page.evaluate(`window._openEntityPage('on_market', ${JSON.stringify(planned[0]!.listingId)})`);
  await card.waitFor({ state: 'detached' });
  await page.evaluate(`window._openEntityPage('showing_day', ${JSON.stringify(id)})`);
  expect(await address.inputValue()).toBe('5 Newly Built Road');

  await save.click();
  const notices = page.getByRole('region', { name: 'Notices' });
  await notices.getByText('4 stops saved').waitFor();
  await notices.getByText('1 listing added').waitFor();
  // The first by time now, and the day begins with it.
  expect(await rows.first().getByRole('combobox', { includeHidden: true }).inputValue()).toBe('5 Newly Built Road');
  await page.locator('#edRecordHead [data-fk=time]', { hasText: '9:15 AM' }).waitFor();
  await rows.first().getByLabel('In a few words').fill('All new');
  await save.click();
  await expect.poll(async () => (await day()).stops?.[0]?.headline).toBe('All new');
  const { stops = [] } = await day();
  expect(stops.map(({ address: at, sub }) => [at, sub])).toEqual([
    ['5 Newly Built Road', undefined],
    ...planned.map(({ address: at }) => [at, 'Key at the office']),
  ]);
  expect(stops.every(({ listingId }) => listingId)).toBe(true);
  expect([(await all('on_market')).length, (await all('property')).length]).toEqual([listings + 1, properties + 1]);
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/day-card.png' });
});
