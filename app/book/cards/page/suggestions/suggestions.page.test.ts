import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import { evidenceOf } from './company.ts';
import { dismissed } from './dismissed.ts';
import { suggestionsFor } from './suggest.ts';

let served: Served;
const record: { id: string; [field: string]: unknown } = { id: 'x' };
const toast = (): string => document.getElementById('toasts')?.lastElementChild?.textContent?.replace(/\s+/g, ' ').trim() ?? '';
const sent = (path: string): unknown => served.asked.findLast((one) => one.path === path)?.body;

beforeAll(async () => {
  openFrame();
  served = serve({});
  await import('../second-half.ts');
  Object.assign(window, {
    _entityDetailState: { type: 'contact', id: 'x', record },
    _entityDetailRefresh: async () => {},
    _entityReloadRecord: async () => {},
    _zvEnrichScan: () => {},
    _aiaFacts: () => Promise.resolve({}),
    _aiaResolvePrompt: (prompt: string) => prompt,
  });
});
beforeEach(() => {
  openFrame();
  localStorage.clear();
  served.asked.length = 0;
  served.answers = {
    '/api/entity-types': { ok: true, types: { boat: {} } },
    '/api/config': { aiProvider: 'ollama', aiPersona: { promptLibrary: [{ name: 'Risk', prompt: 'Is {{company}} at risk?' }] } },
    '/api/update-contact': { ok: true },
    '/api/company-core': { ok: true, record },
  };
});

test('what suggestions draw on is read every five minutes, and at once after a failure', async () => {
  vi.useFakeTimers({ now: 0, toFake: ['Date'] });
  served.answers['/api/entity-types'] = { ok: false, error: 'no' };
  await on._zvNaSharedCtx();
  served.answers['/api/entity-types'] = { ok: true, types: {} };
  const reads: number[] = [];
  for (const minutes of [1, 5, 7]) {
    vi.setSystemTime(minutes * 60_000);
    served.asked.length = 0;
    await on._zvNaSharedCtx();
    reads.push(served.asked.length);
  }
  vi.useRealTimers();
  expect(reads).toEqual([2, 0, 2]);
});

test('a record is offered what it lacks, but for what was dismissed there', async () => {
  served.answers['/api/company-contacts'] = {
    ok: true,
    links: ['a@sea.example', 'b@gmail.com', 'c@gmail.com', 'd@sea.example'].map((email) => ({ record: { email } })),
  };
  const keys = async (type: string, fields: object): Promise<string[]> =>
    (await suggestionsFor({ type, id: 'x', record: { id: 'x', ...fields } })).map(({ key, detail = '' }) =>
      key === 'website' ? detail.split(',')[0]! : key,
    );
  expect(await keys('company', {})).toEqual(['sea.example', 'prompt:Risk']);
  await on._zvNaDismiss('company', 'x', 'prompt:Risk');
  await on._zvNaDismiss('company', 'x', 'prompt:Risk');
  expect(dismissed('company', 'x')).toEqual(['prompt:Risk']);
  expect(await keys('company', { companyUrl: 'sea.example' })).toEqual(['enrich']);
  served.answers['/api/contact-suggest-emails'] = { ok: true, candidates: [{ address: 'a@sea.example' }] };
  expect(await keys('contact', { company: 'Sea', linkedIn: 'linkedin.com/in/ann' })).toEqual([
    'email',
    'account',
    'linkedin',
    'prompt:Risk',
  ]);
  served.answers['/api/events/invitable'] = { ok: true, events: [{ id: 'e', name: 'Breakfast' }] };
  const reachable = { companyId: 'c', email: 'a@sea.example' };
  expect(await keys('contact', reachable)).toEqual(['event', 'prompt:Risk']);
  expect(await keys('contact', { ...reachable, doNotContact: true })).toEqual(['prompt:Risk']);
  const lead = { name: 'Ann Lee' };
  expect([await keys('lead', lead), await keys('lead', { ...lead, converted: true })]).toEqual([
    ['find-linkedin', 'prompt:Risk'],
    ['prompt:Risk'],
  ]);
});

