import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import type { PromptRun } from '../../shared/run-prompt.ts';
import { draftFile } from './draft.ts';
import { _aiaResolvePrompt, _aiaRunKey, factsOf } from '../../shared/analyses.ts';

const library = [
  { name: 'Renewal risk ', prompt: 'Will {{company}} renew? {{notes}}', webSearch: true },
  { name: 'Opener', prompt: 'A line for {{contact}} at {{url}}' },
];
const run = (id: string, promptName: string, createdAt: string, more = {}): object => ({
  id,
  entityType: 'company',
  entityId: 'sea',
  kind: 'ai_summary',
  promptName,
  text: `about ${id}`,
  createdAt,
  ...more,
});
const context = {
  mode: 'entity',
  type: 'company',
  id: 'sea',
  record: { id: 'sea', companyName: 'Sea', companyUrl: 'sea.example' },
} as unknown as CardContext;
let served: Served;

async function draw(): Promise<void> {
  const section = SECTION_REGISTRY['ai_analysis'];
  document.getElementById('pages')!.innerHTML = String(section?.renderEntity?.({ ...context, ...(await section.loadEntity?.(context)) }));
}

beforeAll(async () => {
  openFrame();
  served = serve({});
  await import('../second-half.ts');
});
beforeEach(async () => {
  openFrame();
  served.answers = {
    '/api/config': { aiPersona: { promptLibrary: library }, aiProvider: 'ollama' },
    '/api/entity/note': {
      records: [
        run('old', 'Summary', '2026-01-01'),
        run('new', 'summary', '2026-02-01'),
        run('other', 'Summary', '2026-03-01', { entityId: 'x' }),
        { ...run('own', '', '2026-01-02'), kind: 'note' },
      ],
    },
    '/api/ai/run-prompt': { ok: true, text: 'Yes' },
  };
  await draw();
  served.asked.length = 0;
});

test.each([
  [{ promptName: ' Next Action ' }, 'next best action'],
  [{ promptName: 'Renewal risk — Q3 review · May 3' }, 'renewal risk'],
  [{ promptName: 'Other — Q3 review' }, 'other — q3 review'],
  [{ kind: 'ai_chat' }, '__chat__'],
  [{ kind: 'constructor' }, '__summary__'],
])('the run %o is listed under %s', (note, key) => {
  expect(_aiaRunKey(note, library)).toBe(key);
});

test('an analysis that was to come from the web and did not says so', async () => {
  served.answers['/api/ai/run-prompt'] = { ok: true, text: 'Yes', webSearchUsed: false, searchUnavailable: true };
  await on._aiaRunCompetitor();
  expect(document.getElementById('toasts')?.textContent).toMatch(/Competitor analysis saved.*no web search/s);
});

test('a prompt is filled as it stands, whatever the record holds', () => {
  expect(_aiaResolvePrompt('{{company}}|{{contact}}|{{notes}}|{{company}}', { company: '$& Sons' })).toBe(
    '$& Sons|the primary external contact at the company||$& Sons',
  );
});

test.each([
  ['opportunity', { name: 'Renewal', partnerId: 'a1', partnerName: 'Alder' }, 'Alder'],
  ['opportunity', { name: 'Renewal', company: 'Sea', partnerName: 'Alder' }, 'Sea'],
  ['product', { name: 'Loggers' }, 'Loggers'],
])('the company that a prompt asks for on a record of type %s with %o is %s', (type, record, company) => {
  expect(factsOf(type, record).company).toBe(company);
});

test('on a person’s page a prompt knows their company’s website and industry', async () => {
  served.answers['/api/entity/company/sea'] = {
    ok: true,
    record: { companyName: 'Sea AS', companyUrl: 'sea.example', companyIndustry: 'Fish' },
  };
  expect(await on._aiaFacts('contact', { firstName: 'Ann', lastName: 'Lee', company: 'Sea', companyId: 'sea' })).toEqual({
    company: 'Sea',
    contact: 'Ann Lee',
    url: 'sea.example',
    industry: 'Fish',
  });
});

test('the record’s own runs stand under their analysis, the newest open', () => {
  expect([...document.querySelectorAll('#aiaList button')].map((one) => one.textContent.trim())).toEqual([
    'Summary2',
    'Next best action',
    'Renewal risk',
    'Opener',
  ]);
  expect(
    [...document.querySelectorAll<HTMLDetailsElement>('#aiaPane details')].map((one) => [
      one.open,
      one.querySelector('.answer')?.textContent,
    ]),
  ).toEqual([
    [true, 'about new'],
    [false, 'about old'],
  ]);
  on._aiaSelect(2);
  expect(document.getElementById('aiaPane')?.textContent).toContain('generate the first Renewal risk');
});

