import { expect, onTestFinished, test } from 'vitest';
import type { App } from '#core/server/app.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { zoneUsage } from '#zones/desk/shared/routes.ts';
import { publishing } from '#zones/hub/server/door.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { setUpWorkZone, shareWorkZone } from '#zones/work-zones/shared/routes.ts';
import { startWorld, type World } from '../../../../services/cloud/testing.ts';
import { colleagues, digestAudience } from '../shared/digest.ts';
import {
  _zoneInviteLockup,
  _zoneInviteSenderLine,
  _zoneInviteTeam,
  _zoneInviteTeamHtml,
  _zoneInviteText,
  _zoneInviteTiles,
} from '../shared/invite.ts';
import { digestHtml, digestText } from './digest-html.ts';
import { _zoneDigestSweep } from './digest.ts';
import { zoneMails } from './door.ts';
import { inviteMailing } from './letters.ts';
import { due, itemsFor } from './open-reminder.ts';
import { sendReminders } from './reminders.ts';

const daysAgo = (days: number, now = Date.now()): string => new Date(now - days * 86_400_000).toISOString();
const dana = { name: 'Dana Castell', email: 'dana@marsvik.example' };

async function publish(app: App, entityName: string, payload: ZonePayload, fields: Partial<Zone> = {}): Promise<Zone> {
  return (
    await app.use(publishing).publish({ payload: { title: entityName, ...payload }, fields: { entityName, title: entityName, ...fields } })
  ).zone;
}
const mailsOf = ({ smtp }: Pick<World, 'smtp'>): [string, string][] =>
  smtp.deliveries.map(({ to, source }) => [to.join(), source.toString().replace(/=\r\n/g, '').replaceAll('=3D', '=')]);

test('two sweeps at once send one digest a recipient, of their own zones, and none to a customer', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.saveConfig({ zoneDigestEnabled: true, zoneDigestHour: 0, zoneDigestEmails: dana.email, zoneDigestOff: 'cy@quill.example' });
  await app.store.put('company', { id: 'Comp-9', companyName: 'Harbor' });
  await app.store.put('contact', { id: 'Cont-9', firstName: 'Pia', email: 'pia@harbor.example', companyId: 'Comp-9' });
  await app.store.put('contact', { id: 'Cont-8', firstName: 'Eva', email: 'eva@harbor.example', companyId: 'Comp-9', status: 'opt-out' });
  const team = [
    { name: 'Ben', email: 'Ben@quill.example' },
    { name: 'Cy', email: 'cy@quill.example' },
  ];
  const zones = [
    // A colleague who never opened their own link is no news.
    await publish(
      app,
      'Marsvik',
      { viewers: { d: dana, b: { ...team[0], kind: 'team' } }, team },
      { inviteLog: { b: { at: daysAgo(2) } } },
    ),
    await publish(app, 'Corvane', { viewers: { d: dana }, partnerIds: ['Comp-9'] }),
  ];
  for (const { roomToken: room } of zones)
    await world.post('/transport', { op: 'roomDelta', room, ref: 'd', kind: 'question', name: dana.name, text: 'When?' });
  // What Ben reads on a page that was made for him is told to its owner alone.
  await publish(app, 'Our accounts', { viewers: { b: { ...team[0], kind: 'team' } } }, { entityType: 'work_zone', variant: 'work' });
  expect(await app.api(digestAudience, {})).toMatchObject({
    recipients: expect.arrayContaining([
      { email: dana.email, auto: false, zones: [] },
      { email: 'ben@quill.example', auto: true, zones: ['Marsvik'] },
    ]),
  });

  await world.restartCloud(() => _zoneDigestSweep(app));
  await Promise.all([_zoneDigestSweep(app), _zoneDigestSweep(app)]);
  await _zoneDigestSweep(app);
  // The next day has nothing new to tell.
  await app.saveConfig({ zoneDigestDay: '2020-01-01' });
  await _zoneDigestSweep(app);
  expect(
    mailsOf(world)
      .map(([to, mail]) => [to, ...['Marsvik', 'Corvane', 'When?', 'Not opened yet', 'pk=', 'p=b'].filter((word) => mail.includes(word))])
      .sort(),
  ).toEqual([
    // A look that the seller's side takes from the mail is no customer's visit.
    ['ann@quill.example', 'Marsvik', 'Corvane', 'When?', 'pk='],
    ['ben@quill.example', 'Marsvik', 'When?', 'p=b'],
    ['pia@harbor.example', 'Corvane', 'When?'],
  ]);
  // Colleagues and partners may be in another zone than the user's computer.
  for (const [, mail] of mailsOf(world)) expect(mail).toMatch(/Since \w{3} \d+, \d+:\d\d [AP]M \w+/);
});

