import { expect, test, vi } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';
import type { SsoStatus } from '../shared/sso.ts';

const base = {
  ok: true,
  configured: true,
  required: false,
  signedIn: true,
  expired: false,
  email: 'ann@quill.example',
  googleEmail: '',
  validUntil: 0,
};
const status = (more: Partial<SsoStatus>): SsoStatus =>
  ({ ...base, mail: true, mailOn: false, calendar: false, calendarOn: false, ...more }) as SsoStatus;
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} }, '/api/sso/status': status({}) });
openFrame();
const { on } = await import('#core/page/handlers.ts');
const _cfgShown = vi.fn();
Object.assign(window, { _cfgShown });
const { showIntegrations } = await import('./mail-sign-in.ts');
const { openSso } = await import('./sso-card.ts');
const { tellNewProvider } = await import('./new-provider.ts');
const own = { gmailEmail: 'ann@quill.example', gmailAppPassword: 'x' };

test('a mailbox of one’s own stays in use, and the settings say so', () => {
  expect(on._zvSsoIntegrationsPlan(status({ mailOn: true }), own)).toMatchObject({ mail: '', mailAsk: '' });
  expect(on._zvSsoMailCardPlan(status({}), own)).toMatchObject({
    tone: 'warn',
    primary: false,
    mail: expect.stringContaining('its own app password'),
  });
  expect(on._zvSsoMailCardPlan(status({ signedIn: false }), {})).toMatchObject({ primary: true, button: 'Sign in with your company' });
  expect(on._zvSsoMailCardPlan(status({ mailOn: true }), {})).toMatchObject({ tone: 'ok', primary: false });
});

test('who connected Google by hand is told how the company’s Gmail comes in, and not to sign in over and over', () => {
  const byHand = status({ ownGoogle: true, calendar: true });
  const how = expect.stringContaining('Disconnect that under Calendars');
  expect(on._zvSsoIntegrationsPlan(byHand, {})).toMatchObject({ mailAsk: how, calAsk: '' });
  expect(on._zvSsoMailCardPlan(byHand, {})).toMatchObject({ mail: how, tone: 'warn' });
});

test('who got their mail by a sign-in that the organization has replaced is told once, until a mailbox is connected again', async () => {
  const toasts = (): string[] => Array.from(document.querySelectorAll('.toast:not(.out)'), ({ textContent }) => textContent);
  answers['/api/sso/status'] = status({ signedIn: false, mailEnded: true });
  answers['/api/email/send-ready'] = { ready: false, from: '' };
  await tellNewProvider();
  await tellNewProvider();
  expect(toasts()).toEqual([expect.stringMatching(/organization changed its sign-in.*Mail settings/s)]);
  answers['/api/email/send-ready'] = { ready: true, from: 'ann@quill.example' };
  await tellNewProvider();
  expect(toasts()).toEqual([]);
  answers['/api/sso/status'] = status({});
});

test('where the sign-in connects Gmail nothing else is asked, but what comes in is chosen and kept', async () => {
  document.body.insertAdjacentHTML(
    'beforeend',
    '<p id="zvMailConnectedBanner" hidden><span id="zvMailConnectedText"></span></p><div id="zvProvChooser"><div id="zvProvButtons"></div></div>',
  );
  answers['/api/sso/status'] = status({ mailOn: true, googleEmail: 'ann@quill.example' });
  await showIntegrations({});
  expect(document.getElementById('zvMailConnectedText')?.textContent).toBe(
    'Connected: ann@quill.example through your company sign-in. Nothing to set up here.',
  );
  expect(document.getElementById('zvProvChooser')?.hidden).toBe(true);
  answers['POST /api/config'] = { ok: true };
  document.querySelector<HTMLInputElement>('#zvMailIntake [value=contacts]')?.click();
  await expect.poll(() => document.querySelector('#zvMailIntake .says')?.textContent).toContain('Saved.');
  expect(asked.at(-1)?.body).toEqual({ inboxAutoProvision: false, inboxContactsOnly: true });
  // Only so is the switch for the same setting saved when it is turned off again.
  expect(_cfgShown).toHaveBeenCalledWith('cfgIntakeStatus', { inboxAutoProvision: false, inboxContactsOnly: true });

  // What could not be saved does not look chosen.
  answers['POST /api/config'] = { ok: false, error: 'The disk is full.' };
  document.querySelector<HTMLInputElement>('#zvMailIntake [value=all]')?.click();
  await expect.poll(() => document.querySelector('#zvMailIntake .says')?.textContent).toBe('Could not save.');
  expect(document.querySelector<HTMLInputElement>('#zvMailIntake :checked')?.value).toBe('contacts');
});

test('rules that an administrator has typed outlive a sign-in that tries them', async () => {
  const security = { requireDiskEncryption: false, requireAppLock: false, blockExports: false, offboard: 'release' };
  const policy = { ...status({}), inOrg: true, canEdit: true, security, sso: null, redirectUri: '' };
  Object.assign(answers, { '/api/sso/policy': policy, '/api/sso/members': { ok: true, members: [], log: [] } });
  Object.assign(on, { _zvOrgSetupMount: () => Promise.resolve() });
  const place = document.body.appendChild(document.createElement('div'));
  await openSso(place);
  const issuer = (): HTMLInputElement | null => place.querySelector('#ssoIssuer');
  issuer()!.value = 'https://id.quill.example';
  answers['/api/sso/policy'] = { ...policy, email: 'bo@quill.example' };
  await on._zvSsoReload();
  expect(place.querySelector('#zvSsoMemberBody')?.textContent).toContain('bo@quill.example');
  expect(issuer()?.value).toBe('https://id.quill.example');
});
