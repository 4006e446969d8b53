import { expect, test } from 'vitest';
import type { Page } from 'playwright-core';
import { startApp, type RunningApp } from './kit/app.ts';
import { button, openFromList } from './kit/go.ts';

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
    for (const label of labels)
      own.registerSection({
        type: label.toLowerCase(),
        label,
        defaultSize: { w: 6, h: 1 },
        renderEntity: () => own._raw(`<p>${label}</p>`),
      });
  }, names);
}

async function placesOf(app: RunningApp): Promise<string[]> {
  const { layout } = (await (await app.request('/api/entity-layout?type=company')).json()) as {
    layout: { type: string; x: number; y: number; page?: string }[];
  };
  return layout.flatMap(({ type, x, y }) => (type === '__pages' ? [] : [`${type} ${x},${y}`]));
}

/** A window on the page of a company whose layout has the six cards. */
async function openPage(app: RunningApp): Promise<Page> {
  const layout = cells.map(([x, y, w], at) => ({ type: names[at]?.toLowerCase(), enabled: true, x, y, w, h: 1 }));
  await app.request('/api/entity-layout', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ type: 'company', layout }),
  });
  const page = await app.open();
  await page.getByRole('button', { name: 'Find anything' }).waitFor();
  await addSections(page);
  await page.evaluate(() =>
    (window as unknown as { _openEntityPage(type: string, id: string): unknown })._openEntityPage('company', 'company-1'),
  );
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
  const expected = [...cells.map(([x, y], at) => `${names[at]?.toLowerCase()} ${x},${y}`), 'anchor 1,6', 'bell 7,6'];
  expect(await placesOf(app)).toEqual(expected);

  await app.restart();
  expect(await placesOf(app)).toEqual(expected);
});

async function drag(page: Page, handle: string, right: number, down: number): Promise<void> {
  await button(page, handle).scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await button(page, handle).boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + right, y + down, { steps: 5 });
  await page.mouse.up();
}

test('cards are moved, pulled to another size, put on another page and folded by hand, and found so after a restart', async () => {
  await using app = await startApp({ companies: 10, arranged: true });
  const page = await app.open();
  await openFromList(page, 'Companies', 'Marsvik Seafood');
  await button(page, 'Arrange cards').click();
  const boxOf = (card: string): Promise<unknown> => page.locator(`.card[data-edkey=${card}]`).filter({ visible: true }).boundingBox();
  await button(page, 'Move Opportunities').waitFor();
  const before = await boxOf('opportunities');
  await drag(page, 'Move Opportunities', -400, 0);
  await expect.poll(() => boxOf('opportunities')).toEqual(before);
  await drag(page, 'Resize Contacts', 0, -2 * 88);
  await page.getByText('4×3').waitFor();
  await page.locator('.card[data-edkey=documents]').getByRole('button', { name: 'Move', exact: true }).click();
  await page.getByRole('menuitemradio', { name: 'Analysis' }).click();
  await page.getByText('✓ Saved').waitFor();
  await button(page, 'Arrange cards').click();
  const deals = page.locator('.card[data-edkey=opportunities]');
  await deals.hover();
  await deals.getByRole('button', { name: 'Fold this card' }).click();
  await deals.getByRole('button', { name: 'Fold this card', expanded: false }).waitFor();
  const contacts = await boxOf('contacts');

  await app.restart();
  await page.goto(await app.server.invite());
  await openFromList(page, 'Companies', 'Marsvik Seafood');
  await expect.poll(() => boxOf('contacts')).toEqual(contacts);
  expect(await page.locator('.card[data-edkey=documents]').filter({ visible: true }).count()).toBe(0);
  await page.getByRole('tab', { name: 'Analysis' }).click();
  await page.locator('.card[data-edkey=documents]').filter({ visible: true }).waitFor();
});
