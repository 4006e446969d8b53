// The organization's stop list: nobody there writes to a person who asked one of them not to.
import { hash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { allowedAt, hasOptedOut, isOptedOut, isOutOfReach } from '#book/contacts/shared/contact-status.ts';
import { addressFields, addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import type { TeamStops } from '#outreach/sequences/server/door.ts';
import { _tsDecrypt, _tsEncrypt } from '#team/organization/server/door.ts';
import type { Stop, TeamStop } from '../../shared/streams.ts';
import { teamRelay } from '../relay.ts';
import { _rsCfg } from '../view.ts';

const keyOf = (address: string): string => hash('sha256', address.trim().toLowerCase());

/** Writes a person's entry, under a name that hides their address; never fails its caller. */
export async function _tsStopDualWrite(app: App, address: string, status: string): Promise<void> {
  try {
    const { orgSyncEnabled } = app.loadConfig();
    const { key, paired } = app.use(_rsCfg)();
    if (!orgSyncEnabled || !paired || !key) return;
    const stop: Stop = { status, t: app.now() };
    await app
      .use(teamRelay)
      .ask('Tell your organization whom nobody may write to', 'orgStopSet', { k: keyOf(address), v: _tsEncrypt(stop, key) });
  } catch (error) {
    app.log(`[teamsync] the stop list was not written: ${reasonOf(error)}`);
  }
}

type Stops = ReadonlyMap<string, Stop>;

const people = ['contact', 'lead'] as const;
type PersonTable = (typeof people)[number];

/** What the record says has its effect by itself: what waits for the person is cancelled. */
async function stopPerson({ store }: App, table: PersonTable, id: string, stop: Stop): Promise<void> {
  const person = store.get(table, id);
  const status = _doNotContact(stop) ? stop.status : 'opt-out';
  // Who has left, or whose mail came back, may be reached again; who said "no" may not.
  if (!person || (isOptedOut(status) ? hasOptedOut(person) : _doNotContact(person))) return;
  // The status of an event's guest tells whether they have a seat.
  const isGuest = table === 'lead' && Boolean(person['eventId' as keyof typeof person]);
  if (isGuest && !isOptedOut(status)) return;
  const keepsStatus = isGuest || isOutOfReach(person);
  await store.patch(table, id, keepsStatus ? { unsubscribed: true } : { status }, { actor: 'sync', reason: 'stop-list' });
}

async function stopAll(app: App, stops: Stops): Promise<void> {
  const found: [table: PersonTable, id: string, stop: Stop][] = [];
  for (const table of people)
    await eachInSteps(await app.store.findLiteSoon(table, addressFields), (person) => {
      const stop = addressesHeld(person).flatMap((address) => stops.get(keyOf(address)) ?? [])[0];
      if (stop) found.push([table, person.id, stop]);
    });
  for (const [table, id, stop] of found) await stopPerson(app, table, id, stop);
}

export function makeTeamStops(app: App): TeamStops {
  const { store, use } = app;
  const purpose = 'Look whom nobody in your organization may write to';
  const next = (after: string): Promise<{ stops: TeamStop[] }> => use(teamRelay).ask(purpose, 'orgStops', { after });

  async function read(key: string): Promise<void> {
    let after = store.get('sync_state', 'stop_cursor')?.key ?? '';
    for (let { stops } = await next(after); stops.length; { stops } = await next(after)) {
      const opened = new Map(stops.flatMap(({ k, v }) => [[k, _tsDecrypt(v, key) as Stop | undefined] as const]));
      // The stream may be read again, and also holds what was told from here.
      const isNew = (k: string, { t }: Stop): boolean => t > (store.get('org_stop', k)?.allowedAt ?? 0);
      const known = new Map([...opened].flatMap(([k, stop]) => (stop && isNew(k, stop) ? [[k, stop] as const] : [])));
      for (const [id, { status, t }] of known) await store.put('org_stop', { id, status, t });
      await stopAll(app, known);
      after = stops.at(-1)!.key;
      await store.put('sync_state', { id: 'stop_cursor', key: after, at: new Date(app.now()).toISOString() });
    }
  }

  return {
    async bringIn() {
      const { on, key } = use(_rsCfg)();
      if (!on || !key || !app.loadConfig().orgSyncEnabled) return;
      await read(key).catch((error: unknown) => app.log(`[teamsync] the stop list could not be read: ${reasonOf(error)}`));
    },
  };
}

/**
 * Once the user, here or at a colleague's, allows a person again, an earlier stop holds no more, for whoever comes with their address
 * either. A later one does, where a colleague's change comes only after it.
 */
export async function noteAllowed(app: App, { action, table, record, previous, times }: Write): Promise<void> {
  const { store, use, now } = app;
  const kind = people.find((one) => one === table);
  if (!kind || action !== 'update' || !hasOptedOut(previous ?? {}) || hasOptedOut(record) || !use(_rsCfg)().paired) return;
  const at = allowedAt(times, now());
  for (const id of addressesHeld(record).map(keyOf)) {
    const stop = store.get('org_stop', id);
    if (times && stop && !stop.allowedAt && stop.t > at) await stopPerson(app, kind, record.id, stop);
    else void store.put('org_stop', { status: 'opt-out', t: 0, ...stop, id, allowedAt: at });
  }
}

/** Somebody may come on file after a colleague was asked not to write to them. */
export async function stopNewcomer(app: App, { table, record, previous }: Write): Promise<void> {
  const { email } = record as { email?: string };
  // A colleague may have allowed them since, when they came back by themselves.
  if (record['erasedAllowed']) return;
  const kind = people.find((one) => one === table);
  if (!kind || !email || email === previous?.['email'] || !app.store.count('org_stop')) return;
  const stop = app.store.get('org_stop', keyOf(email));
  if (stop && !stop.allowedAt) await stopPerson(app, kind, record.id, stop);
}
