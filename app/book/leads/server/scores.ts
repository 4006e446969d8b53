import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { isDone } from '#book/notes/shared/activity.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { wall } from '#mail/filing/server/door.ts';
import { type AnyMail, directionOf } from '#mail/mailbox/shared/message.ts';
import { workTracks } from '#outreach/tracking/server/door.ts';
import { addressesOf } from '#outreach/tracking/shared/engagement.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import { type Act, viewerOf } from '#zones/hub/shared/acts.ts';
import { _leadEngFor, type ScoringContext } from '../shared/lead-engagement.ts';
import { scoreLead } from '../shared/lead-score.ts';
import { _leadScoreCfg, type LeadScoring } from '../shared/lead-scoring.ts';
import type { Lead } from '../shared/lead.ts';
import type { LeadScores } from './door.ts';

/** What a reader does on a page about homes, as a signal. */
export const zoneSignals: ReadonlyMap<string, string> = new Map([
  ['star', 'favorited'],
  ['see', 'asked_to_see'],
]);
/** A star can be taken back. */
export const isSignal = ({ kind, done }: Act): boolean => zoneSignals.has(kind) && done !== false;

/** Numbers that were saved without asking for a quote are no request for one. */
export const roomKindOf = ({ kind, requested }: Act): string | undefined => (kind === 'quote' && !requested ? undefined : kind);

const atOnce = 200;

function by<Row extends object>(rows: readonly Row[], ...fields: string[]): Map<string, Row[]> {
  const pairs = rows.flatMap((row) => [...new Set(fields.map((field) => firstText(row, field)))].map((key) => ({ key, row })));
  return new Map([...Map.groupBy(pairs, ({ key }) => key)].map(([key, all]) => [key, all.map(({ row }) => row)]));
}

function tallied<Row>(
  rows: ReadonlyMap<string, Row[]>,
  keysOf: (row: Row) => (string | undefined)[],
): Map<string, { [key: string]: number }> {
  const tally = (own: Row[]): { [key: string]: number } =>
    Object.fromEntries([...Map.groupBy(own.flatMap(keysOf), (key) => key ?? '')].map(([key, all]) => [key, all.length]));
  return new Map([...rows].map(([id, own]) => [id, tally(own)]));
}

/** A page on homes is about a record that is linked to the people it is for; of what happens there, only their own acts count. */
async function signalsOf({ store }: App, ids: readonly string[]): Promise<Map<string, { [key: string]: number }>> {
  const pages = new Map(ids.map((id) => [id, [id, ...store.getLinked(id)]]));
  const zonesOn = by(await store.findAny('prospect_room', { entityId: [...new Set([...pages.values()].flat())] }), 'entityId');
  const acts = [...pages].map(([id, about]): [string, Act[]] => [
    id,
    about.flatMap((one) =>
      (zonesOn.get(one) ?? []).flatMap((zone) =>
        (zone.activity ?? []).filter((act) => isSignal(act) && (one === id || viewerOf(zone, act.ref)?.id === id)),
      ),
    ),
  ]);
  return tallied(new Map(acts), ({ kind }) => [zoneSignals.get(kind)]);
}

/** By lead or contact, what was done on the pages about them, and what they did themselves on those of their account. */
async function roomActsOf({ store }: App, leads: readonly Lead[]): Promise<Map<string, Act[]>> {
  const people = leads.map((lead) => {
    const account = lead.companyId || store.get('contact', lead.contactId ?? '')?.companyId;
    return { ids: [lead.id, lead.contactId ?? ''].filter(Boolean), account, addresses: addressesOf(lead) };
  });
  const entityId = [...new Set(people.flatMap(({ ids, account }) => (account ? [...ids, account] : ids)))];
  const zonesOn = by(await store.findAny('prospect_room', { entityId }), 'entityId');
  const acts = new Map<string, Act[]>();
  for (const { ids, account, addresses } of people) {
    for (const id of ids)
      acts.set(
        id,
        (zonesOn.get(id) ?? []).flatMap(({ activity = [] }) => activity),
      );
    const own = (zonesOn.get(account ?? '') ?? []).flatMap((zone) =>
      (zone.activity ?? []).filter(({ ref }) => {
        const { id = '', email = '' } = viewerOf(zone, ref) ?? {};
        return ids.includes(id) || addresses.includes(email.toLowerCase());
      }),
    );
    acts.set(ids[0]!, [...acts.get(ids[0]!)!, ...own]);
  }
  return acts;
}

