import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { ToolListChangedNotificationSchema } from '@modelcontextprotocol/sdk/types.js';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { withCallerMark } from '#core/server/caller-mark.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { aiAuditLog, type AiAuditLine } from '#ai/models/shared/audit-log.ts';
import { aiTools } from '#ai/tools/server/door.ts';
import { deleteRecord } from '#book/records/shared/record-routes.ts';
import { features } from '#features.server.ts';
import { lockNow, removePassphrase, setPassphrase, unlock } from '#frame/security/shared/lock.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { setAllowed } from '../../shared/allow.ts';
import { usableTools } from '../../shared/app-tools.ts';
import { removePrompt } from '../../shared/library.ts';
import { ownDefinition } from '../client/claude-desktop.ts';
import { keyFileIn, makeIo } from './io.ts';

let app: TestApp;
const client = new Client({ name: 'an assistant', version: '1' });
beforeAll(async () => {
  const mcpPrompts = [
    {
      name: 'due',
      description: 'What is due.',
      template: 'Look {{ days }} days ahead{{else}}.',
      arguments: [{ name: 'days', description: 'Days (default 7)', required: false }],
    },
    { name: 'quote_this_deal', template: 'Not this one.' },
  ];
  app = await startTestApp([
    ...features,
    {
      promptPacks: () => [
        { id: 'sea_food', version: 2, mcpPrompts },
        { id: 'absent', presets: ['boat'], mcpPrompts },
      ],
    },
  ]);
  await app.saveConfig({ setupPackChosen: 'sea_food' });
  await app.store.put('company', { id: 'Comp-0001', companyName: 'Harlow Foods', customerOverride: 'on' });
  await app.store.put('contact', {
    id: 'dana',
    firstName: 'Dana',
    lastName: 'Whitfield',
    email: 'dana@harlow.example',
    companyId: 'Comp-0001',
  });
  await app.store.put('opportunity', {
    id: 'Opp-0001',
    name: 'Cold rooms',
    company: 'Harlow Foods',
    companyId: 'Comp-0001',
    contactId: 'dana',
    stage: 'Proposal',
    amount: 15_000,
  });
  await app.store.put('opportunity', { id: 'Opp-0002', name: 'Cold vans', stage: 'Closed Won', amount: 1_250_000 });
  await client.connect(new StdioClientTransport(ownDefinition(app)));
});
afterAll(async () => {
  await client.close();
  await app.close();
});

/** What the model reads; a failure begins with "!". */
async function call(name: string, args: Record<string, unknown> = {}): Promise<string> {
  const { content, isError } = await client.callTool({ name, arguments: args });
  return (isError ? '!' : '') + (content as { text: string }[])[0]?.text;
}
const listed = async (): Promise<string[]> => (await client.listTools()).tools.map(({ name }) => name);
const promptText = async (name: string, args = {}): Promise<string> =>
  ((await client.getPrompt({ name, arguments: args })).messages[0]!.content as { text: string }).text;

test('an assistant searches and drafts a mail, and can’t send it', async () => {
  expect(await call('search_records', { query: 'Whitfield' })).toContain('dana');
  expect(await call('zovira_waiting')).toBe('Nothing waiting in the Quorvel queue.');
  expect(await call('draft_email', { to: ['dana'], subject: 'Rooms', body: 'Hello,\n\nten?' })).toContain('Waiting on you');
  const waiting = await call('zovira_waiting');
  expect(waiting).toContain('\n    to dana@harlow.example · Rooms\n    Hello, ten?');
  expect(await call('zovira_qvl_act', { id: /\[(.+?)\]/.exec(waiting)?.[1], verb: 'approve' })).toMatch(/^!/);
  expect(await app.store.find('email_send')).toMatchObject([{ status: 'generated' }]);
});