test('a digest for the evening comes the next morning where the computer was off by then, and the first one waits for its hour', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.saveConfig({ zoneDigestEnabled: true, zoneDigestHour: 18 });
  const { roomToken: room } = await publish(app, 'Marsvik', { viewers: { d: dana } });
  await world.post('/transport', { op: 'roomDelta', room, ref: 'd', kind: 'question', name: dana.name, text: 'When?' });
  const sentAt = async (day: number, hour: number): Promise<number> => {
    const today = new Date();
    app.now = () => new Date(today.getFullYear(), today.getMonth(), today.getDate() + day, hour, 30).getTime();
    await _zoneDigestSweep(app);
    return mailsOf(world).length;
  };
  expect([await sentAt(0, 9), await sentAt(0, 17), await sentAt(1, 9), await sentAt(1, 10)]).toEqual([0, 0, 1, 1]);
});

test('a rule that ran is told of in one digest, and each counts the days that the page stays up', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.saveConfig({ zoneDigestEnabled: true, zoneDigestHour: 0 });
  const expiresAt = localDay(new Date(inDays(4)));
  const { roomToken: room } = await publish(app, 'Marsvik', { viewers: { d: dana } }, { expiresAt });
  const tellOf = async (text: string, day: number): Promise<string> => {
    await world.post('/transport', { op: 'roomDelta', room, ref: 'd', kind: 'question', name: dana.name, text });
    // A rule runs once the act has been pulled, so after what it answers.
    const at = daysAgo(0, Date.now() + 1000);
    await app.store.put('automation_run', {
      id: text,
      event: 'zone.question',
      ruleId: 'r1',
      ruleName: text,
      results: [],
      mode: 'auto',
      at,
    });
    app.now = () => inDays(day);
    await _zoneDigestSweep(app);
    return mailsOf(world).at(-1)?.[1] ?? '';
  };
  expect(await tellOf('When', 0)).toMatch(/expires in 4 days[^]*1 run\(s\) - When/);
  expect(await tellOf('Where', 1)).toMatch(/expires in 3 days[^]*1 run\(s\) - Where/);
});

test('a reminder goes once, with the reader’s own link, not to one who opened it since the last pull, nor to one who opted out or was deleted', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const viewers = {
    d: dana,
    t: { name: 'Tom', email: 'tom@marsvik.example' },
    e: { name: 'Eva', email: 'eva@marsvik.example' },
    k: { id: 'Cont-0a1b2c3d', name: 'Kai', email: 'kai@marsvik.example' },
  };
  await app.store.put('contact', { id: 'eva', email: 'eva@marsvik.example', status: 'opt-out' });
  const sentAt = { at: daysAgo(4) };
  await app.saveConfig({ orgName: 'Quill Instruments' });
  const sharedBy = { name: 'Ann', company: 'Quill' };
  const zone = await publish(app, 'Marsvik', { viewers, sharedBy }, { inviteLog: { d: sentAt, t: sentAt, e: sentAt, k: sentAt } });
  await world.post('/transport', { op: 'roomGet', room: zone.roomToken, ref: 't', sid: 'one', dev: 'phone' });
  await Promise.all([sendReminders(app), sendReminders(app)]);
  expect(mailsOf(world)).toEqual([[dana.email, expect.stringContaining('p=d&utm_source=zone_reminder')]]);
  expect(mailsOf(world)[0]?.[1]).toContain('Ann at Quill made');
  // Where the owner looks for reminders, it stands why she gets none.
  const usage = await app.api(zoneUsage, { id: zone.id });
  expect(usage.ok && usage.readers.map(({ name, noMail }) => [name, noMail])).toContainEqual(['Eva', 'opted out of email']);
});

test('a reminder that went, though no answer came, does not go again an hour later', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await publish(app, 'Marsvik', { viewers: { d: dana } }, { inviteLog: { d: { at: daysAgo(4) } } });
  const { fetch } = app;
  app.fetch = async (purpose, ...sent) => {
    const answer = await fetch(purpose, ...sent);
    if (purpose.startsWith('System email')) throw new Error('The line was cut.');
    return answer;
  };
  await sendReminders(app);
  app.now = () => Date.now() + 3_600_000;
  await sendReminders(app);
  expect(mailsOf(world)).toHaveLength(1);
});

test('who is to get no emails about their Work Zone is not reminded of it, and nobody is of the demonstration page', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  const setUp = (email: string, notify: string) => app.api(setUpWorkZone, { person: { email }, accounts: [{ cid: 'Comp-1' }], notify });
  await setUp('ben@quill.example', 'daily');
  await setUp('cy@quill.example', 'off');
  await app.api(shareWorkZone, { person: { email: 'ida@quill.example' }, lens: 'manager', demo: 'sales' });
  app.now = () => Date.now() + 4 * 86_400_000;
  await sendReminders(app);
  expect(mailsOf(world).map(([to]) => to)).toEqual(['ben@quill.example']);
});

