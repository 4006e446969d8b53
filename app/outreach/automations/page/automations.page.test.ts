import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Proposal } from '#ai/agents/shared/proposal.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const sweep = {
  id: 'r1',
  name: 'Tidy',
  enabled: true,
  recipe: 'tidy',
  approve: false,
  trigger: { type: 'schedule', every: 'weekly' },
  entityTypes: ['boat'],
  conditions: { match: 'all', rules: [{ field: 'port', op: 'empty' }] },
  companyDomainOnly: false,
  actions: [
    { type: 'set_field', field: 'name', transform: 'replace', from: ' Inc', to: ' Ltd' },
    { type: 'set_field', field: 'port', transform: 'set', value: 'Astoria' },
  ],
};
const overview = {
  ok: true,
  rules: [sweep],
  kinds: [{ type: 'lead', label: 'Leads', labelSingular: 'Lead' }],
  actionTypes: ['task', 'set_field'],
  people: [],
};
let refusal: object | undefined;

const text = (selector: string): string => document.querySelector(selector)?.textContent?.replace(/\s+/g, ' ').trim() ?? '';
const posted = (path: string): unknown[] => asked.filter((one) => one.path === path && one.body).map(({ body }) => body);

beforeEach(() => {
  [asked.length, refusal] = [0, undefined];
  answers['/api/automations'] = (sent: { op?: string } | undefined) => (sent?.op ? (refusal ?? { ok: true, rule: sweep }) : overview);
});

test('where no homes are sold, no rule waits for somebody to star one, but for a rule that does already', async () => {
  const offered = (): string[] => [...document.querySelectorAll<HTMLOptionElement>('#autoTrig option')].map(({ value }) => value);
  const starred = { ...sweep, id: 'r2', trigger: { type: 'zone.favorite' } };
  answers['/api/automations'] = { ...overview, rules: [sweep, starred] };
  await on.goPanel('config:automations');
  await on._autoEdit('r1');
  expect(offered()).toEqual(expect.arrayContaining(['zone.view', 'clicked']));
  expect(offered()).not.toContain('zone.favorite');
  await on._autoEdit('r2');
  expect(offered()).toContain('zone.favorite');
  on._autoCloseBuilder();
});

test('the builder stores a rule as it was opened, and keeps what was typed when the save fails', async () => {
  await on.goPanel('config:automations');
  expect(text('[data-rule=r1]')).toContain('Every week, over every matching boat · only if Port is empty');
  await on._autoEdit('r1');
  expect(text('#autoPreview')).toBe('every week, over every matching recordonly if Port is emptyset a field: Name+set a field: Port');
  expect(['actFieldVal', 'actFieldFrom', 'autoTrigDays'].map((id) => document.getElementById(id)?.checkVisibility())).toEqual([
    false,
    true,
    false,
  ]);
  refusal = { ok: false, error: 'The disk is full.' };
  await on._autoSaveRule('r1');
  expect([text('#toasts'), document.getElementById('autoName')]).toEqual([expect.stringContaining('The disk is full.'), expect.anything()]);
  refusal = undefined;
  await on._autoSaveRule('r1');
  expect([posted('/api/automations').at(-1), text('#engRuleForm')]).toEqual([{ op: 'save', rule: sweep }, '']);
});

test('a rule whose template is gone says so, and shows its fields by their headings', async () => {
  const trigger = { type: 'field.changed', entity: 'contact', field: 'jobTitle', to: 'Buyer' };
  const rule = {
    ...sweep,
    id: 'r2',
    trigger,
    entityTypes: [],
    conditions: { match: 'all', rules: [] },
    actions: [{ type: 'send_template', followupId: 'Fu-3' }],
  };
  answers['/api/automations'] = (sent: { op?: string } | undefined) =>
    sent?.op ? { ok: true, rule } : { ...overview, rules: [rule], followups: [{ id: 'Fu-1', name: 'First hello' }] };
  answers['/api/list-fields'] = { ok: true, fields: ['jobTitle', 'personState'] };
  await on.goPanel('config:automations');
  await expect.poll(() => text('[data-rule=r2]')).toContain('Template gone');
  await on._autoEdit('r2');
  const field = document.getElementById('autoTrigField') as HTMLInputElement;
  expect([field.value, text('#autoActions option:checked')]).toEqual(['Job title', 'Not on file any more']);
  await expect.poll(() => document.querySelectorAll('#autoTrigFieldList option').length).toBe(2);
  field.value = 'State';
  await on._autoSaveRule('r2');
  expect(posted('/api/automations').at(-1)).toMatchObject({ rule: { trigger: { ...trigger, field: 'personState' } } });
});