test('what is asked for twice, at once or because the first answer came too late, is done once, and stands in the AI’s log', async () => {
  const task = { subject: 'Ring Harlow', entity_type: 'company', entity_id: 'Comp-0001' };
  const note = { text: 'Twelve rooms', entity_type: 'company', entity_id: 'Comp-0001' };
  const [first, second] = await Promise.all([call('add_task', task), call('add_task', task)]);
  expect(second).toBe(first);
  await expect(client.callTool({ name: 'add_note', arguments: note }, undefined, { timeout: 40 })).rejects.toThrow('timed out');
  expect(await call('add_note', note)).toContain('Note added');
  const count = () => [app.store.count('activity'), app.store.count('note')];
  expect(count()).toEqual([1, 1]);
  // What the assistant has an answer to, it may ask for again.
  await call('add_note', note);
  expect(count()).toEqual([1, 2]);

  await call('update_record', { entity_type: 'deal', entity_id: 'Opp-0001', fields: { nextStep: 'Call Dana' } });
  await call('custom_report', { entity_type: 'deal', title: 'Deals' });
  const { entries } = (await app.api(aiAuditLog, { limit: 5 })) as { entries: AiAuditLine[] };
  expect(entries).toMatchObject([
    { chatType: 'mcp', actionType: 'report', userQuery: 'Filed the report "Deals" in Files, under Reports: 2 records.' },
    { chatType: 'mcp', actionType: 'update', details: { changes: ['nextStep: (empty) → Call Dana'] } },
    { actionType: 'note' },
    { actionType: 'note' },
    { chatType: 'mcp', actionType: 'add_task', userQuery: expect.stringMatching(/^Added the task "Ring Harlow" on Harlow Foods/) },
  ]);
  await app.store.remove('activity', (await app.store.find('activity'))[0]!.id);
});

test('what is cancelled at once is not done', async () => {
  const cancelling = new AbortController();
  const report = (title: string) => ({ name: 'custom_report', arguments: { entity_type: 'deal', title } });
  const given = client.callTool(report('Unwanted'), undefined, { signal: cancelling.signal });
  cancelling.abort();
  await expect(given).rejects.toThrow();
  expect((await client.callTool(report('Wanted'))).isError).toBe(false);
  const filed = (await app.store.find('document')).map((document) => JSON.stringify(document)).join();
  expect([filed.includes('Wanted'), filed.includes('Unwanted')]).toEqual([true, false]);
});

test('the places of the user’s own life, their people, deals and tasks are not on file for it', async () => {
  const of = { companyId: 'Comp-own' };
  await app.store.put('company', { id: 'Comp-own', companyName: 'Brightsmile Clinic', space: 'life' });
  await app.store.put('contact', { id: 'Cont-own', ...of, firstName: 'Brightsmile', lastName: 'Dentist', email: 'd@teeth.example' });
  await app.store.put('opportunity', { id: 'Opp-own', ...of, name: 'Cold Brightsmile', stage: 'Proposal', amount: 5 });
  await app.store.put('activity', { id: 'Act-own', contactId: 'Cont-own', subject: 'Brightsmile at ten', status: 'open' });
  const proposal = { kind: 'qvl.task', entityType: 'contact', entityId: 'Cont-own', status: 'pending', who: 'Brightsmile' } as const;
  await app.store.put('automation_pending', { id: 'Prop-own', ...proposal });
  const answers = [
    ...(await Promise.all(['Brightsmile', 'teeth'].map((query) => call('search_records', { query })))),
    await call('get_record_context', { entity_type: 'contact', entity_id: 'Cont-own' }),
    await call('after_meeting_read', { activity_id: 'Act-own' }),
    await call('get_proposal', { deal: 'Opp-own' }),
    await call('get_proposal', { deal: 'cold' }),
    await call('draft_email', { to: ['Cont-own'], subject: 'Rooms', body: 'Hello' }),
    ...(await Promise.all(['list_tasks', 'zovira_waiting', 'list_pending_approvals'].map((name) => call(name)))),
  ];
  expect(answers.filter((text) => /Brightsmile|@teeth/.test(text) && !text.startsWith('No record matches'))).toEqual([]);
  // The user's own AI finds them where it is asked about them.
  expect((await app.use(aiTools).executeAiTool('search_records', { query: 'Brightsmile' })).result).toContain('Comp-own');
  await Promise.all([app.store.remove('company', 'Comp-own'), app.store.remove('contact', 'Cont-own')]);
  await Promise.all([app.store.remove('opportunity', 'Opp-own'), app.store.remove('automation_pending', 'Prop-own')]);
});

