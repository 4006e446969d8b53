import { expect, test, vi } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

const mail = (subject: string) => ({ subject, heroTitle: 'Hello', intro: '', cta: { label: '', url: '' }, blocks: [] });
const emails = {
  welcome1: mail('Welcome'),
  familiar2: { ...mail('Familiar'), delayDays: 3 },
  working3: { ...mail('Working'), delayDays: 7 },
};
const served = serve({
  '/api/owner/onboard': { ok: true, signups: [], notifyEmail: '', leadsCreated: 0, signupSyncError: '', emails, defaults: emails },
  '/api/owner/onboard/preview': { ok: true, html: '' },
  '/api/owner/onboard/templates': { ok: true },
  '/api/owner/key-requests': {
    ok: true,
    requests: ['openai', 'lighthouse'].map((kind) => ({ installId: 'inst_a', kind, email: '', name: 'Ann', at: '2026-01-02T10:00:00Z' })),
  },
});
const { _obSaveTpl, _obTab, _renderOwnerOnboard } = await import('./console/onboarding.ts');
const { _renderKeyRequests, _savePlatformConfig, platformCard } = await import('./console/platform.ts');

test('a mail to sign-ups that is being written waits while another is saved', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="ownerOnboardMount"></div>');
  const subject = (): HTMLInputElement => document.getElementById('obSubject') as HTMLInputElement;
  await _renderOwnerOnboard('');
  _obTab('welcome1');
  subject().value = 'Half a';
  _obTab('familiar2');
  await _obSaveTpl('familiar2');
  const saved = served.asked.find(({ path }) => path === '/api/owner/onboard/templates');
  expect(JSON.stringify(saved)).not.toContain('Half a');
  _obTab('welcome1');
  expect(subject().value).toBe('Half a');
  subject().value = 'Half a word';
  await _renderOwnerOnboard('');
  await vi.waitFor(() => expect(subject().value).toBe('Half a word'));

  // So does an address, whatever is new above it.
  const notice = (): HTMLInputElement => document.getElementById('obNotifyEmail') as HTMLInputElement;
  notice().value = 'desk@har';
  served.answers['/api/owner/onboard'] = { ...(served.answers['/api/owner/onboard'] as object), leadsCreated: 2 };
  await _renderOwnerOnboard('');
  expect(document.getElementById('obHead')?.textContent).toContain('2 new leads');
  expect(notice().value).toBe('desk@har');
});

test('what one install asks for is settled at once, so it stands in one row', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="ownerKeyRequests"></div>');
  await _renderKeyRequests('');
  const place = document.getElementById('ownerKeyRequests')!;
  expect(place.textContent).toContain('Ann: OpenAI key and PageSpeed (Lighthouse) key');
  expect(place.textContent).toContain('Jan 2');
  expect(place.querySelectorAll('button')).toHaveLength(1);
});

test('a form of the platform’s addresses that stands open puts back none that another window changed', async () => {
  openFrame();
  const stored = {
    aiProxyUrl: 'https://ai.example',
    systemEmailUrl: '',
    transportProxyUrl: 'https://old.example',
    transportProxyUrlAlt: '',
  };
  Object.assign(served.answers, {
    'GET /api/owner/platform-config': { ok: true, ...stored, ownerReportId: '' },
    'POST /api/owner/platform-config': { ok: true },
  });
  document.body.insertAdjacentHTML('beforeend', platformCard().text);
  await _renderKeyRequests('');
  const proxy = document.getElementById('pcAiProxy') as HTMLInputElement;
  await vi.waitFor(() => expect(proxy.value).toBe(stored.aiProxyUrl));
  proxy.value = 'https://new.example';
  await _savePlatformConfig();
  expect(served.asked.findLast(({ body }) => body && 'aiProxyUrl' in (body as object))?.body).toMatchObject({
    aiProxyUrl: 'https://new.example',
    transportProxyUrl: '',
  });
});
