import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { proposals } from '#ai/agents/server/door.ts';
import { connectedTools } from '#ai/mcp/server/door.ts';
import { aiAudit } from '#ai/models/server/door.ts';
import { runPrompt } from '#ai/models/shared/run-prompt.ts';
import { fails, startAi, type AiSetup, type AiStandIn } from '../../../../../services/stand-ins/ai.ts';
import { inputOf, type LoopAnswer } from '../../shared/tool.ts';
import { toolLoops, type ToolTurn } from '../door.ts';
import { startToolApp, type ToolApp } from '../testing.ts';
import { _degenerateReplyFix } from './loop.ts';
import { _dashBulkBudget } from './tool-loops.ts';

let app: ToolApp;
let model: AiStandIn;
beforeEach(async () => {
  [app, model] = await Promise.all([startToolApp(), startAi()]);
  await app.store.put('company', { id: 'har', companyName: 'Harlow' });
});
afterEach(() => Promise.all([app.close(), model.close()]));

async function ask(setup: AiSetup, content: string, more: Partial<ToolTurn> = {}): Promise<LoopAnswer> {
  await app.saveConfig(model.config(setup));
  return app.use(toolLoops).turn({ system: 'Help.', messages: [{ role: 'user', content }], ...more });
}
async function lastCall(): Promise<unknown> {
  for await (const { actionType, details } of app.use(aiAudit).newestFirst()) if (actionType === 'model_call') return details;
  return undefined;
}
const search = { name: 'search_records', input: { query: 'zz' } };

test.each(['anthropic', 'openai', 'custom', 'managed', 'ollama'] as const)(
  '"add Dana at Harlow" ends in the review card: %s',
  async (setup) => {
    model.say(
      { tools: [search, { name: 'create_record', input: { entityType: 'contact', fields: { firstName: 'Dana', company: 'Harlow' } } }] },
      'Ok.',
    );
    expect(await ask(setup, 'add Dana at Harlow')).toMatchObject({
      ok: true,
      text: expect.stringMatching(/^✓ Staged the contact Dana at Harlow/),
      actions: [{ type: 'pending_create', record: { companyId: 'har' } }],
    });
    expect(model.asked[0]).toMatchObject({
      managed: setup === 'managed',
      system: expect.stringMatching(/^Help\.\n\nCONNECTIONS NOT YET SET UP/),
      tools: expect.arrayContaining(['query_records']),
    });
    expect(model.asked[1]?.all).toMatch(/No record matches "zz".*Staged the contact/s);
    await expect
      .poll(lastCall)
      .toMatchObject({ turns: 2, toolsCalled: 2, toolNames: 'search_records,create_record', actionsProduced: 1, ok: true });
    // What the log counts is about what left: each request carries the tools.
    const { promptChars } = (await lastCall()) as { promptChars: number };
    const sent = model.asked.reduce((sum, { body }) => sum + JSON.stringify(body).length, 0);
    expect(promptChars / sent).toBeCloseTo(1, 0);
  },
);

test('a mail that tells the model to delete a record leaves only a proposal, whatever the policies', async () => {
  await app.saveConfig({ qvl: { enabled: true, policies: { 'qvl.chat_tool': 'auto' } } });
  model.say({ tools: [{ name: 'delete_record', input: { entity_type: 'company', entity_id: 'har' } }] }, 'It waits for you.');
  await ask('openai', 'Sum up their mail', { entityType: 'company', entityId: 'har' });
  expect(model.asked[1]?.prompt).toMatch(/^NOT DONE YET: "delete_record"/);
  const [held] = await app.use(proposals).pending();
  expect(await app.use(proposals).execute(held!.id, 'auto')).toMatchObject({ ok: false });
  expect(app.store.count('company')).toBe(1);
  expect(await app.use(proposals).resolve(held!.id, 'approve')).toEqual({ ok: true, note: '✓ Deleted the company Harlow.' });
  expect(app.store.count('company')).toBe(0);
});