test('its key is the user’s alone, bears the mark whatever is sent, and opens only the connector’s routes', async () => {
  const path = keyFileIn(app.dataDir);
  expect(statSync(path).mode & 0o077).toBe(0);
  const post = async (to: string, sent: object): Promise<unknown> => {
    const answer = await app.request(to, {
      method: 'POST',
      headers: { 'x-zv-key': readFileSync(path, 'utf8'), 'x-zv-via': 'window' },
      body: JSON.stringify(sent),
    });
    return [answer.status, ((await answer.json()) as { error?: string }).error];
  };
  expect(await post('/api/mcp/allow', { key: 'delete', on: true })).toEqual([
    403,
    expect.stringContaining('cannot change what it is allowed'),
  ]);
  expect(await post('/api/mcp/library', { remove: true, name: 'x' })).toEqual([403, 'remove a prompt in zovira']);
  for (const to of ['/api/config', '/api/email/send', '/api/qvl/act', '/api/mcp/servers', '/api/entity/company', '/api/entity-field'])
    expect(await post(to, {})).toEqual([403, 'This can be done only in zovira itself.']);
  const rivals = tableName('competitor');
  await app.store.put(rivals, { id: 'nord', name: 'Nordlight', notes: 'typed' });
  const profile = (type: string, id: string, fields: object) => post('/api/competitor/profile', { type, id, fields });
  expect(await profile(rivals, 'nord', { pricing: 'high' })).toEqual([200, undefined]);
  expect(await profile(rivals, 'nord', { notes: '' })).toEqual([400, expect.any(String)]);
  expect(await profile('contact', 'dana', { strengths: 'kind' })).toEqual([404, expect.any(String)]);
  expect(app.store.get(rivals, 'nord')).toMatchObject({ pricing: 'high', notes: 'typed' });
  await app.api(writeConfig, { mcpAllow: { delete: true } });
  expect(app.loadConfig().mcpAllow).toBeUndefined();
});

test('it deletes only while the user’s switch is on, and never gets the tools that would pass a switch', async () => {
  await app.store.put('company', { id: 'spare', companyName: 'Spare' });
  const remove = () => call('delete_record', { entity_type: 'company', entity_id: 'spare' });
  await app.api(setAllowed, { key: 'delete', on: 'true' });
  const names = await listed();
  expect(names.filter((name) => /^(delete_record|create_automation|set_up_zone|draft_email)$/.test(name))).toEqual(['draft_email']);
  expect([await remove(), await call('create_automation'), await call('mcp__x__y')]).toEqual([
    expect.stringMatching(/^!“Delete records” is switched off/),
    '!zovira offers no tool named create_automation',
    '!zovira offers no tool named mcp__x__y',
  ]);
  expect(await withCallerMark('mcp', () => app.api(deleteRecord, { entityType: 'company', entityId: 'spare' }))).toMatchObject({
    ok: false,
  });

  await app.api(setAllowed, { key: 'delete', on: true });
  await app.api(setAllowed, { key: 'zones', on: false });
  expect(await listed()).toContain('delete_record');
  expect(await remove()).toContain('Deleted');
  expect(app.store.get('company', 'spare')).toBeNull();
});

/** Another assistant; `changed` is done once it was told that there are other tools. */
async function openEarly(definition: ReturnType<typeof ownDefinition>) {
  const early = new Client({ name: 'an early assistant', version: '1' });
  const changed = Promise.withResolvers<void>();
  early.setNotificationHandler(ToolListChangedNotificationSchema, () => changed.resolve());
  await early.connect(new StdioClientTransport(definition));
  onTestFinished(() => early.close());
  return { changed: changed.promise, names: async () => (await early.listTools()).tools.map(({ name }) => name) };
}
const known = /^(draft_email|set_up_zone)$/;