test('a reminder that was due when a backup was put back went out before, and the next one comes a week later', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const zone = await publish(app, 'Marsvik', { viewers: { d: dana } }, { inviteLog: { d: { at: daysAgo(12) } } });
  Object.assign(app.store, { restoredAt: Date.parse(daysAgo(1)) });
  await sendReminders(app);
  expect(mailsOf(world)).toEqual([]);
  expect(app.store.get('prospect_room', zone.id)?.inviteLog?.['d']?.reminders).toHaveLength(1);
  Object.assign(app.store, { restoredAt: 0 });
});

const now = Date.parse('2026-06-01T12:00:00Z');
const invited = (days: number, ...reminders: number[]): Partial<Zone> => ({
  inviteLog: { d: { at: daysAgo(days, now), reminders: reminders.map((ago) => daysAgo(ago, now)) } },
});
test.for<[string, Partial<Zone>, number[]]>([
  ['two days after the invite', invited(2), []],
  ['three days after it', invited(3), [1]],
  ['six days after a reminder', invited(10, 6), []],
  ['a week after one, however old the invite', invited(40, 7), [2]],
  ['after two', invited(28, 20, 10), []],
  ['of a stale invite', invited(31), []],
  ['seen under their name', { ...invited(4), activity: [{ kind: 'view', at: '', name: ' dana castell' }] }, []],
  ['with reminders off', { ...invited(4), remindersOff: true }, []],
  ['of an expired zone', { ...invited(4), expiresAt: daysAgo(1, now) }, []],
  ['never invited', { createdAt: daysAgo(4, now) }, []],
  ['never invited, on a Work Zone', { entityType: 'work_zone', createdAt: daysAgo(4, now) }, [1]],
])('who is due: %s', ([, fields, numbers]) => {
  expect(due({ id: 'z', roomToken: 't', content: { viewers: { d: dana } }, ...fields }, now).map(({ n }) => n)).toEqual(numbers);
});

test('a Work Zone’s reminder names its accounts and its real updates', () => {
  const updates = [
    { account: 'A', text: 'Signed' },
    { account: 'B', text: '3 new emails' },
    { account: 'C', text: 'Old', gone: true },
  ];
  expect(itemsFor({ id: 'z', entityType: 'work_zone' }, [], { updates }, ['A', 'B', 'C', 'D'])).toMatchObject([
    { label: '4 accounts we work together', hint: 'A, B, C and 1 more' },
    { label: 'A', hint: 'Signed' },
    { label: 'Ask a question' },
  ]);
});

test('the digest folds sections into one bullet, escapes readers’ words, and tells only the owner of automations', () => {
  const actions = [
    { kind: 'tab', lbl: 'Pricing', n: 3 },
    { kind: 'question', lbl: '<img src=x>\n\nWhen?' },
  ];
  const people = [
    { name: 'Dana', visits: 2, actions },
    { name: 'Tom', inviteOpenedAt: daysAgo(1), actions: [] },
  ];
  const zones = [
    { lead: 'Marsvik', people, never: [...'abcdefgh'] },
    { lead: 'Corvane', people: [] },
  ];
  const digest = { zones, sinceText: 'Monday', hour: 0, forOwner: false, automations: { runs: 2, byRule: { Call: 2 } } };
  const lines = [
    'Since Monday - sent daily at 0:00 on active days',
    '  Dana (visited 2×)',
    '    - Read the tab "Pricing" 3x',
    '    - Asked "<img src=x> When?"',
    '  Tom (has not visited the zone yet)',
    '  Not opened yet: a, b, c, d, e, f and 2 more - invited, never opened their own link',
    '  Quiet since the last summary.',
  ];
  expect(digestText(digest).split('\n')).toEqual(expect.arrayContaining(lines));
  expect(digestText(digest) + digestHtml(digest)).not.toContain('Automations');
  expect(digestText({ ...digest, forOwner: true })).toContain('Automations: 2 run(s) - Call');
  expect(digestHtml(digest)).not.toContain('<img');
});