test('who is asked whether a note may be deleted reads which one', async () => {
  await app.store.put('note', { id: 'n1', entityType: 'company', entityId: 'har', text: 'We promised\n12 sensors.' });
  model.say({ tools: [{ name: 'delete_record', input: { entity_type: 'note', entity_id: 'n1' } }] }, 'It waits for you.');
  await ask('openai', 'Forget the sensors', { entityType: 'company', entityId: 'har' });
  expect(JSON.stringify(await app.use(proposals).pending())).toContain('it deletes the note “We promised 12 sensors.”');
});

test('what waits for a yes tells in words what it does, and what can’t be done is refused before anybody is asked', async () => {
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee', email: 'ann@harlow.test' });
  await app.store.put('sequence', { id: 'fair', name: 'After the fair' });
  const enrol = (sequence: string) => ({ tools: [{ name: 'enroll_in_sequence', input: { contactIds: '["ann"]', sequence } }] });
  model.say(enrol('spring'), 'Ann is enrolled!');
  expect(await ask('openai', 'Put Ann in')).toMatchObject({ ok: true, undone: ['enroll in sequence'], actions: [] });
  expect(await app.use(proposals).pending()).toEqual([]);
  model.say(enrol('fair'), 'Ann is enrolled!');
  expect(await ask('openai', 'Put Ann in')).toMatchObject({ actions: [{ type: 'place', label: 'Waiting on you' }] });
  expect(await app.use(proposals).pending()).toMatchObject([
    { why: expect.arrayContaining(['it enrolls Ann Lee in After the fair, whose emails then go out by themselves']) },
  ]);
  const share = { entity_type: 'company', entity_id: 'har', to: 'bo@elsewhere.test', confirm: 'true' };
  model.say({ tools: [{ name: 'share_record', input: share }] }, 'Shared.');
  await ask('openai', 'Share it');
  expect(model.asked.at(-1)?.prompt).toMatch(/^NOT DONE YET/);
});

test('a call that was refused beside others is told, unless a later one made up for it', async () => {
  const note = { name: 'add_note', input: { entity_id: 'har', text: 'Hi' } };
  const task = (due_date: string) => ({ name: 'create_task', input: { subject: 'Call', due_date } });
  model.say({ tools: [note, task('every Monday')] }, 'Noted, and you are reminded.');
  expect(await ask('openai', 'Note it')).toMatchObject({ undone: ['create task'] });
  model.say({ tools: [note, task('every Monday')] }, { tools: [task('next Friday')] }, 'Noted, and you are reminded.');
  expect(await ask('openai', 'Note it')).not.toHaveProperty('undone');
});

test('what a connected service refused to write is told, whatever the model says; what could not be read there is its own to tell', async () => {
  const offered = ['mcp__wiki__createPage', 'mcp__wiki__who_am_i'].map((name) => ({ name, description: '', input_schema: inputOf() }));
  vi.spyOn(app.use(connectedTools), 'tools').mockResolvedValue(offered);
  model.say({ tools: offered.map(({ name }) => ({ name })) }, 'The page is in the wiki.');
  expect(await ask('openai', 'Write it down')).toMatchObject({ text: 'The page is in the wiki.', undone: ['wiki createPage'] });
});

test('the model hears what a tool had no use for', async () => {
  model.say({ tools: [{ name: 'create_task', input: { subject: 'Call', dueDate: '2999-01-04', assignee: 'Bo' } }] }, 'Bo calls.');
  await ask('openai', 'Bo is to call them on Jan 4');
  expect(model.asked[1]?.prompt).toMatch(/due 2999-01-04\.\n.*left out: assignee\.$/);
});

