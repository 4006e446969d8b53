/** Takes back what opens and clicks set off that were never a prospect's, such as those of a colleague or a mail scanner. */
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { notes } from '#book/notes/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { addressIndex, type Known } from '#book/search/server/door.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { trackingFigures } from '#outreach/tracking/server/door.ts';
import { genuineOpens } from '#outreach/tracking/shared/scanner-clicks.ts';
import { engagementTriggers } from '../shared/triggers.ts';
import { guardOf } from './engagement-rules.ts';
import { bySystem } from './rule-book.ts';

type Person = Known & { type: 'contact' | 'lead' };
const isPerson = (known: Known): known is Person => known.type !== 'company';

/** A flag that was set by hand stays; gives whether there was another. */
async function cool({ store, use }: App, { type, id }: Person, why: string): Promise<boolean> {
  const record = store.get(type, id);
  if (!record?.hot || /^marked /i.test(firstText(record, 'hotReason'))) return false;
  await store.patch(type, id, { hot: false, hotAt: undefined, hotReason: undefined }, bySystem);
  await use(notes).addNoteToEntity(type, id, { text: `Hot flag removed: ${why}.`, kind: 'team', system: true });
  return true;
}

/** Records of the user's own addresses, whatever made them hot. */
async function selfHeal(app: App): Promise<number> {
  const names = await app.use(addressIndex)();
  let unhot = 0;
  for (const address of _ownMailIdentity(app.loadConfig()).emails)
    for (const person of names.withAddress(address).filter(isPerson)) {
      const isTheirs = comparable(app.store.get(person.type, person.id)?.email) === address;
      if (isTheirs && (await cool(app, person, 'this record is your own address'))) unhot += 1;
    }
  return unhot;
}

/** Whose every mail that set off a rule is known by now to have gone to the user's own side. */
async function ownSide(app: App, guard: ReturnType<typeof guardOf>, { type, id }: Person): Promise<string> {
  const record = app.store.get(type, id);
  const address = comparable(record?.email);
  if (!record) return '';
  const rows = await app.store.findAny('email_track', { contactId: [id], ...(address && { toKey: [address] }) });
  const fired = rows.filter(({ firedRules }) => firedRules?.length);
  const verdicts = await Promise.all(fired.map((row) => guard(row, { type, rec: record })));
  return verdicts.length && verdicts.every(Boolean) ? verdicts[0]!.label : '';
}

/** Whether opens and clicks made somebody hot, and no rule on something else. */
function isHotByMail({ store }: App, { type, id }: Person): boolean {
  const reason = store.get(type, id)?.hotReason;
  return !store.getAll('automation').some(({ name, trigger }) => name === reason && !engagementTriggers.includes(trigger?.type ?? ''));
}

/** Cancels the follow-ups that opens and clicks made for somebody; gives their number. Older ones don't say what made them. */
async function cancelTasks({ store }: App, id: string): Promise<number> {
  const all = await store.find('activity', { entityId: id, source: 'automation', status: 'open' });
  const tasks = all.filter(({ ruleEvent }) => !ruleEvent || engagementTriggers.includes(ruleEvent));
  for (const task of tasks) await store.patch('activity', task.id, { status: 'cancelled' }, bySystem);
  return tasks.length;
}

export async function backfill(app: App): Promise<{ unhot: number; tasks: number }> {
  const { store } = app;
  const guard = guardOf(app);
  const done = { unhot: await selfHeal(app), tasks: 0 };
  const signals = store.getAll('engagement_signal').filter(({ kind, dismissed }) => !dismissed && (kind === 'open' || kind === 'click'));
  for (const [id, theirs] of Map.groupBy(signals, ({ entityId = '' }) => entityId)) {
    const type = theirs[0]?.entityType;
    if (!id || (type !== 'contact' && type !== 'lead')) continue;
    const why = await ownSide(app, guard, { type, id });
    if (!why) continue;
    if (isHotByMail(app, { type, id })) done.unhot += Number(await cool(app, { type, id }, `they are ${why}`));
    done.tasks += await cancelTasks(app, id);
    for (const signal of theirs)
      await store.patch('engagement_signal', signal.id, { dismissed: true, dismissedWhy: 'not a prospect' }, bySystem);
  }
  if (done.unhot || done.tasks)
    app.log(
      `[engagement] not a prospect: ${counted(done.unhot, 'hot flag')} taken back (your own address, colleagues, event team, zone team, partners), ${counted(done.tasks, 'follow-up')} cancelled`,
    );
  return done;
}

/** Whether somebody did more than their mail scanner: answered, or read a mail. */
async function showedInterest({ store }: App, contactId: string): Promise<boolean> {
  const [signals, rows] = [await store.find('engagement_signal', { contactId }), await store.find('email_track', { contactId })];
  return signals.some(({ kind, dismissed }) => kind === 'reply' || !dismissed) || rows.some((row) => genuineOpens(row) > 0);
}

export async function scanBackfill(app: App): Promise<{ unhot: number; tasks: number; signals: number }> {
  const { suspect, rows: clicked, scanned, signals } = await app.use(trackingFigures).judgeAll();
  const done = { unhot: 0, tasks: 0, signals };
  for (const id of scanned) {
    const rows = await app.store.find('email_track', { contactId: id });
    const fired = rows.filter(({ firedRules, takenBack }) => firedRules?.length && !takenBack);
    if (!fired.length || (await showedInterest(app, id))) continue;
    for (const row of fired) await app.store.patch('email_track', row.id, { takenBack: true }, bySystem);
    const person = { type: 'contact', id } as const;
    if (isHotByMail(app, person)) done.unhot += Number(await cool(app, person, 'only a mail scanner opened the links'));
    done.tasks += await cancelTasks(app, id);
  }
  if (suspect || done.unhot || signals) {
    const taken = `${counted(done.unhot, 'hot flag')} taken back, ${counted(done.tasks, 'follow-up')} cancelled`;
    const dismissed = signals ? `, ${counted(signals, 'feed signal')} dismissed as scanner` : '';
    app.log(`[track] scanner clicks: ${suspect} of ${clicked} clicked sends were mail-security scans; ${taken}${dismissed}`);
  }
  return done;
}
