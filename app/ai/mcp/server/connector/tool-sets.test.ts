import { expect, test } from 'vitest';
import type { ToolInput } from '#ai/tools/shared/tool.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { linkDeals } from '#insight/competitors/shared/competitor.ts';
import { GROUPS, groupOf } from '../../shared/allow.ts';
import { dryRunText } from './automation-tools.ts';
import type { Io } from './io.ts';
import { outsideTools } from './tool-sets.ts';

/** Runs a tool against fixed answers, by path; gives its text and what it posted. A route that it has not declared is refused. */
async function run(name: string, args: ToolInput, answers: Record<string, unknown>): Promise<{ text: string; posted: unknown[] }> {
  const tool = outsideTools.find((one) => one.name === name)!;
  const posted: unknown[] = [];
  async function api({ method, path }: { method: string; path: string }, sent: unknown): Promise<unknown> {
    expect(tool.presses).toContainEqual({ method, path });
    if (method === 'POST') posted.push([path, sent]);
    return answers[path] ?? {};
  }
  return { text: await tool.run(args, { api } as Io).catch((error: Error) => `!${error.message}`), posted };
}

test('only the tools behind a switch post to the routes behind it', () => {
  const gated = Object.values(GROUPS).flatMap(({ paths }) => paths);
  for (const { name, presses } of outsideTools)
    expect([name, presses.some(({ method, path }) => method === 'POST' && gated.includes(path))]).toEqual([name, groupOf(name) !== '']);
});

test('open tasks are listed by their day, and one is added only for a day that there is', async () => {
  const today = localDay(new Date());
  const activities = [
    { id: 'undated', status: 'open' },
    { id: 'late', subject: 'Call', dueDate: '2020-02-03', _contactName: 'Dana', _companyName: 'Harlow' },
  ];
  const answers = {
    '/api/activities': { activities, activity: { id: 'new' } },
    '/api/entity/:type/:id': { record: { name: 'Cold rooms' } },
  };
  expect((await run('list_tasks', {}, answers)).text).toBe(
    '- [late] OVERDUE 2020-02-03 · Call — Dana, Harlow\n- [undated] no date · (no subject)',
  );
  const task = { subject: 'Call', entity_type: 'opportunity', entity_id: 'Opp-1' };
  expect(await run('add_task', { ...task, due_date: '2027-02-30' }, answers)).toEqual({
    text: '!due_date must be a day in the form YYYY-MM-DD',
    posted: [],
  });
  expect((await run('add_task', task, answers)).posted).toMatchObject([
    ['/api/activities', { activity: { dueDate: today, opportunityId: 'Opp-1', status: 'open' } }],
  ]);
});

test('each kind of zone is listed as what it is, and taken down by its own route', async () => {
  const rooms = [
    { id: 'r1', url: 'https://zones.example/1', published: false },
    {
      id: 'r2',
      entityType: 'WORK_ZONE',
      entityId: 'wz2',
      entityName: 'Ben',
      published: true,
      url: 'https://zones.example/2',
      expiresAt: '2027-03-04T10:00:00Z',
    },
  ];
  const answers = { '/api/room/list': { rooms } };
  expect((await run('list_zones', {}, answers)).text).toBe(
    '- Untitled · Customer Zone · taken down (id: r1)\n- Ben · Work Zone · live · expires 2027-03-04 · https://zones.example/2 (id: r2)',
  );
  const takeDown = async (id: string) => run('take_down_zone', { id }, answers);
  expect([await takeDown('r1'), await takeDown('r2'), await takeDown('r3')]).toMatchObject([
    { posted: [['/api/room/unpublish', { id: 'r1' }]] },
    { posted: [['/api/work-zone/unpublish', { id: 'wz2' }]] },
    { text: '!no zone with id r3. Use list_zones.', posted: [] },
  ]);
});