test('whoever leaves the builder by keyboard is back at its button, and after a save at the rule', async () => {
  await on.goPanel('config:automations');
  const pressIn = (place: string, label: string): void => {
    const found = [...document.querySelectorAll<HTMLElement>(`${place} button`)].find((one) => one.textContent?.trim() === label)!;
    found.focus();
    found.click();
  };
  const focused = (): string | undefined => document.activeElement?.textContent?.trim();
  pressIn('.automations', 'New rule');
  await vi.waitFor(() => expect(document.activeElement?.id).toBe('autoName'));
  pressIn('#engRuleForm', 'Cancel');
  await vi.waitFor(() => expect(focused()).toBe('New rule'));
  await on._autoEdit('r1');
  pressIn('#engRuleForm', 'Save');
  await vi.waitFor(() => expect(focused()).toMatch(/^Tidy\s+Every week/));
});

test('a rule that was begun is there again after a look at another page', async () => {
  const name = (): HTMLInputElement => document.getElementById('autoName') as HTMLInputElement;
  await on.goPanel('config:automations');
  await on._autoEdit('');
  name().value = 'Mine';
  name().dispatchEvent(new Event('input', { bubbles: true }));
  await on.goPanel('auto-drafts');
  await on.goPanel('config:automations');
  await expect.poll(() => name()?.value).toBe('Mine');
  await on._autoSaveRule();
  expect(posted('/api/automations').at(-1)).toMatchObject({ rule: { name: 'Mine', trigger: { type: 'clicked' } } });
});

test('a rule that asks and does nothing is drawn so, and an agent’s row says what approving does', () => {
  const nodes = on
    ._autoFlowHtml({ trigger: { type: 'opened_multi' }, approve: true })
    .text.replace(/<[^>]+>/g, '|')
    .split(/\|+/);
  expect(nodes.filter((node) => node.trim())).toEqual(['opened 3+ times', 'wait for approval', 'log only']);
  const rules = ['source', 'city'].map((field) => ({ field, op: 'empty' }));
  expect(on._engScopeHtml({ conditions: { match: 'any', rules } })).toMatchObject({
    text: expect.stringContaining('only if Source is empty or City is empty'),
  });
  const preview = { kind: 'email', subject: 'Pricing', tasks: [{ subject: 'a' }, { subject: 'b' }] };
  expect([{ preview }, {}].map((proposal) => on._qvlPendBits(proposal as Proposal).sub.text)).toEqual([
    'Approving sends “Pricing” and adds 2 tasks. Nothing happens until you approve.',
    'Review it to see what approving does. Nothing happens until you approve.',
  ]);
});

test('an approved merge names the record that stayed, and a dismissal sends its reason', async () => {
  refusal = { ok: true, merged: { keepId: 'c1', keptName: 'Pat O’Neil', count: 2 } };
  await on._autoPendingAct('p1', false);
  // The second half of a double click lands on the row that came up.
  await on._autoPendingAct('next', false);
  expect(posted('/api/automations')).toEqual([{ op: 'pending', id: 'p1', dismiss: false, reason: '' }]);
  expect(text('#toasts')).toMatch(/Merged 2 into Pat O’Neil.*Open Pat O’Neil ↗/);
  on._autoDismissAsk('p2', 'Call Pat');
  document.querySelector<HTMLElement>('#autoDismissAsk .two')?.click();
  await expect.poll(() => posted('/api/automations').at(-1)).toEqual({ op: 'pending', id: 'p2', dismiss: true, reason: 'wrong_record' });
});

test('an approval of what could not be done is not told as done', async () => {
  refusal = { ok: true, results: [{ type: 'send_template', ok: false, note: 'they have no email address' }] };
  // A press right after another counts as its second half.
  const press = (): Promise<string> => on._autoPendingAct('p1', false).then(() => text('#toasts'));
  await expect.poll(press).toMatch(/Could not run they have no email address/);
});

