import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { newId } from '#core/shared/records.ts';
import { isWaitingDraft } from '#day/briefs/shared/send-draft.ts';
import { CLAUDE_DRAFT } from '../shared/kinds.ts';
import { deedOf, EXPIRE_DAYS, isProposal, type Approval, type Proposal, type Wish } from '../shared/proposal.ts';
import { execute, resolve } from './carry-out.ts';
import type { Proposals } from './door.ts';
import { isOvertaken } from './overtaken.ts';
import { change, dropDraft, lostItsRecord, nowOf, stored } from './rows.ts';

const day = 86_400_000;
const mostReasons = 6;

async function propose(app: App, wish: Wish, qvlId = '', dry = false): Promise<Proposal> {
  const proposal: Proposal = {
    id: newId('pend_', 8),
    ruleId: 'qvl',
    ruleName: 'Quorvel agents',
    kind: wish.kind,
    event: `qvl.${wish.job ?? ''}`,
    entityType: wish.entityType ?? '',
    entityId: wish.entityId ?? '',
    who: wish.who ?? '',
    title: wish.title,
    why: wish.why?.slice(0, mostReasons) ?? [],
    preview: wish.preview ?? null,
    action: wish.action ?? null,
    payload: wish.payload ?? {},
    stamp: wish.stamp ?? '',
    qvlId,
    dry,
    askedBecause: 'Quorvel agents ask first',
    at: nowOf(app),
    status: wish.status ?? 'pending',
  };
  return (await app.store.put('automation_pending', proposal, { actor: 'system' })) as Proposal;
}

/** Ends a row's wait, unless somebody acted on it since it was read; tells whether it did. */
async function retire(app: App, { id }: Pick<Approval, 'id'>, fields: Partial<Proposal>): Promise<boolean> {
  const row = stored(app, id);
  if (row?.status !== 'pending' || row.claimedAt) return false;
  await change(app, id, fields);
  // The user asked for the outside assistant's drafts, so those stay among the others.
  if (row.kind !== CLAUDE_DRAFT) await dropDraft(app, row);
  return true;
}

const end = (app: App, id: string, expiredReason: string): Promise<boolean> =>
  retire(app, { id }, { status: 'expired', resolvedAt: nowOf(app), expiredReason });

async function pending(app: App): Promise<Proposal[]> {
  const [kept, orphans]: [Proposal[], Proposal[]] = [[], []];
  const waiting = (await app.store.find('automation_pending', { status: 'pending' })).filter(isProposal);
  await eachInSteps(waiting, (proposal) => (lostItsRecord(app, proposal) ? orphans : kept).push(proposal));
  for (const { id } of orphans) await end(app, id, 'the record it was about was deleted').catch(() => false);
  return kept;
}

async function unsent({ store }: App): Promise<Proposal[]> {
  return (await store.find('automation_pending', { status: 'failed' }))
    .filter(isProposal)
    .filter(({ action }) => isWaitingDraft(store.get('email_send', action?.draftId ?? '')));
}

async function collapse(app: App): Promise<number> {
  // Each draft of the outside assistant is a request of its own.
  const comparable = (await pending(app)).filter(({ kind, entityId }) => kind !== CLAUDE_DRAFT && entityId);
  const newestFirst = comparable.toReversed().toSorted((a, b) => b.at.localeCompare(a.at));
  let count = 0;
  for (const [newest, ...older] of Map.groupBy(newestFirst, deedOf).values())
    for (const proposal of older)
      if (await retire(app, proposal, { status: 'superseded', resolvedAt: nowOf(app), supersededBy: newest!.id })) count += 1;
  if (count) app.log(`[qvl] ${count} duplicate ${count === 1 ? 'proposal' : 'proposals'} superseded`);
  return count;
}

async function expire(app: App): Promise<number> {
  await collapse(app).catch(() => 0);
  const cutOff = app.now() - EXPIRE_DAYS * day;
  let count = 0;
  for (const row of await app.store.find('automation_pending', { status: 'pending' }))
    if (Date.parse(row.at ?? '') < cutOff && (await retire(app, row, { status: 'expired', resolvedAt: nowOf(app) }))) count += 1;
  return count;
}

async function busy({ store }: App, wish: Wish): Promise<boolean> {
  const deed = deedOf(wish);
  const rows = await store.find('automation_pending', { status: 'pending', entityId: wish.entityId ?? '' });
  return rows.some((row) => isProposal(row) && deedOf(row) === deed);
}

export function makeQueue(app: App): Proposals {
  return {
    self: (route, sent) => askSelf(app, route, sent),
    propose: (...given) => propose(app, ...given),
    all: async () => (await app.store.find('automation_pending')).filter(isProposal),
    pending: () => pending(app),
    unsent: () => unsent(app),
    seen: async (stamp) => stamp !== '' && (await app.store.find('automation_pending', { stamp })).length > 0,
    busy: (wish) => busy(app, wish),
    collapse: () => collapse(app),
    isOvertaken: (proposal) => isOvertaken(app, proposal),
    end: (id, reason) => end(app, id, reason),
    expire: () => expire(app),
    resolve: (id, verb) => resolve(app, id, verb),
    execute: (id, how) => execute(app, id, how),
  };
}