test('after a meeting, what failed is told beside what was done, and the thank-you is only drafted', async () => {
  const answers = {
    '/api/meetings/after/apply': { tasks: [{ subject: 'Send prices', ok: true }], opp: { ok: false, error: 'The deal is closed.' } },
    '/api/meetings/after': { to: [{ email: 'dana@harlow.example' }], email: { subject: 'Thanks', html: '<p>Thanks.</p>' } },
  };
  const { text, posted } = await run(
    'after_meeting_apply',
    { activity_id: 'a1', tasks: [{ subject: 'Send prices' }], deal_id: 'd1', thank_you: true },
    answers,
  );
  expect(text).toMatch(
    /^Added the task "Send prices"\.\nThe deal was not updated: The deal is closed\.\nThe thank-you to dana@harlow\.example waits/,
  );
  expect(posted[1]).toMatchObject(['/api/qvl/claude-draft', { subject: 'Thanks' }]);
  const updated = { '/api/meetings/after/apply': { tasks: [], opp: { ok: true, fields: ['stage'] } } };
  const deal_updates = { stage: 'Negotiation', amount: '52.000 €' };
  expect((await run('after_meeting_apply', { activity_id: 'a1', deal_id: 'd1', deal_updates }, updated)).text).toMatch(
    /^The deal is updated: stage\.\nNot changed, for it can’t be read: amount "52\.000 €"\./,
  );
});

test('of the deals and files that a competitor was to get, those that are not on file are told', async () => {
  const path = '/api/competitors';
  const answers = {
    [`${path}/setup`]: { competitors: [{ type: 'competitor', id: 'c1', name: 'Frostwatch' }] },
    [`${path}/setup/attach`]: { attached: 0 },
    [linkDeals.path]: { linked: 1, counts: { faced: 1, won: 0, lost: 0 } },
  };
  const said = async (name: string, sent: ToolInput) => (await run(name, { competitor: 'frostwatch', ...sent }, answers)).text;
  expect(await said('competitor_link_deals', { deal_ids: ['d1', 'nope', 'd1'] })).toBe(
    'Linked 1 deal(s) to Frostwatch. Left out: 1 of those you named. Check their ids, or call again with the rest. Faced 1, won 0, lost 0.',
  );
  expect(await said('competitor_link_deals', { deal_ids: 'd1' })).toBe('Linked 1 deal(s) to Frostwatch. Faced 1, won 0, lost 0.');
  expect(await said('competitor_attach_files', { document_ids: ['x', 'y'] })).toContain('Left out: 2 of those');
});

test('a recipe that was tried is turned on as a rule that is no draft', async () => {
  const rule = { id: 'r1', name: 'Stale deals', draft: true, enabled: false };
  const { posted } = await run('turn_on_automation', { id: 'r1' }, { '/api/automations': { rules: [rule] } });
  expect(posted).toEqual([['/api/automations', { op: 'save', rule: { ...rule, draft: false, enabled: true } }]]);
});

test('a recipe is tried only with a sequence that is on file, by its id or its name', async () => {
  const tried = (sequenceId: string) => {
    const rule = { id: 'r1', name: 'Hand over', actions: [{ type: 'task' }, { type: 'enroll_sequence', sequenceId }] };
    const answers = { '/api/start/automations/build': { rule }, '/api/automations': { rule, sequences: [{ id: 's1', name: 'Welcome' }] } };
    return run('try_automation_recipe', { recipe_id: 'won_handover' }, answers);
  };
  expect(await tried('nope')).toMatchObject({ text: expect.stringMatching(/^!no sequence "nope" is on file/), posted: { length: 1 } });
  expect((await tried('welcome')).posted[1]).toMatchObject([
    '/api/automations',
    { rule: { actions: [{ type: 'task' }, { sequenceId: 's1' }] } },
  ]);
});

test.each([
  [
    { sweep: true, wouldMerge: [1], wouldAsk: [1, 2], askFirst: true },
    "Dry run over the whole book: 3 change(s) it would make, each waiting for the user's OK. Nothing was changed.",
  ],
  [{}, 'Nothing to try it on yet -- it starts working when the first one comes in.'],
  [
    { sample: { who: 'Dana', type: 'contact' }, gates: [{ label: 'is hot', pass: false }] },
    'Tried on Dana (contact): it would NOT fire for them. Conditions: FAIL is hot. Nothing was done.',
  ],
])('a dry run is told in one sentence', (told, sentence) => {
  expect(dryRunText({ ok: true, ...told })).toBe(sentence);
});