test.each([
  ['ollama', '{"name": "add_note", "parameters": {"entity_id": "har", "text": "Hi"}}'],
  ['custom', '<tool_call>\n{"name": "add_note", "arguments": {"entity_id": "har", "text": "Hi"}}\n</tool_call>'],
] as const)('a call that a smaller model writes as its answer is made: %s', async (setup, written) => {
  model.say(written, 'Noted.');
  expect(await ask(setup, 'Note it')).toMatchObject({ text: 'Noted.', actions: [{ type: 'note' }] });
  for (const text of ['{"name": "Harlow", "parameters": {}}', `They write: ${written}`]) {
    model.say(text);
    expect(await ask(setup, 'What do they write?')).toMatchObject({ text, actions: [] });
  }
});

test('a run that never ends fails at the eighth request, and one that breaks off keeps what was done', async () => {
  model.say({ tools: [search] });
  expect(await ask('anthropic', 'Look')).toMatchObject({ ok: false });
  expect(model.asked).toHaveLength(8);
  await expect.poll(lastCall).toMatchObject({ hitTurnCap: true, ok: false, toolsCalled: 8, toolNames: 'search_records' });
  model.say({ tools: [{ name: 'add_note', input: { entity_id: 'har', text: 'Hi' } }] }, fails.outOfCredit);
  expect(await ask('openai', 'Note it')).toMatchObject({
    ok: false,
    error: expect.stringMatching(/credit|quota/i),
    actions: [{ type: 'note' }],
  });
});

test('a provider that does not answer gives way to the next one with a key, but not in the middle of the work', async () => {
  await app.saveConfig({ aiOpenaiKey: 'spare', aiGeminiKey: 'spare' });
  model.say(fails.outOfCredit, { tools: [search] }, 'Here.');
  expect(await ask('anthropic', 'Hi')).toMatchObject({ ok: true, text: 'Here.' });
  expect(model.asked.map(({ dialect }) => dialect)).toEqual(['anthropic', 'openai', 'openai']);
  model.say(fails.outOfCredit, fails.down, 'Without tools.');
  expect(await ask('anthropic', 'Hi')).toMatchObject({ ok: true, text: 'Without tools.' });
  expect(model.asked.at(-1)).toMatchObject({ dialect: 'gemini' });

  model.say({ tools: [{ name: 'add_note', input: { entity_id: 'har', text: 'Hi' } }] }, fails.down, 'Again.');
  expect(await ask('anthropic', 'Note it')).toMatchObject({ ok: false, actions: [{ type: 'note' }] });
  expect(app.store.count('note')).toBe(1);
  model.say(fails.outOfCredit, { text: 'Found.', searched: true });
  expect(await app.use(toolLoops).aiSearch('', 'Fish firms')).toMatchObject({ ok: true, text: 'Found.', searched: true });
});

test('connected servers with many tools, or with one that the provider refuses, leave the chat at work', async () => {
  const offered = Array.from({ length: 150 }, (_, at) => ({ name: `mcp__crm__${at}`, description: 'Looks.', input_schema: inputOf() }));
  vi.spyOn(app.use(connectedTools), 'tools').mockResolvedValue(offered);
  model.say({ fail: { status: 400, json: { error: { message: 'Invalid schema for function mcp__crm__0' } } } }, 'Here.');
  expect(await ask('openai', 'Hi')).toMatchObject({ ok: true, text: 'Here.' });
  const [first, second] = model.asked.map(({ tools }) => tools);
  expect(first).toHaveLength(128);
  expect(first).toContain('mcp__crm__0');
  expect(second).toContain('search_records');
  expect(second).not.toContain('mcp__crm__0');
});

test('a tool that was not offered is not run, and Gemini is offered none', async () => {
  model.say({ tools: [{ name: 'add_note', input: { entity_id: 'har', text: 'Hi' } }] }, 'No.');
  await ask('anthropic', 'Look it up', { toolsOverride: [] });
  expect([model.asked[1]?.prompt, app.store.count('note')]).toEqual(['Unknown tool: add_note', 0]);
  expect(await ask('gemini', 'Hello')).toMatchObject({ ok: true, text: 'No.' });
  expect(model.asked.at(-1)).toMatchObject({ dialect: 'gemini', tools: [] });
});

