import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import type { z } from 'zod';
import { hostile, requestWith } from '#core/server/testing-requests.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { hashOf } from './callers.ts';
import type { Cloud } from './cloud.ts';
import { services } from './services.ts';
import { startTeam } from './testing-team.ts';

const { transportProxyUrl: relay, eventRoomsUrl: events, zevirFnUrl: showings, findUrl: find, leadsPullUrl: leads } = cloudPaths;
/** Stands in all that is nobody else's business. */
const secret = 'Vantablack';
const file = Buffer.from(secret);
const h = createHash('sha256').update(file).digest('hex');
const card = { name: 'Ann', initials: '', title: '', firm: '', phone: '', email: '', photo: '' };
const stop = {
  id: 'stop-1',
  mins: 30,
  at: '10:00',
  address: 'Oak 1',
  town: '',
  headline: '',
  blurb: '',
  sub: '',
  price: '',
  facts: '',
  photo: '',
};
const question = { key: 'liked', label: 'What did you like?', kind: 'text' };
const text = {
  when: '',
  location: '',
  locationUrl: '',
  address: '',
  description: '',
  contactEmail: '',
  fromName: '',
  replyTo: '',
  calendarDomain: '',
};
const emptyPage = { title: 'Evening', hosts: [], blocks: [], form: [], startsAt: 0, endsAt: 0, meetMins: 0, capacity: 0 };
const page = {
  ...text,
  ...emptyPage,
  brand: { primary: '', accent: '', font: '', logo: '', footer: '' },
};

/** Each row of the database, as text. */
function rowsOf({ db }: Cloud): string[] {
  const tables = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'").pluck().all() as string[];
  // They count how often something was asked; and a running install publishes its key anew.
  const all = tables.filter((name) => !/_(?:counters|visits|views)$/.test(name));
  return all.flatMap((name) =>
    (db.prepare(`SELECT * FROM ${name}`).all() as object[]).map(
      (row) => `${name} ${JSON.stringify(name === 'transport_keys' ? { ...row, at: '' } : row)}`,
    ),
  );
}