test('all analyses run one after another, and a refusal doesn’t stop them', async () => {
  let [open, most] = [0, 0];
  served.answers['/api/ai/run-prompt'] = async () => {
    most = Math.max(most, ++open);
    await Promise.resolve();
    open--;
    return { ok: false, error: 'busy' };
  };
  const button = document.createElement('button');
  const refreshed = vi.spyOn(on, '_zvCardRefresh').mockResolvedValue(true);
  await on._aiaRunAll(button);
  expect(most).toBe(1);
  expect(served.asked.map(({ path, body }) => (body as PromptRun).promptName ?? path)).toEqual([
    'Summary',
    'Next best action',
    'Renewal risk',
    'Opener',
    '/api/company-analysis',
    '/api/entity-lighthouse',
  ]);
  expect(served.asked.map(({ body }) => (body as PromptRun).userPrompt).slice(2, 4)).toEqual([
    'Will Sea renew? ',
    'A line for the primary external contact at the company at sea.example',
  ]);
  expect(document.getElementById('toasts')?.textContent.replace(/\s+/g, ' ')).toMatch(/AI analyses not complete \(0\/4\).*4 failed: busy/);
  expect(refreshed).toHaveBeenCalledWith(['ai_analysis']);
  refreshed.mockRestore();
});

test('a mail made from a run says what the reader is told, without the marks of a model', () => {
  const text =
    'Here is the email:\n\n**Subject:** Next week\n\nHi Bo,\n\n## Next steps\n* **Call** on *Monday*, see [our plan](https://lark.example/plan)';
  on._aiaData!.runsByKey = {
    summary: [
      { id: 'new', text, promptName: 'Summary' },
      { id: 'old', text: 'All well.', promptName: 'Summary' },
    ],
  };
  const written = (id: string): string[] => {
    on._aiaEmailOpen(id);
    const fields = [...document.querySelectorAll<HTMLInputElement>('#aiaEmailSubj, #aiaEmailBody')].map(({ value }) => value);
    document.querySelector<HTMLDialogElement>('#aiaEmailOverlay')?.remove();
    return fields;
  };
  expect(written('new')).toEqual(['Next week', 'Hi Bo,\n\nNext steps\n- Call on Monday, see our plan (https://lark.example/plan)']);
  expect(written('old')).toEqual(['Summary — Sea', 'All well.']);
});

test('a draft goes to whom it greets, or to the only person there is', async () => {
  const people = [
    { entityType: 'contact', record: { firstName: 'Ann', lastName: 'Lee', email: 'ann@sea.example' } },
    { entityType: 'contact', record: { name: 'Bo Kay', email: 'bo@sea.example' } },
    { entityType: 'contact', record: { firstName: 'José', lastName: 'Paz', email: 'jose@sea.example' } },
  ];
  served.answers['/api/company-contacts'] = { ok: true, links: people };
  expect(await on._aiaEmailResolveTo('\n Hi Bo,\nall well?')).toEqual({ email: 'bo@sea.example', name: 'Bo Kay' });
  expect(await on._aiaEmailResolveTo('Dear José,')).toMatchObject({ email: 'jose@sea.example' });
  expect(await on._aiaEmailResolveTo('Hello Cy')).toEqual({ email: '', name: '' });
  const annOrr = { entityType: 'contact', record: { firstName: 'Dr. Ann', lastName: 'Orr', email: 'orr@sea.example' } };
  served.answers['/api/company-contacts'] = { ok: true, links: [...people, annOrr] };
  const greeted = ['Hi Ann,\nhow is Bo?', 'Hi Ann Orr,', 'Dear Dr. Orr,', 'Sehr geehrte Frau Lee,', 'Hi Bo and Ann,'];
  expect(await Promise.all(greeted.map(async (body) => (await on._aiaEmailResolveTo(body)).email))).toEqual([
    '',
    'orr@sea.example',
    'orr@sea.example',
    'ann@sea.example',
    'bo@sea.example',
  ]);
  served.answers['/api/company-contacts'] = { ok: true, links: people.slice(0, 1) };
  const to = await on._aiaEmailResolveTo('Hello Cy');
  expect(draftFile({ subject: 'One\r\nBcc: x@y.example', body: 'Hello' }, to)).toMatch(
    /^X-Unsent: 1\r\nTo: Ann Lee <ann@sea\.example>\r\nSubject: One Bcc: x@y\.example\r\n[^]*\r\n\r\nHello\r\n$/,
  );
  expect(draftFile({ subject: '', body: '' }, { email: '', name: '' })).not.toContain('To:');
  // The dash of a run's own subject, too, is more than a header may hold as it is; and a comma would part the name in two people.
  expect(draftFile({ subject: 'A — B', body: '' }, { email: 'ann@sea.example', name: 'Ann Lee, MBA' })).toMatch(
    /^To: "Ann Lee, MBA" <ann@sea\.example>\r\nSubject: =\?UTF-8\?B\?QSDigJQgQg==\?=\r\n/m,
  );

  const company = on._aiaData;
  on._aiaData = { ...company!, entityType: 'opportunity', entityId: 'loggers' };
  served.answers['/api/entity-links/loggers'] = { ok: true, links: [{ entityType: 'company', record: {} }, ...people.slice(1, 2)] };
  expect(await on._aiaEmailResolveTo('Hello')).toEqual({ email: 'bo@sea.example', name: 'Bo Kay' });
  on._aiaData = company;
});