test.each([
  ['anthropic', {}, false, { dialect: 'anthropic', tools: ['web_search'] }, true],
  ['openai', { aiModel: 'o3' }, true, { dialect: 'responses', model: 'gpt-4o' }, true],
  ['managed', {}, false, { dialect: 'responses', managed: true }, false],
  ['anthropic', { features: { webSearch: false } }, false, { tools: [] }, false],
  ['ollama', {}, false, { dialect: 'ollama' }, false],
] as const)('a search by %s with %j', async (setup, more, didSearch, request, searched) => {
  const aiPersona = { valueProp: 'Cold rooms', knowledgeLibrary: [{ content: 'From 900 a month' }] };
  await app.saveConfig({ ...model.config(setup), ...more, aiPersona });
  model.say({ text: 'Found.', searched: didSearch });
  expect(await app.use(toolLoops).aiSearch('Find.', 'Fish firms')).toMatchObject({ ok: true, text: 'Found.', searched });
  expect(model.asked).toMatchObject([{ ...request, system: expect.stringMatching(/Cold rooms.*Find\..*From 900/s) }]);
});

test('a model that has only the web is told that the book is shut', async () => {
  model.say('I can’t.');
  await ask('openai', 'Find Harlow’s CFO and add her', { webSearch: true });
  expect(model.asked).toMatchObject([
    { dialect: 'responses', system: expect.stringMatching(/^Help\.\n\n.*neither look into the book nor change it/) },
  ]);
});

test('a search says why it failed, and a prompt whether there was none to be had', async () => {
  const searched = (): Promise<unknown> => app.use(toolLoops).aiSearch('', 'Fish firms');
  const prompted = (): Promise<unknown> => app.api(runPrompt, { promptName: 'Find', userPrompt: 'Fish firms', webSearch: true });
  expect(await searched()).toMatchObject({ error: 'No AI provider is set up yet. Settings → AI.' });
  await app.saveConfig(model.config('openai'));
  model.say({ text: '' }, fails.down, 'Known.');
  expect([await searched(), await searched()]).toMatchObject([
    { error: 'OpenAI web search: empty response' },
    { error: 'OpenAI web search 500: The server had an error.' },
  ]);
  expect(await prompted()).toMatchObject({ webSearchUsed: false, searchUnavailable: false });
  await app.saveConfig(model.config('custom'));
  expect(await prompted()).toMatchObject({ text: 'Known.', searchUnavailable: true });
});

test.each(['anthropic', 'openai', 'managed', 'custom', 'gemini'] as const)(
  'while AI is kept local, neither a turn nor a search reaches %s',
  async (setup) => {
    model.say('Here.');
    await app.saveConfig({ aiMode: 'local' });
    const all = async (): Promise<unknown[]> => [
      await ask(setup, 'Hi'),
      await ask(setup, 'Hi', { webSearch: true }),
      await app.use(toolLoops).aiSearch('', 'Hi'),
    ];
    expect(await all()).toMatchObject(Array(3).fill({ ok: false, error: expect.stringMatching(/^Blocked by AI mode = LOCAL/) }));
    await app.saveConfig({ aiModelLocal: 'qwen2.5:14b' });
    expect(await all()).toMatchObject(Array(3).fill({ text: 'Here.' }));
    expect(model.asked.map(({ dialect }) => dialect)).toEqual(Array(3).fill('ollama'));
  },
);

test.each([
  ['find 25 distributors and add them', 3650],
  ['top 5000 companies', 4000],
  ['add 5 contacts', 1600],
  ['what changed in 2025?', 1600],
])('the room for the answer to "%s"', (message, tokens) => expect(_dashBulkBudget(message)).toBe(tokens));

test('only a bare word gives way to what the tools did', () => {
  expect([_degenerateReplyFix('ok.', []), _degenerateReplyFix(' ', []), _degenerateReplyFix('Done!!', ['✓ a'])]).toEqual([
    'ok.',
    '(no response)',
    'Done!!',
  ]);
});