test('an assistant that was opened while the app was locked has its tools once it is unlocked', async () => {
  const passphrase = 'open sesame, please';
  await app.api(setPassphrase, { passphrase });
  await app.api(lockNow, {});
  const { names, changed } = await openEarly(ownDefinition(app));
  expect((await names()).filter((name) => known.test(name))).toEqual(['draft_email']);
  await app.api(unlock, { passphrase });
  await changed;
  expect(await names()).toContain('search_records');
  await app.api(removePassphrase, { current: passphrase });
});

test('an assistant that was opened before the app has its tools once the app is there', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-early-'));
  const closed = await startTestApp(features, { dataDir });
  const { port } = closed;
  await closed.close();
  const { names, changed } = await openEarly(ownDefinition(closed));
  expect((await names()).filter((name) => known.test(name))).toEqual(['draft_email']);
  const opened = await startTestApp(features, { port, dataDir });
  await changed;
  expect(await names()).toContain('search_records');
  await opened.close();
  rmSync(dataDir, { recursive: true });
});

test('an assistant that asks while the app is starting is let in with the key that the app then leaves', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-starting-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  writeFileSync(keyFileIn(dataDir), 'of the last start');
  const starting = createServer(({ headers }, res) => {
    writeFileSync(keyFileIn(dataDir), 'new');
    const isKnown = headers['x-zv-key'] === 'new';
    res.writeHead(isKnown ? 200 : 403).end(JSON.stringify(isKnown ? { ok: true, names: [] } : { ok: false, error: 'Not of the app.' }));
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void starting.close());
  await once(starting, 'listening');
  const { port } = starting.address() as AddressInfo;
  expect(await makeIo(String(port), dataDir).api(usableTools, {})).toEqual({ ok: true, names: [] });
});

