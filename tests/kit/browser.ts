import { chromium as driver, type Browser } from 'playwright-core';
import { chromium, findProgram } from '../../tools/programs.ts';

/** A browser in which every page, also one that the app opens, waits as long as a machine may take that does much else. */
export async function startBrowser(args: string[] = []): Promise<Browser> {
  const browser = await driver.launch({ executablePath: findProgram(chromium) ?? '', args });
  return browser.on('context', (context) => context.setDefaultTimeout(60_000));
}
