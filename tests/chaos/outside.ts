import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Refused, Route } from '#core/shared/route.ts';
import { actOnProposal, draftFromOutside } from '#ai/agents/shared/queue-routes.ts';
import { recordList, saveRecord } from '#book/records/shared/record-routes.ts';
import { tableName } from '#core/shared/records.ts';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { publishEvent, pullRegistrations } from '#packs/events/shared/routes.ts';
import { setReach } from '#team/sync/shared/routes.ts';
import { publishZone } from '#zones/hub/shared/zone.ts';
import { startWorld } from '../../services/cloud/testing.ts';
import { startApp, type RunningApp } from '../kit/app.ts';
import type { Act, Hand } from './acts.ts';

const events = tableName('marketing_event');
const arrivesWithinMs = 120_000;

/** A mail server, the cloud and a colleague, who go on whatever happens to the app, and know what has left it. */
export interface Outside extends AsyncDisposable {
  environment: { [name: string]: string };
  /** Lets the app send mail, publish, and keep in step with the colleague. */
  connect(app: RunningApp): Promise<void>;
  /** How often a mail of this subject has arrived. */
  mailsOf(subject: string): number;
  /** What the pages of a zone are called; there must be one. */
  pagesOf(zoneId: string): string[];
  /** The colleague's install. */
  colleagueId: string;
  /** A company that the colleague must come to have, by its id. */
  owed: Map<string, string>;
  /** What a company is called since it was kept from the colleague. */
  kept: Map<string, string>;
  /** A line for each that they lack after a while, and for each that they must not know. */
  missing(app: RunningApp): Promise<string[]>;
  /** Somebody signs up on the page of an event; there must be one. */
  signUp(eventId: string, guest: { name: string; email: string }): Promise<void>;
}

async function post(app: RunningApp, path: string, sent: object = {}): Promise<Record<string, string>> {
  const answer = (await (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json()) as Record<string, string>;
  if (!answer['ok']) throw new Error(`${path}: ${answer['error']}`);
  return answer;
}

export async function startOutside(): Promise<Outside> {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-outside-'));
  writeFileSync(join(folder, 'cert.pem'), trustedCertificate().cert);
  const world = await startWorld([], []);
  const smtp = await startSmtp('elin@quill.example');
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address, NODE_EXTRA_CA_CERTS: join(folder, 'cert.pem') };
  const colleague = await startApp({ environment });

  async function verify(app: RunningApp, userEmail: string): Promise<void> {
    const { installId } = (await (await app.request('/api/config')).json()) as { installId: string };
    const appToken = world.cloud.callers.issue({ email: userEmail, installId });
    await post(app, '/api/config', { ...smtp.settings, userEmail, userName: userEmail.split('@')[0], companyName: 'Quill', appToken });
  }
  const { installId: colleagueId } = (await (await colleague.request('/api/config')).json()) as { installId: string };
  const [owed, kept] = [new Map<string, string>(), new Map<string, string>()];
  return {
    environment,
    colleagueId,
    owed,
    kept,
    async signUp(eventId, guest) {
      const pages = world.cloud.db.prepare("SELECT token FROM event_pages WHERE page ->> 'eventId' = ?").pluck().all(eventId);
      if (pages.length !== 1) throw new Error(`${eventId} has ${pages.length} pages`);
      const answer = await world.post('/events/register', { eventToken: pages[0], ...guest, company: '', answers: {}, ref: '' });
      if (answer['status'] !== 'registered') throw new Error(`${guest.email} could not sign up: ${JSON.stringify(answer)}`);
    },
    mailsOf: (subject) => smtp.deliveries.filter(({ source }) => source.includes(`Subject: ${subject}\r\n`)).length,
    pagesOf: (zoneId) =>
      world.cloud.db
        .prepare("SELECT payload ->> 'title' FROM room_pages JOIN rooms ON token = room WHERE local ->> 'id' = ?")
        .pluck()
        .all(zoneId) as string[],
    async connect(app) {
      await Promise.all([verify(colleague, 'ann@quill.example'), verify(app, 'elin@quill.example')]);
      await post(colleague, '/api/teamsync/key/mint');
      const { invite } = await post(colleague, '/api/teamsync/invite', { label: 'Elin', email: 'elin@quill.example' });
      await post(app, '/api/teamsync/join', { invite });
      for (const one of [colleague, app]) await post(one, '/api/recsync/config', { enabled: true });
    },
    async missing(app) {
      const until = performance.now() + arrivesWithinMs;
      for (;;) {
        for (const one of [app, colleague]) await post(one, '/api/recsync/now');
        const { records } = (await (await colleague.request('/api/entity/company')).json()) as {
          records: { id: string; companyName: string }[];
        };
        const names = new Map(records.map(({ id, companyName }) => [id, companyName]));
        const lines = [...owed].flatMap(([id, name]) => (names.get(id) === name ? [] : [`the colleague has ${names.get(id)} for ${name}`]));
        if (!lines.length || performance.now() > until)
          return [...lines, ...[...kept].flatMap(([id, name]) => (names.get(id) === name ? `the colleague knows ${name}` : []))];
        await sleep(1000);
      }
    },
    async [Symbol.asyncDispose]() {
      await colleague[Symbol.asyncDispose]();
      await world[Symbol.asyncDispose]();
      await smtp.close();
      rmSync(folder, { recursive: true });
    },
  };
}