test('what one rule asks of many records takes one yes, and stands together', async () => {
  const view = { head: 'Pat · Call', sub: 'Approving will: add a task', why: '', warn: '', open: [] };
  const ofRule = ['a', 'b', 'c', 'd', 'e'].map((id) => ({ id, ruleId: 'r1', ruleName: 'Call', status: 'pending', view }));
  const merges = ['m1', 'm2'].map((id) => ({ id, ruleId: 'r2', kind: 'merge', status: 'pending', view }));
  const place = document.createElement('div');
  place.innerHTML = on
    ._autoApprovalList([merges[0], ...ofRule, merges[1]] as never)
    .map(({ text: written }) => written)
    .join('');
  const labels = [...place.querySelectorAll('button')].map(({ textContent }) => textContent.trim()).filter(Boolean);
  expect(labels.filter((label) => label.startsWith('Approve all'))).toEqual(['Approve all 5']);
  expect(place.querySelector('summary')?.textContent).toBe('2 more of “Call”');
  refusal = { ok: true, done: 4, failed: ['The record it was about was deleted.'] };
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 1000);
  document.body.append(place);
  const all = [...place.querySelectorAll('button')].find(({ textContent }) => textContent.includes('Approve all'))!;
  all.click();
  await expect.poll(() => text('dialog')).toContain('Approving will: add a task');
  [...document.querySelectorAll<HTMLElement>('dialog button')].find(({ textContent }) => textContent === 'Approve')?.click();
  const sent = { op: 'pendingAll', ids: ['a', 'b', 'c', 'd', 'e'], dismiss: false, reason: '' };
  await expect.poll(() => posted('/api/automations').at(-1)).toEqual(sent);
  await expect.poll(() => text('#toasts')).toMatch(/Approved 4 of 5.*was deleted/);
  await expect.poll(() => all.disabled).toBe(false);
  place.remove();
});

test('whoever answers one of many that wait finds the others where they were', async () => {
  const view = { head: 'Pat · Call', sub: 'Approving will: add a task', why: '', warn: '', open: [] };
  const ofRule = (ids: string[]): object[] => ids.map((id) => ({ id, ruleId: 'r1', ruleName: 'Call', status: 'pending', view }));
  answers['/api/automations'] = { ...overview, pending: ofRule(['a', 'b', 'c', 'd', 'e']) };
  await on.goPanel('config:automations');
  const fold = (): HTMLDetailsElement => document.querySelector('#autoWaitBox details')!;
  await expect.poll(fold).toBeTruthy();
  fold().open = true;
  answers['/api/automations'] = { ...overview, pending: ofRule(['a', 'b', 'c', 'd']) };
  await on._engLoad();
  expect([fold().querySelector('summary')?.textContent, fold().open]).toEqual(['1 more of “Call”', true]);
});

test('a rule that did much in the night doesn’t hide what the others did', async () => {
  const ranFor = (ruleName: string, who: string): object => ({
    id: who,
    ruleId: ruleName,
    ruleName,
    who,
    results: [],
    at: '2026-01-05T03:00:00Z',
  });
  const busy = Array.from({ length: 40 }, (_, at) => ranFor('Wake up deals', `Deal ${at}`));
  const results = [
    { type: 'task', ok: true, note: 'task added' },
    { type: 'webhook', ok: false, note: 'the webhook answered 500' },
  ];
  answers['/api/automations'] = { ...overview, runs: [...busy, { ...ranFor('Welcome call', 'Ada Mori'), results }] };
  await on.goPanel('config:automations');
  await expect
    .poll(() => text('#autoRuns'))
    .toMatch(/Deal 2.*37 more of “Wake up deals”.*Welcome call · Ada Mori ?Partly failed.*the webhook answered 500 \(failed\), task added/);
});

test('a draft whose edit could not be saved is not sent, and keeps the edit', async () => {
  const draft = { status: 'generated', kind: 'followup', to: 'dana@marsvik.example', subject: 'Hi', body: 'Old' };
  answers['/api/auto-drafts'] = {
    ok: true,
    drafts: [
      { ...draft, id: 'd1' },
      { ...draft, id: 'own', kind: 'user_draft' },
    ],
  };
  answers['/api/auto-drafts/d1/edit'] = { ok: false, error: 'No.' };
  // The last approval was a while ago.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 1000);
  answers['/api/brief/send-draft'] = { ok: true };
  await on.goPanel('auto-drafts');
  const editor = (): HTMLTextAreaElement => document.getElementById('draftBody-d1') as HTMLTextAreaElement;
  editor().value = 'New';
  editor().dispatchEvent(new Event('input'));
  await on.approveAutoDraft('d1');
  expect([posted('/api/brief/send-draft'), editor().value, text('#autoDraftCount')]).toEqual([[], 'New', '1']);
  answers['/api/auto-drafts/d1/edit'] = { ok: true };
  await Promise.all([on.approveAutoDraft('d1'), on.approveAutoDraft('d1')]);
  expect([posted('/api/auto-drafts/d1/edit').at(-1), posted('/api/brief/send-draft'), editor()]).toEqual([
    { body: 'New' },
    [{ id: 'd1' }],
    null,
  ]);
});
