import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { place } from './frame.ts';
import { html } from './html.ts';
import { openDialog } from './kit.ts';
import { panel, removePanel, showPanel, shownPanel } from './panels.ts';
import { openFrame } from './testing.ts';

test('a page loads when it is shown, says so when it fails, and opens at the next try', async () => {
  openFrame();
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {});
  let answer: PromiseWithResolvers<string> = Promise.withResolvers();
  panel({ key: 'deals', label: 'Deals', icon: 'handshake', open: async (place) => void (place.innerHTML = await answer.promise) });
  panel({ key: 'inbox', label: 'Inbox', icon: 'inbox', open: (place) => (place.textContent = 'Mail') });
  const deals = (): HTMLElement | null => document.getElementById('panel-deals');

  const first = showPanel('deals');
  await expect.poll(() => deals()?.textContent).toContain('Loading Deals…');
  answer.reject(new Error('offline'));
  await first;
  expect(deals()?.querySelector('[role=alert]')?.textContent).toContain('Deals could not be opened.');
  expect(complaint).toHaveBeenCalledOnce();

  answer = Promise.withResolvers();
  answer.resolve('<p>Two deals</p>');
  deals()?.querySelector('button')?.click();
  await expect.poll(() => deals()?.textContent).toBe('Two deals');
  await showPanel('inbox');
  expect([deals()?.checkVisibility(), shownPanel(), await showPanel('nowhere')]).toEqual([false, 'inbox', false]);
  removePanel('inbox');
  expect([document.getElementById('panel-inbox'), shownPanel()]).toEqual([null, '']);
});

test('whoever comes back to an earlier page by keyboard goes on there with Tab', async () => {
  openFrame();
  for (const key of ['first', 'second'])
    panel({ key, label: key, icon: 'inbox', open: (place) => (place.innerHTML = `<button>Of the ${key}</button>`) });
  await showPanel('first');
  await showPanel('second');
  document.querySelector<HTMLElement>('#panel-second button')?.focus();
  await showPanel('first');
  await userEvent.keyboard('{Tab}');
  expect(document.activeElement?.textContent).toBe('Of the first');
  // So does whoever leaves a dialog that led there, its button being gone.
  place('topNav').innerHTML = '<button>Menu</button>';
  const dialog = openDialog({ title: 'Begin', body: html`<button>Go</button>` });
  await showPanel('second');
  dialog.close();
  await expect.poll(() => dialog.isConnected).toBe(false);
  await userEvent.keyboard('{Tab}');
  expect(document.activeElement?.textContent).toBe('Of the second');
});