test('an invite is led by its sender, and shows a team and tiles only where there are several', () => {
  const ann = { name: 'Ann', email: 'ann@quill.example' };
  const team = _zoneInviteTeam(
    { team: [{ name: '<Ben>', role: 'Engineer' }], viewers: { a: { ...ann, role: 'internal' }, d: dana } },
    'Ann',
    'ANN@quill.example',
  );
  expect(_zoneInviteSenderLine(team)).toBe('Ann and <Ben>');
  const typed = [{ name: 'Ann Lee', role: 'Sales' }, { name: 'Ben' }, { name: 'ben', email: 'ben@quill.example', role: 'Engineer' }];
  expect(_zoneInviteTeam({ team: typed }, 'Ann Lee', 'ann@quill.example')).toEqual([
    { name: 'Ann Lee', role: 'Sales', email: 'ann@quill.example' },
    { name: 'Ben', role: 'Engineer', email: 'ben@quill.example' },
  ]);
  expect(_zoneInviteTeam({ team: [{ name: 'Ann Lee', email: 'a.lee@quill.example' }] }, 'Ann Lee', 'ann@quill.example')).toHaveLength(1);
  expect(_zoneInviteText({ url: 'u', team, senderCompany: 'Quill' })).toContain(
    'Your team at Quill:\n  - Ann <ann@quill.example> (sent this)\n  - <Ben> - Engineer\n',
  );
  expect(_zoneInviteTeamHtml({ team })).toContain('&lt;Ben&gt;');
  expect([
    _zoneInviteTeamHtml({ team: team.slice(1) }),
    _zoneInviteTiles({ blocks: [{ kind: 'docs' }, { kind: 'qa', hidden: true }] }),
  ]).toEqual(['', '']);
  expect(_zoneInviteTiles({ blocks: ['docs', 'qa', 'tasks', 'pricing', 'video'].map((kind) => ({ kind })) }).match(/<a /g)).toHaveLength(4);
  expect(_zoneInviteLockup({ logos: { mine: 'zvlogo2' }, prospectName: 'Marsvik' })).toMatch(/Marsvik.*×.*cid:zvlogo2/);
});

test('an invite shows each partner once under its own logo, and promises no section that was left empty', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const [corvane, harbor] = ['AAAA', 'BBBB'].map((b64) => `data:image/png;base64,${b64}`);
  const partners = [
    { org: 'Corvane', name: 'Ida', logo: corvane },
    { org: 'Corvane', name: 'Jon', logo: corvane },
    { org: 'Harbor', name: 'Pia', logo: harbor },
  ];
  const blocks = [
    { kind: 'docs', title: 'Papers', rows: [] },
    { kind: 'links', rows: [{ label: 'Terms' }] },
    { kind: 'pricing', note: 'Soon' },
  ];
  const { write, attachments } = await inviteMailing(app, { id: 'z', roomToken: 't', content: { partners, blocks } });
  const { html } = await write({}, 'https://zones.example/z');
  expect(attachments).toMatchObject([{ b64: 'AAAA' }, { b64: 'BBBB' }]);
  expect(html).toMatch(/cid:zvlogo3" alt="Corvane".*cid:zvlogo4" alt="Harbor".*>Pricing<.*>Links</);
  expect(html).not.toContain('Papers');
  // Who looks for a home evaluates nothing.
  const { write: toBuyer } = await inviteMailing(app, { id: 'b', roomToken: 't', entityType: 'buyer_zone' });
  expect((await toBuyer({}, 'https://zones.example/b')).text).toContain('Your zone - one live page for your search:');
});

test('a logo is neither too large nor fetched from this computer, and a drawing becomes a picture', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"><circle r="9" fill="teal"/></svg>';
  const assets = app.use(zoneMails)._zoneMailAssets();
  await assets._logoTry(
    [
      { from: 'large', v: `data:image/png;base64,${'A'.repeat(340_000)}` },
      { from: 'inside', v: `http://127.0.0.1:${app.port}/favicon.ico` },
      { from: 'broken', v: 'data:image/svg+xml,%' },
      { from: 'drawn', v: `data:image/svg+xml,${encodeURIComponent(drawing)}` },
    ],
    'zvlogo1',
    'prospect',
  );
  expect(assets).toMatchObject({ attachments: [{ cid: 'zvlogo1', mime: 'image/png' }], logos: { prospect: 'zvlogo1' } });
  expect(app.lines.join('\n')).toMatch(/logo fetch error[^]*prospect logo from drawn \(svg rasterised\)/);
});

test('colleagues are offered before connections, and strangers not at all', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const joined = {
    key: 'mate_1',
    name: 'Omar Haddad',
    email: 'Omar@quill-north.example',
    role: '',
    phone: '',
    city: '',
    state: '',
    dept: '',
  };
  await app.saveConfig({ userEmail: 'ann@quill.example', localOrgRoster: [joined] });
  for (const email of ['ann@quill.example', 'zoe@quill.example', 'abe@harbor.example', 'eve@notquill.example']) {
    await app.store.put('contact', { id: email, email, ...(email.startsWith('abe') && { isConnection: true }) });
  }
  expect(await app.api(colleagues, {})).toMatchObject({
    people: [
      { email: 'omar@quill-north.example', name: 'Omar Haddad', org: true },
      { email: 'zoe@quill.example', org: true },
      { email: 'abe@harbor.example', org: false },
    ],
  });
});
