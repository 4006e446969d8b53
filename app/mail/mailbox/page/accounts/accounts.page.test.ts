import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { settingsCards } from '#core/page/settings-cards.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { asked, answers } = serve({
  'GET /api/config': { emailProvider: 'gmail', gmailLoginAs: 'owner@quill.example' },
  'POST /api/config': { ok: true },
  '/api/outlook/oauth/status': { connected: false, account: '', clientIdSet: true },
});
// The organization’s sign-in has its own line there.
const _inboxFetch = vi.fn();
Object.assign(window, { _zvSsoIntegrations: () => {}, _cfgShown: () => {}, _inboxFetch });
await import('../second-half.ts');
await settingsCards()[0]?.open(document.body.appendChild(document.createElement('div')));

const input = (id: string): HTMLInputElement => document.getElementById(id) as HTMLInputElement;
const words = (id: string): string | null | undefined => document.getElementById(id)?.textContent;
const sent = (path: string): unknown[] => asked.filter((one) => one.path === path && one.body).map(({ body }) => body);

test('a mailbox is saved as it was typed, without the spaces of its password', async () => {
  await on.testEmailConfig();
  expect([words('cfgEmailStatus'), sent('/api/email/test')]).toEqual(['✗ Email + app password required', []]);
  input('cfgGmailEmail').value = ' me@quill.example ';
  input('cfgGmailAppPassword').value = 'abcd efgh ijkl mnop';
  input('cfgGmailLoginAs').value = '';
  answers['GET /api/config'] = {
    emailProvider: 'gmail',
    gmailEmail: 'me@quill.example',
    gmailAppPassword: '••••',
    outlookAccount: 'me@outlook.example',
  };
  await on.sendTestEmail('smtp');
  expect([words('cfgEmailStatus'), sent('/api/email/send')]).toEqual([expect.stringContaining('Save your changes first'), []]);
  answers['/api/email/send'] = { ok: true, via: 'smtp' };
  await on.saveEmailConfig();
  await on.sendTestEmail('smtp');
  expect([words('cfgEmailStatus'), sent('/api/email/send')]).toMatchObject(['✓ Test sent via smtp', [{ to: 'me@quill.example' }]]);
  expect(sent('/api/config')).toMatchObject([
    { emailProvider: 'gmail', gmailEmail: 'me@quill.example', gmailLoginAs: '', gmailAppPassword: 'abcdefghijklmnop' },
  ]);
  expect(words('zvMailConnectedText')).toBe('Connected: me@quill.example via Gmail');
  expect(input('zvProvChooser').hidden).toBe(true);
  answers['GET /api/config'] = { ...(answers['GET /api/config'] as object), mailTrouble: { 'me@quill.example': 'Wrong password' } };
  await on.refreshProvider();
  expect(words('zvMailConnectedText')).toBe('The mail of me@quill.example via Gmail can’t be read: Wrong password');
  // A company that takes no passwords any more has its mailboxes connected by Microsoft's sign-in.
  expect(input('zvProvChooser').hidden).toBe(false);
  answers['GET /api/config'] = { ...(answers['GET /api/config'] as object), outlookAccount: 'Me@quill.example', mailTrouble: {} };
  await on.refreshProvider();
  expect([words('zvMailConnectedText'), input('zvProvOutlook').hidden]).toEqual([
    'Connected: Me@quill.example via Microsoft sign-in',
    false,
  ]);

  // Another window may have connected another mailbox meanwhile.
  input('cfgAllowedSendFrom').value = 'sales@quill.example';
  await on.saveEmailConfig();
  expect(sent('/api/config').at(-1)).toEqual({ allowedSendFrom: 'sales@quill.example' });
});

test('an address whose provider has servers of its own asks for them', () => {
  const typeAddress = (address: string): unknown[] => {
    input('cfgGmailEmail').value = address;
    input('cfgGmailEmail').dispatchEvent(new Event('change'));
    return [input('cfgEmailProvider').value, input('cfgEmailCustom').hidden];
  };
  input('cfgEmailProvider').value = '';
  expect(['me@quill.example', 'me@gmx.de', 'me@gmail.com', 'me@icloud.com'].map(typeAddress)).toEqual([
    ['', true],
    ['custom', false],
    ['gmail', true],
    ['custom', false],
  ]);
});

beforeEach(() => void vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }));
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});
const signInWindow = { closed: false, close: vi.fn<() => void>() };

test('one sign-in window is watched, until it is closed or Outlook is connected', async () => {
  vi.spyOn(window, 'open').mockReturnValue(signInWindow as unknown as Window);
  on.connectOutlook();
  on.connectOutlook();
  expect(vi.getTimerCount()).toBe(1);
  signInWindow.closed = true;
  await vi.advanceTimersByTimeAsync(2000);
  expect(vi.getTimerCount()).toBe(0);
  await expect.poll(() => words('cfgOutlookStatus')).toBe('Not connected — click Connect Outlook');

  signInWindow.closed = false;
  on.connectOutlook();
  answers['/api/outlook/oauth/status'] = { connected: true, account: 'me@outlook.example', clientIdSet: true };
  await vi.advanceTimersByTimeAsync(2000);
  await expect.poll(() => words('cfgOutlookStatus')).toBe('✓ Connected as me@outlook.example');
  // Its mail comes at once.
  expect(_inboxFetch).toHaveBeenCalledOnce();
  expect([vi.getTimerCount(), signInWindow.close.mock.calls.length]).toEqual([0, 1]);

  on.connectOutlook();
  await vi.advanceTimersByTimeAsync(6000);
  expect([vi.getTimerCount(), signInWindow.close.mock.calls.length]).toEqual([1, 1]);
  const again = { connected: true, account: 'bo@outlook.example', clientIdSet: true, connectedAt: '2026-02-03T10:00:00Z' };
  answers['/api/outlook/oauth/status'] = again;
  await vi.advanceTimersByTimeAsync(2000);
  await expect.poll(() => words('cfgOutlookStatus')).toBe('✓ Connected as bo@outlook.example');
});

test('only the ticked drafts are sent, and the card says how it went', async () => {
  const drafts = ['a', 'b'].map((id) => ({ id, subject: `Offer ${id}`, to: 'ann@harlow.example' }));
  const run = { total: 1, done: 0, failed: 1, held: 0, errors: ['Offer b: Refused.'], running: false };
  answers['GET /api/config'] = { outlookAccount: 'me@outlook.example' };
  answers['/api/outlook/drafts'] = { ok: true, drafts };
  answers['/api/outlook/drafts/send'] = { ok: true, run };
  answers['/api/outlook/drafts/progress'] = { ok: true, run: null };
  await settingsCards()[0]?.open(document.querySelector('.mail-accounts')!.parentElement!);
  await on._outlookDraftsPick();
  answers['/api/outlook/drafts/progress'] = { ok: true, run };
  document.querySelector<HTMLElement>('#outlookDrafts [value=b]')!.click();
  document.querySelector<HTMLElement>('#outlookDrafts [value=ok]')!.click();
  await expect.poll(() => words('cfgOutlookDrafts')).toBe('0 of 1 draft sent, 1 failed. Offer b: Refused.');
  expect(sent('/api/outlook/drafts/send')).toEqual([{ ids: ['b'] }]);
});
