import { tableName } from '#core/shared/records.ts';
import type { NetZone } from '#team/net-zones/shared/net-zone.ts';
import { mail } from '#zones/campaigns/server/look.ts';
import { campaignId, type Campaign, type Signal, type Step, type StepKey, type Track } from '#zones/campaigns/shared/campaign.ts';
import { STEPS } from '#zones/campaigns/shared/plan.ts';
import type { ZoneTemplate } from '#zones/builder/shared/templates.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { Client, Entry } from './book.ts';
import type { Calendar } from './calendar.ts';
import { emailOf } from './companies.ts';
import { colleagues, own } from './words.ts';

/** The user. */
const me = colleagues[0]?.name ?? '';
const myEmail = emailOf(me, own.domain);

const tasks = [{ id: 's1', label: 'Walk the site' }];
const blocks = [
  { id: 'b1', kind: 'overview', title: 'Overview', body: 'Every cold room watched, day and night.' },
  { id: 'b2', kind: 'tasks', title: 'The plan', rows: tasks },
  { id: 'b3', kind: 'pricing', title: 'Pricing', rows: [{ item: 'Logger', price: '$640' }] },
];
const highlights = [
  {
    title: 'A warm room is seen at once',
    line: 'Every logger reports each minute, and an alarm rings before the goods are lost.',
    source: 'Cold rooms one-pager',
    on: true,
    more: ['Rings on the phone of whoever is on duty'],
  },
  {
    title: 'Audits in minutes',
    line: 'The log is complete when the inspector comes, with nothing to copy by hand.',
    source: '',
    on: true,
    more: [],
  },
];
/** What the first reader of each zone did last. */
const latest: Partial<Act>[] = [
  { kind: 'question', text: 'Can the truck sensors arrive before the 9th?' },
  { kind: 'comment', text: 'We read the plan with the plant team, and it looks right.' },
  { kind: 'task', label: 'Walk the site', taskId: 's1', done: true },
];

/** The same page, connected in the app to an installer. */
function connected({ id: srcRecId, title = '', entityName: company, content: payload, publishedAt }: Zone): NetZone {
  return {
    id: 'c'.repeat(32),
    srcRecId,
    title,
    company,
    payload,
    publishedAt,
    role: 'owner',
    status: 'live',
    owner: { name: me, email: myEmail },
    members: [
      { name: 'Ravi Menon', email: 'ravi@coldline.example', status: 'allowed' },
      { name: '', email: 'office@coldline.example', status: 'invited' },
    ],
    log: {},
    ops: {},
    activity: {},
    taskState: {},
    pending: [],
    problems: [],
  };
}

/** The accounts that are worked with a colleague, on a page that is not published yet. */
function workZone(clients: Client[], calendar: Calendar): WorkZone {
  const [{ name = '', role: title = '' } = {}] = colleagues.slice(1);
  const [first, second, ...others] = clients.map(({ company }) => company.id);
  const targets = others.slice(0, 4);
  const by = name;
  const at = calendar.past(-1, 14, 0);
  const ask = {
    id: 'pr-sample',
    key: 'p-sample',
    cid: first ?? '',
    oppId: '',
    stage: 'Negotiation',
    closeDate: '',
    by,
    at,
    status: 'open' as const,
  };
  return {
    id: 'Work-sample',
    email: emailOf(name, own.domain),
    name,
    title,
    role: 'consultant',
    lens: 'team',
    accounts: [
      ...[first, second].flatMap((cid) => (cid ? { cid, addedAt: at, tell: cid === first ? 'They decide in spring' : '' } : [])),
      ...targets.map((cid) => ({ cid, addedAt: at, target: true })),
    ],
    targets: Object.fromEntries(targets.slice(0, 2).map((cid, place) => [cid, { state: place ? 'meeting' : 'contacted', by, at }])),
    targetAsks: [
      {
        id: 'list-sample',
        by,
        at,
        names: ['Marsvik Seafood', 'Isfjord Kjøl', 'Tundra Foods'],
        parts: ['0/1'],
        note: 'From the fair',
        status: 'open',
        found: 1,
        unsure: 0,
        missing: 2,
      },
    ],
    excluded: [],
    filter: { accountTeam: true },
    windowDays: 90,
    includeInternal: false,
    proposals: [{ ...ask, deal: 'Gateways, main site', note: 'They asked for the contract' }],
    acks: { up1: { at, text: 'Meeting booked: Plan of the rollout' } },
  };
}

const words: Record<StepKey, [subject: string, intro: string]> = {
  fit: [
    'Cold room monitoring for you',
    'Every logger reports each minute, so that your night shift hears of a warm room before the goods are lost.',
  ],
  ready: ['What is ready for you', 'The plan and the prices stand on your page.'],
  examples: ['Who else watches their rooms', 'This is what others did.'],
  unseen: ['A few things worth a look', 'These parts of your page may answer what your colleagues still ask.'],
  pricing: ['Pricing for you', 'Tell us how many rooms you run, and we answer with a price.'],
};

