import { request } from '#core/shared/route.ts';
import { noteList } from '#book/records/shared/record-routes.ts';
import type { Act, Hand } from './acts.ts';

/** What would end the test and not only a piece of work, such as a rule under which the app shuts. */
const leftAlone = /quit|lock|power|shut|encrypted|restart|update zovira|restore|sign in|connect|log out|install| file /i;
const pressable = ':is(button, a, select, input, textarea, [role=tab], [role=option], [role=menuitem], [role=row], [tabindex="0"]):visible';
const impatient = { timeout: 800 };
const longestSaveMs = 30_000;

/** Tells each notice that comes up; a window of a stopped server would close itself. */
const listen = `
  window.close = () => {};
  const told = '.toast.error, .toast.warning, [role=alert], .err, .error';
  new MutationObserver((changes) => {
    for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
      if (node.nodeType !== 1) continue;
      for (const one of [node, ...node.querySelectorAll(told)]) if (one.matches(told) && one.innerText) chaosHeard(one.innerText.replace(/\\s+/g, ' '));
    }
  }).observe(document.body, { childList: true, subtree: true });`;

/** One who uses the app in a real window: anything that can be pressed or typed in, and now and then a note. */
export async function pokesOf({ app, name, chance, promises, refused }: Hand): Promise<Act[]> {
  const page = await app.open();
  page.setDefaultTimeout(3000);
  // While the server is gone, the window's notice tells why a press does nothing.
  page.on('pageerror', ({ message }) => /fetch|preload/.test(message) || refused('uncaught', `PageError: ${message}`));
  page.on('popup', (popup) => void popup.close().catch(() => {}));
  page.on('dialog', (dialog) => void dialog.dismiss().catch(() => {}));
  await page.exposeFunction('chaosHeard', (text: string) => refused('window', text));
  await page.evaluate(listen);

  async function poke(): Promise<void> {
    const all = page.locator(pressable);
    const one = all.nth(chance.below(await all.count()));
    const said = await one.evaluate(
      (element: HTMLInputElement) => {
        const labels = [...(element.labels ?? [])].map(({ textContent }) => textContent);
        return `${element.tagName} ${element.type ?? ''} ${element.ariaLabel ?? ''} ${element.textContent} ${labels.join(' ')}`;
      },
      undefined,
      impatient,
    );
    if (leftAlone.test(said)) return;
    if (/^(INPUT (text|search|email|url|tel)|TEXTAREA)/.test(said)) {
      await one.fill(`Typed ${chance.below(1000)}`, impatient);
      if (chance.below(2)) await page.keyboard.press('Enter');
    } else await one.click(impatient);
    if (!chance.below(6)) await page.keyboard.press('Escape');
  }

  async function writeNote(count: number): Promise<void> {
    const text = `Window note ${name} ${count}`;
    await page.evaluate(
      `document.querySelectorAll('dialog').forEach((one) => one.close()); _openEntityPage('company', 'company-${1 + chance.below(50)}')`,
    );
    await page.getByRole('textbox', { name: 'Add a note' }).fill(text);
    await page.keyboard.press('Enter');
    await page.locator('#entityNoteText').waitFor();
    const began = performance.now();
    // Only a note that was saved closes its window; any other leaves the text there.
    while (await page.locator('#zvNoteOv').count()) {
      const shown = await page
        .locator('#entityNoteText')
        .inputValue(impatient)
        .catch(() => text);
      if (shown !== text) throw new Error(`a note that was not saved reads "${shown}" in place of "${text}"`);
      if (performance.now() - began > longestSaveMs) throw new Error('a note can’t be saved any more');
      await page
        .getByRole('button', { name: 'Save note' })
        .click(impatient)
        .catch(() => {});
      await page.waitForTimeout(300);
    }
    const read = async (): Promise<boolean> => (await (await app.request(request(noteList, {}).path)).text()).includes(`${text}"`);
    promises.note({ place: text, value: true, read }, true);
  }

  // What is pressed may be gone a moment later: that is no fault.
  const poking: Act = () => poke().catch(() => {});
  const unlessLost: Act = (count) =>
    writeNote(count).catch((error: Error) => (error.name === 'TimeoutError' ? undefined : Promise.reject(error)));
  return [...Array<Act>(11).fill(poking), unlessLost];
}
