/** Brings the opens and clicks home from the hosted service, and does what follows from them. */
import { isGuessed, noGuess } from '#book/contacts/shared/guessed-address.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { noAddress } from '#core/shared/addresses.ts';
import type { Refused } from '#core/shared/route.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { rules } from '#outreach/automations/server/door.ts';
import type { HandOver } from '#team/policy/server/door.ts';
import { _trackClickBase, unsubscribePage, type PulledFigures, type TrackingPull } from '../shared/hosted.ts';
import { _trackParseTs } from '../shared/open-suspect.ts';
import { BURST_MS, classifyRow, domainOf, firstClickOf, genuineOpens, isTooSoon, PEER_MS } from '../shared/scanner-clicks.ts';
import type { HandedTracking, TrackingKeys } from '../shared/tracking.ts';
import type { ClickedLink, EmailTrack, Figures } from '../shared/track.ts';
import { postTo } from './cloud-call.ts';
import type { ScannedClicks, TrackingFigures } from './door.ts';
import { contactAt, optOut, peopleAt } from './people.ts';
import { _trackLinkKeyEnsure, _unsubAddress, trackingSecret } from './sends.ts';
import { _trackPid } from './signing.ts';

const bySystem = { actor: 'system' };
const dayMs = 86_400_000;
type Synced = { ok: true; updated: number } | Refused;
const wasClicked = ({ clickCount }: EmailTrack): boolean => Number(clickCount) > 0;

const isUnsubscribe = ({ url }: Pick<ClickedLink, 'url'>): boolean => url.includes(`${unsubscribePage}?c=`);

/**
 * A click on the unsubscribe link counts, unless its last one came as the mail arrived, or in a sweep over the other links too:
 * that is a gateway's. In most personal mails it is the only link.
 */
function asksToLeave({ clickedLinks = [], unsubscribedAt, sentAt }: EmailTrack): boolean {
  const link = clickedLinks.find(isUnsubscribe);
  if (!link || unsubscribedAt || isTooSoon({ sentAt }, Date.parse(link.lastAt))) return false;
  const isBeside = (at: string): boolean => Math.abs(Date.parse(at) - Date.parse(link.lastAt)) < BURST_MS;
  return !clickedLinks.some((other) => other !== link && [other.firstAt, other.lastAt].some(isBeside));
}

/** A mail's figures as they speak of interest, which whoever only presses the unsubscribe link does not show. */
function withoutLeaving(row: EmailTrack, figures: Figures): Figures {
  const link = figures.clickedLinks.find(isUnsubscribe);
  const hasLeft = row.unsubscribedAt || asksToLeave({ ...row, ...figures });
  return link && hasLeft ? { ...figures, clickCount: Math.max(0, figures.clickCount - link.count) } : figures;
}

async function takeOptOuts(app: App, rows: readonly EmailTrack[]): Promise<void> {
  for (const { id, toKey = '', contactId } of rows.filter(asksToLeave)) {
    await optOut(app, await peopleAt(app, toKey, contactId), 'by the link in an email');
    await app.store.patch('email_track', id, { unsubscribedAt: new Date(app.now()).toISOString() }, bySystem);
  }
}

/** The clicked rows at the companies of these rows. People at a free provider are no colleagues. */
async function peersByDomain({ store }: App, rows: readonly EmailTrack[]): Promise<Map<string, EmailTrack[]>> {
  const peers = new Map(rows.map(domainOf).flatMap((domain) => (isFreeMail(domain) ? [] : [[domain, [] as EmailTrack[]] as const])));
  if (!peers.size) return peers;
  await eachInSteps(await store.findLiteSoon('email_track', ['toKey', 'clickCount', 'firstClickAt', 'lastClickAt', 'lastUa']), (lite) => {
    const row = lite as EmailTrack;
    if (wasClicked(row)) peers.get(domainOf(row))?.push(row);
  });
  return peers;
}

/** Judges these rows, and their colleagues' that were clicked at the same moment; gives the ids of all. */
async function classify(app: App, changed: readonly EmailTrack[]): Promise<Set<string>> {
  const clicked = changed.filter(wasClicked);
  const peers = await peersByDomain(app, clicked);
  const near = (row: EmailTrack): EmailTrack[] =>
    peers.get(domainOf(row))?.filter((peer) => Math.abs(firstClickOf(peer) - firstClickOf(row)) <= PEER_MS) ?? [];
  const ids = new Set<string>();
  await eachInSteps(clicked, (row) => [row, ...near(row)].forEach(({ id }) => ids.add(id)));
  for (const id of ids) {
    await pause();
    const row = app.store.get('email_track', id);
    const { suspect, why } = classifyRow(row ?? { id }, row ? near(row) : []);
    await app.store.patch('email_track', id, { clickSuspect: suspect, clickSuspectWhy: why }, { ...bySystem, onlyChanges: true });
  }
  return ids;
}

const latest = (times: readonly unknown[]): string | undefined => {
  const time = Math.max(...times.map(_trackParseTs).filter(Number.isFinite));
  return time > 0 ? new Date(time).toISOString() : undefined;
};