test('a quote is previewed, saved and drafted', async () => {
  const lines = [{ name: 'Logger', tier: 'Pro', qty: 0, unitPrice: 12_000 }, { unitPrice: 5 }];
  expect(await call('get_proposal', { deal: 'cold' })).toMatch(
    /^!2 deals match "cold" -- say which: .*Cold rooms -- Harlow Foods \[Opp-0001\] \(Proposal\)/,
  );
  expect(await call('get_proposal', { deal: 'opp-9999' })).toBe('!no deal matches "opp-9999"');
  const preview = await call('save_proposal', { deal: 'Cold rooms', lines, preview: true });
  expect(preview).toContain('\n- Logger (Pro) -- 1 x $12,000 = $12,000\nSubtotal $12,000, net $12,000.\nContract total $12,000.');
  expect(preview).toMatch(/The deal says \$15,000; this quote's (first year|net) is \$12,000\./);
  // Sixteen thousand to some, and sixteen to others.
  const unclear = [{ name: 'Logger', unitPrice: '16.000' }];
  expect(await call('save_proposal', { deal: 'Opp-0001', lines: unclear })).toBe('!unitPrice of "Logger" must be a plain number');
  expect(await call('get_proposal', { deal: 'Opp-0001' })).toContain('No versions yet.');

  expect(await call('save_proposal', { deal: 'Opp-0001', lines, label: 'First' })).toMatch(/^Saved v1/);
  expect(await call('draft_proposal_email', { deal: 'Opp-0001', to: 'nobody' })).toMatch(/^!no contact has the id nobody/);
  const quoted = await call('get_proposal', { deal: 'Opp-0001' });
  expect(quoted).toMatch(/v1 "First" -- 1 line\(s\), \S+ -- working, not sent/);
  expect(await call('draft_proposal_email', { deal: 'Opp-0001', message: 'As **<agreed>**.' })).toContain('with v1 to dana@harlow.example');
  await app.store.patch('opportunity', 'Opp-0001', { termMonths: 36 });
  const sent = await call('get_proposal', { deal: 'Opp-0001' });
  expect(sent).toContain('-- sent by email');
  expect(/Contract total.*/.exec(sent)?.[0]).toBe(/Contract total.*/.exec(quoted)?.[0]);
  expect((await app.store.find('email_send')).at(-1)).toMatchObject({
    html: expect.stringMatching(/^<p>As &lt;agreed&gt;\.<\/p>.*Logger/s),
  });
});

test('a file is filed once, on a record that is there', async () => {
  const file = { filename: '../../notes.md', entity_type: 'company', entity_id: 'Comp-0001' };
  expect(await call('save_file', { ...file, content_base64: 'data:text/plain;base64,dGVu\nIHJvb21z' })).toMatch(
    /^Saved "notes\.md" \(9 bytes\) to Harlow Foods/,
  );
  expect(await call('save_file', { ...file, content: 'ten rooms' })).toContain('is already filed on Harlow Foods');
  expect(await call('save_file', { ...file, content_base64: 'a*b' })).toBe('!content_base64 is not base64');
  expect(await call('save_file', { ...file, entity_id: 'gone', content: 'x' })).toMatch(/^!no company with id gone in zovira/);
  expect(await app.store.find('document', { entityId: 'Comp-0001' })).toHaveLength(1);
});

test('a prompt that the assistant saved is offered beside the recipes and those of the packs', async () => {
  const save = (name: string, prompt: string, replace?: boolean) => call('save_prompt', { name, prompt, replace });
  expect(await save('Follow-up', 'Write to {{company}} on {{notes}}.')).toContain('my_follow_up');
  expect(await save('follow-up', 'Other.')).toMatch(/^!a prompt named "follow-up" is already in the library/);
  expect(await save('Follow up!', 'Other.')).toBe(
    '!"Follow up!" differs from your prompt "Follow-up" only in its signs; save under another name',
  );
  expect(await save('Odd', 'Use {{secret}}.')).toMatch(/^!zovira fills only .*; not \{\{secret\}\}\./);
  const { prompts } = await client.listPrompts();
  expect(prompts.filter(({ name }) => /^(quote|due|my_)/.test(name))).toMatchObject([
    { name: 'quote_this_deal', description: expect.stringMatching(/^Build or update/) },
    { name: 'due', description: 'What is due. (sea food pack)' },
    { name: 'my_follow_up', arguments: [{ name: 'company', required: true }] },
  ]);
  expect(await promptText('due')).toMatch(/^Look 7 days ahead\.\n\nHow to read the book/);
  expect(await promptText('my_follow_up', { company: ' Harlow ' })).toContain('Write to Harlow on (the notes from get_record_context).');
  await expect(promptText('quote_this_deal', { deal: ' ' })).rejects.toThrow('missing argument: deal');
  expect(await app.api(removePrompt, { remove: true, name: ' FOLLOW-UP ' })).toEqual({ ok: true, removed: 1 });
});

test('the summary counts the book as it is now', async () => {
  const read = async (): Promise<string> =>
    ((await client.readResource({ uri: 'zovira://book/summary' })).contents[0] as { text: string }).text;
  expect(await read()).toContain('## Deals\n- 1 open · $15k\n- 1 won · $1.3M · 0 lost\n\n## Waiting on you\n');
  await app.store.put('contact', { id: 'ole', firstName: 'Ole', company: 'Nordlys' });
  await app.store.put('company', { id: 'Comp-0002', companyName: 'Nordlys' });
  const text = await read();
  expect(text).toContain('- 2 contacts\n- 0 leads\n- 1 with no account link (1 can be placed');
  expect(text).toMatch(/accounts · 1 customers\n- 2 with at least one contact/);
  expect(text).toMatch(/## Packs active\n- sea_food\n$/);

  expect(await call('link_contacts_to_accounts')).toContain('Nothing was changed');
  expect(await call('link_contacts_to_accounts', { apply: true })).toContain('Linked 1 contact');
  expect(await read()).toContain('- 0 with no account link\n');
});

test('what is cut for the assistant is cut beside an emoji, for half of one would end its conversation', async () => {
  await call('draft_email', { to: ['dana'], subject: 'Party', body: `${'x'.repeat(299)}🎉` });
  const waiting = await call('zovira_waiting');
  expect([waiting.includes('xxx'), waiting.isWellFormed()]).toEqual([true, true]);
});