/** The series of the first zone: one mail is out, one is approved, and the rest wait for a look. */
function seriesOf({ id: roomId, url = '', content, publishedAt = '' }: Zone, calendar: Calendar): Campaign {
  const sentAt = calendar.past(-2, 9, 0);
  const readers = Object.entries(content?.viewers ?? {}).slice(0, 2);
  const tracks = readers.map(([ref, { name = '', email = '' }]): [string, Track] => {
    const steps = STEPS.map(({ key, name: step }, at): Step => {
      const [subject, intro] = words[key];
      const drawn = mail({
        headline: subject,
        intro,
        senderName: me,
        senderCompany: own.name,
        button: { label: 'Open your zone', url },
      });
      const standing = at
        ? { status: at === 1 ? ('approved' as const) : ('review' as const) }
        : { status: 'sent' as const, sentAt, logged: true };
      return {
        key,
        name: step,
        subject,
        ...drawn,
        ...(key === 'examples' && { skip: 'There are no customer examples on the zone' }),
        ...standing,
      };
    });
    return [ref, { ref, name, role: '', email, kind: 'buyer', lens: 'operations', status: 'active', steps }];
  });
  // What they have read is known already: its notices would stand over every screen.
  const known = readers.flatMap(([ref, { name = '' }]) =>
    [...blocks.flatMap(({ id }) => [id, `${id}|pricing`]), 'case'].map((key): [string, Signal] => {
      const signal = { id: `${ref}|${key}`, ref, name, role: '', kind: 'studied' as const, section: '', secs: 0 };
      return [signal.id, { ...signal, at: publishedAt, done: true, quiet: true, text: '', next: '' }];
    }),
  );
  return {
    id: campaignId(roomId),
    roomId,
    status: 'active',
    mode: 'approve',
    via: 'own',
    productId: '',
    productName: 'Cold room monitoring',
    industry: 'Food',
    tracks: Object.fromEntries(tracks),
    signals: Object.fromEntries(known),
    sums: {},
    fit: {},
    seen: Object.keys(content?.viewers ?? {}),
    startedAt: sentAt,
    _cancel: [],
  };
}

/** Zones of the first accounts, with up to a month of reading; the fourth was taken down. */
export function* makeZones(clients: Client[], count: number, calendar: Calendar): Generator<Entry> {
  for (const { at, company, people } of clients.slice(0, count)) {
    const readers = people.slice(0, 3).map(({ id, firstName, lastName, email = '' }) => ({ id, name: `${firstName} ${lastName}`, email }));
    const activity: Act[] = [];
    for (let daysAgo = 26 - (at % 5) * 5; daysAgo > 0; daysAgo -= 1 + (daysAgo % 3) + (at % 5)) {
      const by = { name: readers[daysAgo % 2]?.name ?? 'Prospect', ref: `r${daysAgo % 2}` };
      activity.push({ ...by, kind: 'view', at: calendar.past(-daysAgo, 10, 0) });
      activity.push({ ...by, kind: 'tab', label: blocks[daysAgo % 3]?.title ?? '', at: calendar.past(-daysAgo, 10, 2) });
      if (daysAgo % 4 === 1) activity.push({ ...by, kind: 'doc', label: 'Cold room plan.pdf', at: calendar.past(-daysAgo, 10, 5) });
    }
    const ownerSeenAt = calendar.past(-1, 12, 0);
    const asked = calendar.past(-9, 11, 0);
    if (!at)
      activity.push({
        kind: 'quote',
        requested: true,
        name: readers[0]?.name ?? '',
        ref: 'r0',
        at: asked,
        fields: { Loggers: '24', Sites: '3' },
      });
    if (latest[at]) activity.push({ kind: 'view', ...latest[at], name: readers[0]?.name ?? '', ref: 'r0', at: calendar.past(-1, 15, at) });
    const [roomToken, title, publishedAt] = [String(at + 1).padStart(32, '0'), 'Cold room monitoring', calendar.past(-28, 9, 0)];
    const record: Zone = {
      id: `Room-sample-${at + 1}`,
      entityType: 'company',
      entityId: company.id,
      entityName: company.companyName ?? '',
      title,
      roomToken,
      previewKey: roomToken,
      url: `https://zones.halewright.example/r/${roomToken}`,
      highlights: { on: true, items: highlights },
      content: {
        title,
        sharedBy: { name: me, company: own.name, email: myEmail },
        companyName: company.companyName ?? '',
        publishedAt,
        blocks,
        tasks,
        highlights,
        viewers: Object.fromEntries(readers.map((reader, place) => [`r${place}`, reader])),
        contactIds: readers.map(({ id }) => id),
      },
      engage: { r0: 1_260_000, r1: 420_000 },
      activity,
      publishedAt,
      ownerSeenAt,
      ...(!at && { quoteHandled: { [asked]: true } }),
      ...(at === 3 && { unpublishedAt: ownerSeenAt }),
    };
    yield { table: tableName('prospect_room'), record: { ...record } };
    if (!at) yield { table: tableName('zone_campaign'), record: { ...seriesOf(record, calendar) } };
    if (at === 1) yield { table: tableName('net_zone'), record: { ...connected(record) } };
  }
  yield { table: tableName('work_zone'), record: { ...workZone(clients, calendar) } };
  const template: ZoneTemplate = { id: 'Template-sample', name: 'Evaluation', content: { blocks, goalLabel: 'First room live' } };
  yield { table: tableName('zone_template'), record: { ...template } };
  yield { table: tableName('zone_defaults'), record: { id: 'zd_main', promptsOff: ['Discount room'], promptsTeam: ['Deal risks'] } };
}