type Ask = <Sent, Answer>(route: Route<Sent, Answer>, sent: Sent) => Promise<Exclude<Answer, Refused> | undefined>;

/** What leaves the computer: once where the app said so, and at most once where it could not say. */
export function outwardActs({ name, chance, promises }: Hand, outside: Outside, ask: Ask, someCompany: () => string): Act[] {
  /** An account has one zone. */
  const zones = new Map<string, string>();
  const mail = (subject: string, isAcknowledged: boolean): void =>
    promises.note({ place: `mail ${subject}`, value: 1, read: async () => outside.mailsOf(subject) || undefined }, isAcknowledged);
  const page = (id: string, title: string, isAcknowledged: boolean): void =>
    promises.note({ place: `zone ${id}`, value: [title], read: async () => outside.pagesOf(id) }, isAcknowledged);

  const eventId = `${name}-event`;
  const guests: string[] = [];
  /** Nobody has the address of a page before the app has it. */
  let hasAddress = false;
  const readGuests = async (): Promise<string[]> => {
    await ask(pullRegistrations, {});
    const leads = (await ask(recordList, { type: tableName('lead') }))?.records ?? [];
    return leads.flatMap((lead) => (lead['eventId'] === eventId ? String(lead['email']) : [])).toSorted();
  };

  return [
    async (count) => {
      const subject = `Hello from ${name} ${count}`;
      mail(subject, (await ask(sendEmail, { purpose: 'personal', to: 'mia@oak.example', subject, text: 'Hello' })) !== undefined);
    },
    async (count) => {
      const subject = `Proposed by ${name} ${count}`;
      const drafted = await ask(draftFromOutside, { to: `mia${count}@oak.example`, subject, body: 'Hello', why: 'They asked.' });
      if (!drafted) return;
      const press = (): ReturnType<Ask> => ask(actOnProposal, { verb: 'approve', id: drafted.proposal.id });
      // An impatient hand presses twice, and once more when no answer came.
      const first = await Promise.all([press(), press()]);
      const isApproved = first.some(Boolean) || (await press()) !== undefined;
      mail(subject, isApproved);
    },
    async (count) => {
      const [entityId, title] = [(chance.below(2) && chance.pick([...zones.keys()])) || someCompany(), `Zone ${name} ${count}`];
      if (!entityId) return;
      const done = await ask(publishZone, { entityId, title });
      if (done) zones.set(entityId, done.id);
      const id = zones.get(entityId);
      if (id) page(id, title, done !== undefined);
    },
    async (count) => {
      const [id, companyName] = [`${name}-synced-${count}`, `Synced ${name} ${count}`];
      if (await ask(saveRecord, { type: tableName('company'), record: { id, companyName } })) outside.owed.set(id, companyName);
    },
    async (count) => {
      // An account is kept to oneself, goes on being worked in, and may be shared again.
      const id = chance.pick([...outside.owed.keys(), ...outside.kept.keys()].filter((one) => one.startsWith(`${name}-`)));
      if (!id) return;
      const isKept = chance.below(2) === 1;
      const companyName = `${isKept ? 'Kept' : 'Shared'} ${name} ${count}`;
      for (const names of [outside.owed, outside.kept]) names.delete(id);
      const place = { type: 'company', id, shareWith: isKept ? '' : chance.pick(['org', [outside.colleagueId]]), keep: isKept };
      const isDone = await ask(setReach, place);
      if (isDone && (await ask(saveRecord, { type: tableName('company'), record: { id, companyName }, existing: true })))
        (isKept ? outside.kept : outside.owed).set(id, companyName);
    },
    async (count) => {
      const record = { id: eventId, name: `Evening ${name} ${count}`, date: '2040-05-04', time: '6:00 PM – 8:00 PM' };
      if (await ask(saveRecord, { type: events, record }))
        hasAddress = Boolean(await ask(publishEvent, { recordId: eventId })) || hasAddress;
    },
    async (count) => {
      if (!hasAddress) return;
      const email = `${name}-guest-${count}@oak.example`;
      await outside.signUp(eventId, { name: `Guest ${count}`, email });
      guests.push(email);
      promises.note({ place: `guests of ${name}`, value: guests.toSorted(), read: readGuests }, true);
    },
    () => ask(pullRegistrations, {}),
  ];
}
