import type { Locator, Page } from 'playwright-core';

/** A button in view: pages that were left stay in the window, hidden. */
export function button(page: Page, name: string | RegExp): Locator {
  return page
    .getByRole('button', { name, exact: typeof name === 'string' })
    .filter({ visible: true })
    .first();
}

/** Opens a record as people do: its list by the menu, then its name there. */
export async function openFromList(page: Page, list: string, name: string): Promise<void> {
  await button(page, list).click();
  await page.getByRole('grid', { name: list }).getByText(name, { exact: true }).first().click();
  await page.getByRole('heading', { name, level: 1 }).waitFor();
}
