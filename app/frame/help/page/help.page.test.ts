import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const served = serve({ '/api/version': { version: '0.1.0-beta' }, '/api/support/ticket': { ok: false, error: 'The disk is full.' } });
await import('./second-half.ts');

test('a fault is offered once, a broken picture or a server that is away never; a failed report can be sent again', async () => {
  document.body.appendChild(new Image()).dispatchEvent(new Event('error'));
  for (const message of ['Row 1 is broken', 'Row 22 is broken', 'Failed to fetch', 'Unable to preload CSS for /a.css', ' '])
    on._zvErrOffer('uncaught', message);
  expect(on._ZV_ERR.items.map(({ msg }) => msg)).toEqual(['Row 1 is broken']);
  await on._zvErrSend(0);
  served.answers['/api/support/ticket'] = { ok: true, emailed: false };
  await Promise.all([on._zvErrSend(0), on._zvErrSend(0)]);
  expect(served.asked.filter(({ path }) => path === '/api/support/ticket')).toHaveLength(2);
  expect(document.getElementById('toasts')?.textContent).toContain('the mail relay could not be reached');
});

test('a request that is still on its way is not offered again, and what was begun meanwhile stays', async () => {
  document.body.insertAdjacentHTML('beforeend', '<div id="supportMount"></div>');
  const field = (id: string) => document.querySelector<HTMLInputElement>(`#${id}`)!;
  const type = (id: string, value: string): void => {
    field(id).value = value;
    field(id).dispatchEvent(new Event('input', { bubbles: true }));
  };
  const comeBack = async (): Promise<void> => {
    await on._supportSwitchTab('faq');
    await on._supportSwitchTab('submit');
  };
  await on._supportSwitchTab('submit');
  for (const isKept of [false, true]) {
    const filed = Promise.withResolvers<unknown>();
    served.answers['/api/support/ticket'] = () => filed.promise;
    type('supSubject', 'It froze');
    const submitted = on._supportSubmit();
    await comeBack();
    expect(field('supSubject').value).toBe('');
    type('supDetails', 'Another one');
    filed.resolve(isKept ? { ok: true, emailed: true } : { ok: false, error: 'The disk is full.' });
    await submitted;
    await comeBack();
    expect([field('supSubject').value, field('supDetails').value]).toEqual([isKept ? '' : 'It froze', 'Another one']);
  }
  document.getElementById('supportMount')?.remove();
});

test('what the FAQ lacks is looked for in the help pages with one press', async () => {
  served.answers['/api/support/kb'] = { ok: true, items: [] };
  const lookUp = vi.fn();
  vi.stubGlobal('_zvChatAskSupport', lookUp);
  document.body.insertAdjacentHTML('beforeend', '<div id="supportMount"></div>');
  await on._supportSwitchTab('faq');
  on._supportKbFilter('faq', 'example records');
  document.querySelector<HTMLElement>('#supKbList button')?.click();
  expect(lookUp).toHaveBeenCalledWith('example records');
  document.getElementById('supportMount')?.remove();
});

test('a question that goes on to support carries the answer as plain text', async () => {
  const text = '### Inbox: Connect a mailbox\nPress **Test the sign-in**.';
  on._zvSupThread.push({ role: 'a', q: 'No mail', text, pending: false, answered: true, sources: [], logged: false });
  await on._zvSupLog(0);
  expect(served.asked.at(-1)?.body).toMatchObject({
    details: 'Asked in the dock support chat: No mail\n\nAnswer shown: Inbox: Connect a mailbox\nPress Test the sign-in.',
  });
});

test.each([
  ['a fresh install', true, '', false],
  ['an updated install', false, '', true],
  ['a deck that has grown', false, '0.1.0:1', true],
  ['a deck that was seen', false, `0.1.0:${on.WHATS_NEW['0.1.0']?.length}`, false],
])('what is new, for %s', async (_, isFresh, mark, shows) => {
  vi.stubGlobal('_zvSetupShouldShow', () => isFresh);
  vi.stubGlobal('_zvSetupWhenFree', () => {});
  localStorage.setItem('zvWhatsNewSeen', mark);
  await on._zvWhatsNewMaybe();
  expect(document.getElementById('zvWhatsNew') !== null).toBe(shows);
  on._zvWhatsNewDismiss();
  await vi.waitFor(() => expect(localStorage.getItem('zvWhatsNewSeen')).toBe(`0.1.0:${on.WHATS_NEW['0.1.0']?.length}`));
});

test('what is new closes in every window once it was closed in one', async () => {
  await on._zvWhatsNewShow(true);
  localStorage.setItem('zvWhatsNewSeen', `0.1.0:${on.WHATS_NEW['0.1.0']?.length}`);
  dispatchEvent(new StorageEvent('storage', { key: 'zvWhatsNewSeen' }));
  await vi.waitFor(() => expect(document.getElementById('zvWhatsNew')).toBeNull());
});
