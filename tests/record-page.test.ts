import { expect, test } from 'vitest';
import type { Page } from 'playwright-core';
import { startApp, type RunningApp } from './kit/app.ts';

const names = ['Hull', 'Sail', 'Rudder', 'Keel', 'Mast', 'Deck', 'Anchor', 'Bell'];
/** Six cards, with room for more between the third row and the fifth. */
const cells = [
  [1, 1, 6],
  [7, 1, 6],
  [1, 2, 6],
  [7, 2, 6],
  [1, 5, 6],
  [7, 5, 6],
] as const;

/** The page's own way of adding cards, as a feature does it. */
async function addSections(page: Page): Promise<void> {
  await page.evaluate((labels) => {
    const own = window as unknown as { registerSection(section: object): void; _raw(text: string): unknown };
    for (const label of labels) own.registerSection({ type: label.toLowerCase(), label, defaultSize: { w: 6, h: 1 }, renderEntity: () => own._raw(`<p>${label}</p>`) });
  }, names);
}

async function placesOf(app: RunningApp): Promise<string[]> {
  const { layout } = (await (await app.request('/api/entity-layout?type=company')).json()) as { layout: { type: string; x: number; y: number; page?: string }[] };
  return layout.flatMap(({ type, x, y }) => (type === '__pages' ? [] : [`${type} ${x},${y}`]));
}

/** A window on the page of a company whose layout has the six cards. */
async function openPage(app: RunningApp): Promise<Page> {
  const layout = cells.map(([x, y, w], at) => ({ type: names[at]?.toLowerCase(), enabled: true, x, y, w, h: 1 }));
  await app.request('/api/entity-layout', { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify({ type: 'company', layout }) });
  const page = await app.open();
  await page.getByRole('button', { name: 'Find anything' }).waitFor();
  await addSections(page);
  await page.evaluate(() => (window as unknown as { _openEntityPage(type: string, id: string): unknown })._openEntityPage('company', 'company-1'));
  await page.getByRole('heading', { name: 'Marsvik Seafood' }).waitFor();
  return page;
}

test('cards that are added to a page land below all others, and stay there after a restart', async () => {
  await using app = await startApp({ companies: 10, arranged: true });
  const page = await openPage(app);
  await page.getByRole('button', { name: 'Customize layout' }).click();
  for (const name of ['Anchor', 'Bell']) await page.getByLabel('Cards to add').getByRole('button', { name }).click();
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByRole('heading', { name: 'Bell' }).waitFor();
  const expected = [...cells.map(([x, y], at) => `${names[at]?.toLowerCase()} ${x},${y}`), 'anchor 1,6', 'bell 1,7'];
  expect(await placesOf(app)).toEqual(expected);

  await app.restart();
  expect(await placesOf(app)).toEqual(expected);
});

test('a card is dragged to a free place and pulled taller by hand', async () => {
  await using app = await startApp({ companies: 10, arranged: true });
  const page = await openPage(app);
  await page.getByRole('button', { name: 'Arrange cards' }).click();
  const drag = async (handle: string, right: number, down: number): Promise<void> => {
    const { x, y, width, height } = (await page.getByRole('button', { name: handle }).boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
    await page.mouse.move(x + width / 2, y + height / 2);
    await page.mouse.down();
    await page.mouse.move(x + right, y + down, { steps: 5 });
    await page.mouse.up();
  };
  await drag('Move Hull', 0, 2 * 88);
  await expect.poll(() => placesOf(app)).toContain('hull 1,3');
  await drag('Resize Sail', 0, 88);
  await expect.poll(() => placesOf(app)).toContain('keel 7,3');
  await page.getByText('✓ Saved').waitFor();
});
