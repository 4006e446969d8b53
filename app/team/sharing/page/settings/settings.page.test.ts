import { expect, test, vi } from 'vitest';
import { setValue, typed } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { serve } from '#core/page/testing.ts';
import { openBackend } from './backend.ts';
import { openOnboarding } from './identity.ts';

const { asked, answers } = serve({ 'POST /api/share/enroll': { ok: true, sent: true }, 'POST /api/share/verify': { ok: true } });
const _cfgSave = vi.fn(async () => true);
const config = {
  userName: 'Elin Hale',
  transportProxyUrl: 'https://cloud.example/transport',
  firebaseDbUrl: 'https://cloud.example/database',
};
Object.assign(window, {
  _cfgRead: async () => config,
  _cfgSave,
  _cfgShown: vi.fn(),
  _loadIdentityIntoSettings: vi.fn(),
  _maybeStartTour: vi.fn(),
});
const words = (id: string): string | undefined => document.getElementById(id)?.textContent;

test('the organization follows the address until the user types one', async () => {
  await openOnboarding(true);
  const orgFor = (address: string): string => (setValue('obEmail', address), on._obDetectOrg(), typed('obOrg'));
  expect(['e@quill.', 'e@quill.e', 'E@Quill.example', 'e@gmail.com'].map(orgFor)).toEqual(['', '', 'quill.example', '']);
  setValue('obOrg', 'Quill group');
  expect(orgFor('e@other.example')).toBe('Quill group');

  Object.assign(config, { userEmail: 'e@quill.example', orgDomain: 'quill.example' });
  await openOnboarding(true);
  expect(orgFor('e@harlow.example')).toBe('harlow.example');
  Object.assign(config, { userEmail: '', orgDomain: '' });
});

test('the code is checked for the address it went to, and the details are kept only then', async () => {
  vi.stubGlobal('refreshShareStatus', () => {});
  await openOnboarding(true);
  setValue('obEmail', 'elin@quill.example');
  await on.obSendCode();
  expect([words('obStatus'), asked]).toEqual(['Enter your company.', []]);
  setValue('obCompany', 'Quill');
  await on.obSendCode();
  setValue('obEmail', 'other@quill.example');
  setValue('obCode', '123456');
  answers['POST /api/share/verify'] = { ok: false, error: 'Invalid <code>' };
  await on.obVerify();
  expect([words('obStatus'), _cfgSave.mock.calls]).toEqual([expect.stringMatching(/^Invalid <code>\s+Check connection/), []]);
  answers['POST /api/share/verify'] = { ok: true };
  await on.obVerify();
  expect(JSON.stringify(asked.at(-1))).toContain('elin@quill.example');
  expect(_cfgSave).toHaveBeenCalledWith(
    expect.objectContaining({ callerName: 'Elin Hale', orgName: 'Quill' }),
    'obStatus',
    expect.anything(),
  );
  expect(document.querySelector('#onboardingGate[open]')).toBeNull();
});

test('the card shows the chosen backend’s fields, never saves the built-in address, and tests only what was saved', async () => {
  answers['GET /api/share/sealed'] = { ok: true, count: 2, senders: ['ben@quill.example'] };
  await openBackend(document.body.appendChild(document.createElement('div')));
  await expect.poll(() => words('cfgSealedShares')).toContain('2 records from ben@quill.example');
  setValue('cfgShareTransport', 'hub');
  setValue('cfgShareHubUrl', 'hub.quill.example/x');
  on._shareTransportToggle();
  expect([...document.querySelectorAll('#cfgSyncAdvanced > div[id$=Row]:not([hidden])')].map(({ id }) => id)).toEqual(['cfgShareHubRow']);
  answers['POST /api/share/test-transport'] = { ok: true, wrote: true, pulledBack: false };
  await on.testShareTransport();
  const saved = { firebaseDbUrl: '', shareHubUrl: 'https://hub.quill.example/x' };
  expect(_cfgSave).toHaveBeenLastCalledWith(expect.objectContaining(saved), expect.anything(), expect.anything());
  expect(words('cfgSyncEffective')).toContain('— hub · hub.quill.example.');
  expect(words('cfgShareTransportStatus')).toBe('Wrote OK, but could not read it back — check the transport read path.');
  const before = asked.length;
  _cfgSave.mockResolvedValueOnce(false);
  await on.testShareTransport();
  expect(asked).toHaveLength(before);
});