/** A contact's badge follows their rows; an account keeps the latest of all its people's. */
async function stamp({ store }: App, contactId: string, rows: readonly EmailTrack[]): Promise<void> {
  const openedAt = latest(rows.filter((row) => genuineOpens(row)).map((row) => row.lastOpenAt));
  const clickedAt = latest(rows.filter((row) => wasClicked(row) && !row.clickSuspect).map((row) => row.lastClickAt));
  const stamps = (lastEmailOpenAt?: string, lastEmailClickAt?: string): object => ({
    emailOpened: lastEmailOpenAt ? true : undefined,
    emailClicked: lastEmailClickAt ? true : undefined,
    lastEmailOpenAt,
    lastEmailClickAt,
  });
  const contact = store.get('contact', contactId);
  if (!contact || (contact.lastEmailOpenAt === openedAt && contact.lastEmailClickAt === clickedAt)) return;
  const hasArrived = rows.some(
    (row) => row.toKey === comparable(contact.email) && (genuineOpens(row) || (wasClicked(row) && !row.clickSuspect)),
  );
  const proof = isGuessed(contact) && hasArrived && noGuess;
  await store.patch('contact', contactId, { ...stamps(openedAt, clickedAt), ...proof }, bySystem);
  if (!contact.companyId || !store.get('company', contact.companyId)) return;
  // Of all who are there now: what turned out to be a machine's counts for the account no more than for the person.
  const people = await store.find('contact', { companyId: contact.companyId });
  const [opened, clicked] = [people.map((one) => one.lastEmailOpenAt), people.map((one) => one.lastEmailClickAt)];
  await store.patch('company', contact.companyId, stamps(latest(opened), latest(clicked)), bySystem);
}

/** Takes back the signals that machines caused, and counts them. A reply is never one's. */
export async function dismissSignals(
  { store, now }: Pick<App, 'store' | 'now'>,
  { scanned, rows }: { scanned: readonly string[]; rows: readonly EmailTrack[] },
): Promise<number> {
  const byContact = Map.groupBy(rows, ({ contactId = '' }) => contactId);
  const machineOnly = [...byContact]
    .filter(([id, theirs]) => id && theirs.some(({ openCount }) => Number(openCount) > 0) && !theirs.some((row) => genuineOpens(row)))
    .map(([id]) => id);
  const whose = { click: new Set(scanned), open: new Set([...scanned, ...machineOnly]), reply: new Set<string>() };
  const dismissal = { dismissed: true, dismissedAt: new Date(now()).toISOString(), dismissedWhy: 'scanner' };
  const signals = await store.findAny('engagement_signal', { contactId: [...whose.open] });
  const taken = signals.filter(({ dismissed, kind, contactId = '' }) => !dismissed && whose[kind]?.has(contactId));
  const written = await Promise.allSettled(taken.map(({ id }) => store.patch('engagement_signal', id, dismissal, bySystem)));
  return written.filter(({ status }) => status === 'fulfilled').length;
}

/** Judges the clicks that nobody judged yet, and takes back the signals of people whose clicks were all a scanner's. */
async function judgeAll(app: App): Promise<ScannedClicks> {
  const { store } = app;
  const clickedRows = async (): Promise<Lite<'contactId' | 'clickCount' | 'clickSuspect'>[]> =>
    (await store.findLiteSoon('email_track', ['contactId', 'clickCount', 'clickSuspect'])).filter(
      ({ clickCount }) => Number(clickCount) > 0,
    );
  const unjudged = (await clickedRows()).filter(({ clickSuspect }) => (clickSuspect ?? '') === '');
  await classify(
    app,
    unjudged.flatMap(({ id }) => store.get('email_track', id) ?? []),
  );
  const rows = await clickedRows();
  const scanned = [...Map.groupBy(rows, ({ contactId }) => String(contactId ?? ''))]
    .filter(([id, theirs]) => id && theirs.every(({ clickSuspect }) => clickSuspect))
    .map(([id]) => id);
  const theirs = scanned.length ? await store.findAny('email_track', { contactId: scanned }) : [];
  const signals = await dismissSignals(app, { scanned, rows: theirs });
  return { suspect: rows.filter(({ clickSuspect }) => clickSuspect).length, rows: rows.length, scanned, signals };
}

async function follow(app: App, changed: readonly EmailTrack[]): Promise<void> {
  const { store } = app;
  const stored = (ids: Iterable<string>): EmailTrack[] => [...ids].flatMap((id) => store.get('email_track', id) ?? []);
  const judged = stored(await classify(app, changed));
  const contactIds = [...new Set([...changed, ...judged].flatMap(({ contactId }) => contactId || []))];
  const rows = await store.findAny('email_track', { contactId: contactIds });
  const scanned: string[] = [];
  for (const [contactId, theirs] of Map.groupBy(rows, ({ contactId = '' }) => contactId)) {
    await pause();
    await stamp(app, contactId, theirs);
    const clicked = theirs.filter(wasClicked);
    if (clicked.length && clicked.every(({ clickSuspect }) => clickSuspect)) scanned.push(contactId);
  }
  await app.use(rules)._engRulesEval(stored(changed.map(({ id }) => id)));
  await dismissSignals(app, { scanned, rows });
}