test('neither a stranger nor another customer reads or changes anything, though they know every address and id', async () => {
  await using world = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [[ann], { cloud }] = [world.installs, world];
  cloud.page = () => '<html><head><title></title></head><body></body></html>';
  const { installId = '', appToken: token } = ann.loadConfig();
  const email = 'ann@quill.example';
  const ask = async (path: string, sent: object): Promise<Record<string, string>> => {
    const answer = await world.post<Record<string, string>>(path, { email, installId, token, orgId: world.orgId, ...sent });
    expect(answer, JSON.stringify(sent)).toMatchObject({ ok: true });
    return answer;
  };

  await ask(relay, { op: 'docPut', items: [{ h, mime: 'text/plain', b64: file.toString('base64') }] });
  const payload = { title: secret, docs: [{ h }], viewers: { [h.slice(0, 24)]: { name: secret, email: 'mia@oak.example' } } };
  const { room = '' } = await ask(relay, { op: 'roomPublish', payload, passwordHash: hashOf('right') });
  const reader = { room, password: 'right' };
  await world.post(relay, { op: 'roomDelta', ...reader, kind: 'question', text: secret });
  await world.post(relay, { op: 'roomDrop', ...reader, name: secret, mime: 'text/plain', b64: file.toString('base64') });
  const { eventToken = '' } = await ask(`${events}/publish`, { eventToken: '', page, held: 0 });
  await world.post(`${events}/register`, { eventToken, name: secret, email: 'mia@oak.example', company: secret });
  const { id: guest = '' } = cloud.db.prepare('SELECT id FROM event_registrations').get() as { id: string };
  await ask(`${events}/hostLinks`, { eventToken, hosts: [{ id: 'ann', name: secret, email }], guests: [] });
  await ask(`${events}/seqQueue`, { items: [{ id: 'mail-1', sendAt: 9e15, to: 'mia@oak.example', subject: secret, html: secret }] });
  const person = { key: 'buyer-key-1', name: secret, role: 'buyer' };
  const day = { name: 'Saturday', date: '2026-02-03', agent: card, stops: [stop], people: [person], questions: [question] };
  const { zevir = '' } = await ask(`${showings}/publish`, { zevir: '', dayId: 'day-1', agentKey: 'agent-key', day });
  await ask(`${showings}/rate`, { zevir, person: person.key, stop: stop.id, answers: { liked: secret }, note: secret });
  const { token: link = '' } = await ask(`${find}/publish`, { page: { agent: card, areas: [] } });
  const buyer = { first: secret, last: '', email: 'mia@oak.example', phone: '' };
  await world.post(`${find}/send`, { token: link, words: secret, profile: {}, answers: {}, contact: buyer });
  const key = `zf_${'0'.repeat(24)}`;
  await ask(`${leads}/register`, { key, kind: 'form' });
  await world.post(`${leads}/submit`, { key, name: secret, email: 'mia@oak.example' });
  await ask(relay, { op: 'push', record: { id: 'share-1', kind: 'note', toEmail: email, data: secret } });
  await ask(relay, { op: 'deviceBundlePush', bundle: { data: secret } });
  await ask(relay, { op: 'orgPush', stream: 'records', items: [{ id: 'record-1', t: 1, ct: secret }] });
  await ask(relay, { op: 'orgStopSet', k: h, v: secret });
  await ask(cloudPaths.organizationUrl, { op: 'invite', forEmail: 'cleo@quill.example' });
  const before = rowsOf(cloud);
  expect(before.filter((row) => row.includes(secret)).length).toBeGreaterThan(14);

  const mallory = { email: 'mallory@oak.example', installId: 'inst_mallory' };
  const proof = { ...mallory, token: cloud.callers.issue(mallory) };
  await world.post(cloudPaths.organizationUrl, { op: 'found', ...proof, organization: 'Oak', name: 'Mallory' });
  const ids = [room, eventToken, zevir, link, guest, world.orgId, installId, 'mail-1', 'share-1', 'record-1', stop.id, key, h, email];
  const lists = [ids, [`${eventToken}:${guest}`], ['r000000000001', 'r000000000002'], [{ h, mime: '' }]];
  const known = [...ids, ...lists, { [eventToken]: 0 }, { [eventToken]: { since: 0, held: 7 } }];
  const named: Record<string, unknown> = {
    room,
    eventToken,
    zevir,
    orgId: world.orgId,
    h,
    installId,
    e: eventToken,
    r: guest,
    address: email,
  };
  const aimed = (schema: z.ZodType, at: number): object => {
    const { shape = {} } = schema._zod.def as { shape?: Record<string, z.ZodType> };
    const fields = Object.entries(shape).flatMap(([field, one], index) => {
      const fitting = (field in named && at % 4 ? [named[field]] : known).filter((value) => one.safeParse(value).success);
      return fitting.length ? [[field, fitting[(at + index) % fitting.length]] as const] : [];
    });
    return { ...hostile(schema, 'odd', at), ...Object.fromEntries(fields) };
  };
  const told = new Set<string>();
  // A guest's id is what lets them tell how the evening was.
  const endpoints = services.flatMap((service) => service.endpoints).filter(({ path }) => !path.includes('/feedback'));
  for (const endpoint of endpoints) {
    for (let at = 0; at < 24; at += 1) {
      const as = [proof, { ...proof, email }, {}][at % 3];
      const { path, init } = requestWith(endpoint, { ...aimed(endpoint.sent, at), ...as, ...(endpoint.op && { op: endpoint.op }) });
      const answer = await (await fetch(cloud.address + path, init)).text();
      if (answer.includes(secret) || answer.includes(file.toString('base64')))
        told.add(`${endpoint.path} ${endpoint.op}: ${answer.slice(0, 200)}`);
    }
  }
  const after = new Set(rowsOf(cloud));
  expect([...told, ...before.filter((row) => !after.has(row))]).toEqual([]);
}, 600_000);