test('a website is kept with one scheme, whatever was typed', async () => {
  await on._zvSetCompanyUrl('x', 'HTTP://sea.example');
  expect([sent('/api/company-core'), record['companyUrl']]).toEqual([
    { id: 'x', fields: { companyUrl: 'https://sea.example' } },
    'https://sea.example',
  ]);
  expect(evidenceOf({ url: 'u', mxProvider: 'Post', mxHosts: ['a', 'b'] })).toBe(
    '=== MAIL (from DNS MX records — authoritative) ===\nEmail provider: Post\nMX hosts: a, b',
  );
});

test('an address of one’s own is saved plain, and marked as guessed', async () => {
  served.answers['/api/contact-suggest-emails'] = {
    ok: true,
    candidates: [{ address: 'a@sea.example' }, { address: 'b@sea.example', deliverable: 'bounced' }],
  };
  await on._zvGuessEmail('x', document.body);
  const pop = document.getElementById('guessEmail')!;
  expect([...pop.querySelectorAll<HTMLInputElement>('input[type=radio]')].map((one) => [one.value, one.checked])).toEqual([
    ['a@sea.example', true],
    ['__own__', false],
  ]);
  pop.querySelectorAll<HTMLInputElement>('input[type=radio]')[1]?.click();
  await on._zvGuessEmailSave('x');
  expect([toast(), sent('/api/update-contact')]).toEqual(['Pick or type an address first', undefined]);
  // Typing picks it, whatever was ticked.
  pop.querySelector<HTMLInputElement>('input[type=radio]')!.click();
  const typed = pop.querySelector<HTMLInputElement>('#guessEmailOwn')!;
  typed.value = ' Ann@Sea.example ';
  typed.dispatchEvent(new Event('input', { bubbles: true }));
  await on._zvGuessEmailSave('x');
  expect(sent('/api/update-contact')).toEqual({
    contactId: 'x',
    updates: { email: 'ann@sea.example', emailIsGuess: true, emailGuessed: true },
  });
  await expect.poll(() => document.getElementById('guessEmail')).toBeNull();
});

test('an account that a contact names and nobody has on file can be made from the notice', async () => {
  served.answers['/api/entity-search'] = { ok: true, results: [] };
  const made = vi.fn();
  Object.assign(window, { _edCoCreateGo: () => made(on._edCoCreatePend) });
  await on._zvLinkCompanyFromText('x', 'Marsvik');
  document.querySelector<HTMLElement>('#toasts .acts button')!.click();
  expect(made).toHaveBeenCalledWith({ name: 'Marsvik', contactId: 'x' });
});

test('a contact whose text names a partner is linked to that one, and no company is made of it', async () => {
  const hit = (id: string, entityType: string, name: string): object => ({ id, entityType, name, label: name });
  served.answers['/api/entity-search'] = {
    ok: true,
    results: [hit('c1', 'company', 'Harbor Refrigeration Supply'), hit('q1', 'partner', 'Harbor Refrigeration')],
  };
  const asked = vi.spyOn(on, 'showConfirm').mockResolvedValue(true);
  await on._zvLinkCompanyFromText('x', 'Harbor refrigeration, Inc.');
  expect(served.asked.findLast(({ path }) => path === '/api/entity-search')?.query.get('q')).toBe('harbor refrigeration');
  expect(asked.mock.lastCall?.[0]).toBe('Link to existing account “Harbor Refrigeration”?');
  expect(sent('/api/update-contact')).toEqual({ contactId: 'x', updates: { companyId: 'q1', company: 'Harbor Refrigeration' } });
});

test('a saved prompt is run as it was read, and one that is gone says so', async () => {
  await on._zvNaSharedCtx();
  served.answers['/api/entity/record'] = { ok: true, record: { companyName: 'Sea' } };
  served.answers['/api/ai/run-prompt'] = { ok: false, error: 'No AI is set up.' };
  await on._zvRunPromptChip('company', 'x', 'Risk');
  expect(sent('/api/ai/run-prompt')).toMatchObject({ promptName: 'Risk', noteLabel: 'Risk', saveAsNote: true, webSearch: false });
  expect(toast()).toBe('Run failed No AI is set up.');
  await on._zvRunPromptChip('company', 'x', 'Gone');
  expect(toast()).toBe('Prompt not found Gone');
});
