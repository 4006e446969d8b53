import { tableName, type AnyRecord } from '#core/shared/records.ts';
import * as fiscal from '#book/deals/shared/fiscal-quarters.ts';
import type { SharedNode } from '#team/sharing/shared/room-view.ts';
import type { Client, Entry } from './book.ts';
import type { Calendar } from './calendar.ts';

const partner = { name: 'Noor Haddad', email: 'noor@coldline.example', company: 'Coldline Installers' };

const item = (id: string, entityType: string, payload: { [field: string]: unknown }): SharedNode => ({
  id,
  share: 'shared',
  entityType,
  payload,
});
const entry = (table: string, record: AnyRecord): Entry => ({ table: tableName(table), record });

/** Two accounts that were shared with an installer, and an account and a person that came from there. */
export function* makeShares(clients: Client[], calendar: Calendar): Generator<Entry> {
  for (const { at, company } of clients.slice(4, 6)) {
    const { id, companyName: title, companyUrl } = company;
    const collaborators = [{ ...partner, status: at % 2 ? 'pending' : 'accepted' }];
    const nodes = [item('root', 'company', { companyName: title, companyUrl })];
    yield entry('shared_room', {
      id: `room_sample_${at}`,
      title,
      rootType: 'company',
      rootOriginId: id,
      collaborators,
      nodes,
      createdAt: calendar.past(-9, 10, 0),
    });
  }
  const from = { ownerName: partner.name, ownerEmail: partner.email, createdAt: calendar.past(-1, 14, 0) };
  const [title, message] = ['Tessaly Creamery', 'They are fitting out two cold rooms in May.'];
  const nodes = [
    item('root', 'company', { companyName: title, companyUrl: 'https://tessaly.example', companyCity: 'Madison' }),
    item('person', 'contact', { firstName: 'Ruth', lastName: 'Okafor', jobTitle: 'Plant manager', email: 'ruth@tessaly.example' }),
    item('note', 'note', { text: message, author: partner.name, createdAt: from.createdAt }),
  ];
  yield entry('shared_room', { id: 'room_sample_in', title, rootType: 'company', ownerCompany: partner.company, message, nodes, ...from });
  const account = { entityType: 'shared_room', entityId: 'room_sample_in', entityLabel: title };
  yield entry('shared_update', { id: 'su_sample', actionType: 'account_shared', ...account, details: { message }, read: true, ...from });
  const payload = { firstName: 'Emil', lastName: 'Varga', email: 'emil@tessaly.example' };
  const sender = { fromName: partner.name, fromEmail: partner.email, createdAt: from.createdAt };
  yield entry('shared_with_me', { id: 'Share-sample', entityType: 'contact', entityId: '', entityLabel: 'Emil Varga', payload, ...sender });
  yield* makeTalk(calendar);
}

const team = [
  { name: 'Dana Whitlock', email: 'dana@halewright.example', points: 1840, deals: 6, calls: 41, revenue: 61_200 },
  { name: 'Priya Raman', email: 'priya@halewright.example', points: 1515, deals: 4, calls: 58, revenue: 48_900 },
  { name: 'Tom Arkell', email: 'tom@halewright.example', points: 690, deals: 2, calls: 33, revenue: 17_300 },
];

/** A conversation with a colleague, somebody who asks to connect, and the room in which a team competes. */
function* makeTalk(calendar: Calendar): Generator<Entry> {
  const [dana, priya] = team;
  if (!dana || !priya) return;
  const direct = { id: 'dm_sample', rootType: 'dm', isDm: true, kind: 'dm', title: priya.name, ownerEmail: priya.email };
  yield entry('shared_room', { ...direct, collaborators: [{ name: priya.name, email: priya.email }], createdAt: calendar.past(-20, 9, 0) });
  const known = { withEmail: priya.email, withName: priya.name, direction: 'in', status: 'accepted', roomId: direct.id };
  yield entry('connection', { id: 'conn_sample', ...known });
  const asks = { withEmail: 'hugo@coldline.example', withName: 'Hugo Lindt', direction: 'in', status: 'pending', roomId: '' };
  yield entry('connection', { id: 'conn_sample_asks', ...asks });
  const said = ['Did the cold room in Madison get its date?', 'Yes, the second week of May. I told them you would call.'];
  for (const [at, text] of said.entries()) {
    const author = { authorEmail: priya.email, authorName: priya.name, createdAt: calendar.past(-1, 10 + at, 15) };
    yield entry('room_chat', { id: `msg_sample_${at}`, roomId: direct.id, text, ...author });
  }
  const ends = { quarterEnd: fiscal.of(calendar.now).end, yearEnd: fiscal.months(calendar.now).at(-1)!.getTime() - 1 };
  const scoreboard = Object.fromEntries(
    team.map(({ name, email, points, deals, calls, revenue }) => {
      const metrics = { dealsWon: deals, callsMade: calls, meetingsHeld: calls / 3, revenueQTD: revenue, revenueYTD: revenue * 2.4 };
      return [email, { name, email, avatar: '', points, metrics: { ...metrics, meetingsHeld: Math.round(metrics.meetingsHeld) }, ...ends }];
    }),
  );
  yield entry('shared_room', {
    id: 'team_sample',
    rootType: 'team',
    title: 'Spring sprint',
    winnerLabel: 'Champion',
    loserLabel: 'Buys coffee',
    ownerEmail: dana.email,
    ownerName: dana.name,
    managerEmail: dana.email,
    managerInstallId: 'inst_sample',
    collaborators: team.map(({ name, email }) => ({ name, email })),
    scoreboard,
    goals: { dealsWon: 15, callsMade: 120 },
    quotaQ: { [dana.email]: 60_000, [priya.email]: 70_000 },
    quotaA: { [dana.email]: 240_000 },
    rewards: [
      { threshold: 500, reward: 'Lunch on the team' },
      { threshold: 2000, reward: 'A day off' },
    ],
    createdAt: calendar.past(-12, 8, 0),
  });
}