/** The rows of these leads alone, each found by an index. */
async function contextFor(app: App, leads: readonly Lead[]): Promise<Omit<ScoringContext, 'scoring'>> {
  const { store } = app;
  const ids = leads.flatMap(({ id, contactId }) => (contactId ? [id, contactId] : id));
  const addresses = leads.flatMap(addressesOf);
  const [tracked, synced, own, activities, roomActs] = await Promise.all([
    store.findAny('email_track', { contactId: ids, toKey: addresses }),
    store.findAny('email', { contactId: ids, addr: addresses }),
    store.findAny('email_send', { contactId: ids, contactEmail: addresses, email: addresses }),
    store.findAny('activity', { contactId: ids, entityId: ids }),
    roomActsOf(app, leads),
  ]);
  // A friend on file may also write to the user's private mailbox.
  const isOfWork = await app.use(wall).mailOf('work');
  const byPerson = (await workTracks(app, tracked)).filter(({ clickSuspect }) => !clickSuspect);
  // Who is out of the office, or sends a newsletter, has not answered.
  const tells = (mail: AnyMail, direction: 'in' | 'out'): boolean => isOfWork(mail, direction) && (direction === 'out' || isWritten(mail));
  const mails = [
    ...synced.filter((mail) => tells(mail, directionOf(mail, 'email'))),
    ...own.filter((mail) => tells(mail, directionOf(mail, 'email_send'))),
  ];
  const actByCid = by(activities, 'contactId', 'entityId');
  return {
    trkByAddr: by(byPerson, 'toKey'),
    trkByCid: by(byPerson, 'contactId'),
    mailByAddr: by(mails, 'addr', 'contactEmail', 'email'),
    mailByCid: by(mails, 'contactId'),
    actByCid,
    // What is only planned says nothing of the lead yet.
    actByType: tallied(actByCid, (activity) => (isDone(activity) ? [activity.activityType] : [])),
    roomHits: tallied(roomActs, (act) => [roomKindOf(act)]),
    zoneHits: await signalsOf(app, ids),
  };
}

type Scorer = (scoring: LeadScoring) => { score: number; letter: string };

/** Hands each lead over with the way to score it by any numbers. */
export async function eachScored(app: App, leads: readonly Lead[], work: (lead: Lead, score: Scorer) => unknown): Promise<void> {
  for (let at = 0; at < leads.length; at += atOnce) {
    const some = leads.slice(at, at + atOnce);
    const context = await contextFor(app, some);
    for (const lead of some) {
      await pause();
      await work(lead, (scoring) => scoreLead(lead, _leadEngFor(lead, { ...context, scoring }), scoring, app.now()));
    }
  }
}

export function makeLeadScores(app: App): LeadScores {
  async function _attachLeadScores(leads: Lead[]): Promise<void> {
    const scoring = _leadScoreCfg(app.loadConfig());
    await eachScored(app, leads, (lead, scoreBy) => {
      const { score, letter } = scoreBy(scoring);
      Object.assign(lead, { leadScore: score, leadLetter: letter });
    });
  }
  return {
    _attachLeadScores,
    async scoreOf(person) {
      const copy = { ...person };
      await _attachLeadScores([copy]);
      return copy.leadScore ?? 0;
    },
  };
}

/** A converted lead keeps its last score, and a colleague's lead is theirs to score. */
export async function scoredLeads({ store }: App): Promise<Lead[]> {
  const own: Lead[] = [];
  await eachInSteps(await store.find('lead'), (lead) => lead.converted || lead.syncedFromInstall || own.push(lead));
  return own;
}

/** Writes the scores where grids and briefs read them. */
export async function storeScores(app: App): Promise<void> {
  const scoring = _leadScoreCfg(app.loadConfig());
  await eachScored(app, await scoredLeads(app), async ({ id, leadScore, leadLetter }, scoreBy) => {
    const { score, letter } = scoreBy(scoring);
    if (score !== leadScore || letter !== leadLetter)
      await app.store.patch('lead', id, { leadScore: score, leadLetter: letter }, { actor: 'system' });
  });
}

const minute = 60_000;

/** Soon after a lead was written, and now and then for what the leads did meanwhile. */
export function keepScored(app: App): void {
  let last = { at: 0, version: NaN };
  app.every('scoring the leads', minute, async () => {
    if (app.store.tableVersion('lead') === last.version && Math.abs(app.now() - last.at) < 15 * minute) return;
    await storeScores(app);
    last = { at: app.now(), version: app.store.tableVersion('lead') };
  });
}