async function take(app: App, figures: PulledFigures['figures'], since: number): Promise<number> {
  const [pulled, changed]: [EmailTrack[], EmailTrack[]] = [[], []];
  const forgotten: PulledFigures['figures'] = {};
  for (const [token, counts] of Object.entries(figures)) {
    await pause();
    const row = app.store.get('email_track', token);
    if (!row) {
      forgotten[token] = counts;
      continue;
    }
    const isNews = counts.openCount !== row.openCount || (counts.lastClickAt ?? '') !== (row.lastClickAt ?? '');
    // Somebody may have come on file since the mail went to them.
    const contactId = row.contactId || (isNews && (await contactAt(app, row.toKey ?? ''))) || '';
    const now = (isNews && (await app.store.patch('email_track', token, { ...withoutLeaving(row, counts), contactId }, bySystem))) || row;
    pulled.push(now);
    if (isNews) changed.push(now);
  }
  // Of all, and not of the changed alone: a sync that was cut short must lose no opt-out.
  await takeOptOuts(app, pulled);
  await takeLateOptOuts(app, since, forgotten);
  await follow(app, changed);
  return changed.length;
}

interface Mails extends TrackingKeys {
  /** Where it is noted how far their figures were fetched, and from when they count before the first time. */
  mark: string;
  since?: number;
  take(figures: PulledFigures['figures']): Promise<number>;
}

async function pullOf(app: App, base: string, { secret, key, mark, since: first = 0, take }: Mails): Promise<Synced> {
  let updated = 0;
  for (let more = true; more;) {
    const since = app.store.get('tracking_mark', mark)?.at ?? first;
    const sent: TrackingPull = { secret, key, since };
    const answer = await postTo<PulledFigures>(app, base, sent, 'Fetching the opens and clicks of your emails', 'The tracking service');
    if (!answer.ok) return answer;
    updated += await take(answer.figures);
    if (answer.cursor > since) await app.store.put('tracking_mark', { id: mark, at: answer.cursor });
    more = answer.more && answer.cursor > since;
  }
  return { ok: true, updated };
}

/** Of a lost computer's mails, and of those wiped here, one thing matters: who asked for no more of them. Their links say whose they are. */
async function takeLateOptOuts(app: App, since: number, figures: PulledFigures['figures']): Promise<number> {
  let count = 0;
  for (const [id, counts] of Object.entries(figures)) {
    await pause();
    const link = asksToLeave({ id, ...counts }) && counts.clickedLinks.find(isUnsubscribe);
    if (!link || Date.parse(link.lastAt) < since) continue;
    await optOut(app, await peopleAt(app, _unsubAddress(link.url)), 'by the link in an email');
    count += 1;
  }
  return count;
}

async function pull(app: App): Promise<Synced> {
  const { handedTracking = [], ...config } = app.loadConfig();
  const base = _trackClickBase(config);
  if (!base) return { ok: false, error: noAddress('trackClickBase') };
  const [key, secret] = [await _trackLinkKeyEnsure(app), await trackingSecret(app)];
  if (!key || !secret) return { ok: false, error: 'The tracking keys can’t be read until the app is unlocked.' };
  for (const left of handedTracking)
    await pullOf(app, base, {
      ...left,
      mark: `${base} ${_trackPid(left.secret)}`,
      take: (figures) => takeLateOptOuts(app, left.since, figures),
    });
  return pullOf(app, base, {
    secret,
    key,
    mark: base,
    take: (figures) => take(app, figures, app.store.get('tracking_mark', base)?.at ?? 0),
  });
}

/** Who unsubscribes from a mail that a lost computer sent must be heard at the one that replaces it. */
export const handOver: HandOver = {
  kind: 'tracking',
  keep({ loadConfig, store }) {
    const { trackSecret: secret, trackLinkKey: key, handedTracking = [], ...config } = loadConfig();
    const heardAt = store.get('tracking_mark', _trackClickBase(config))?.at ?? 0;
    // To the day, so that it isn't left anew for each mail that is opened.
    const own = secret && key ? [{ secret, key, since: heardAt - (heardAt % dayMs) }] : [];
    return [...own, ...handedTracking].map((keys) => JSON.stringify(keys));
  },
  async take({ saveConfig }, kept) {
    const left = JSON.parse(kept) as HandedTracking;
    await saveConfig(({ handedTracking = [] }) => ({
      handedTracking: [...handedTracking.filter(({ secret }) => secret !== left.secret), left],
    }));
    return 'took';
  },
};

export function makeTrackingFigures(app: App): TrackingFigures {
  let last: Promise<unknown> = Promise.resolve();
  return {
    sync() {
      const synced = last.then(() => pull(app)).catch((error): Refused => ({ ok: false, error: reasonOf(error) }));
      last = synced;
      return synced;
    },
    judgeAll() {
      const judged = last.then(() => judgeAll(app));
      last = judged.catch(() => {});
      return judged;
    },
  };
}
