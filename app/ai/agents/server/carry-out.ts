import type { App } from '#core/server/app.ts';
import { inUsualMode } from '#core/server/caller-mark.ts';
import { askSelf } from '#core/server/own-route.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { aiTools } from '#ai/tools/server/door.ts';
import { isWaitingDraft } from '#day/briefs/shared/send-draft.ts';
import type { EmailSend } from '#mail/mailbox/shared/message.ts';
import { kindOf, mayBeAutomatic, needsAgents } from '../shared/kinds.ts';
import { isProposal, type How, type Outcome, type Proposal, type ProposedAction } from '../shared/proposal.ts';
import type { Acted, Verb } from '../shared/queue-routes.ts';
import type { ActionEnv } from './door.ts';
import { filedAs } from './job-context.ts';
import { isOvertaken, settleOvertaken } from './overtaken.ts';
import { change, dropDraft, nowOf, proposalOf } from './rows.ts';

const refused = (error: string): Refused => ({ ok: false, error });
const waitsAnew: Partial<Proposal> = { status: 'pending', error: undefined, resolvedAt: undefined };
const hows: { readonly [verb in Exclude<Verb, 'skip'>]: How } = { approve: 'approved', edit: 'edited', eml: 'eml' };

/** The proposal, where it waits and nobody is at work on it. */
function waiting(app: App, id: string): Proposal | Refused {
  const proposal = proposalOf(app, id);
  if (!proposal) return refused('That proposal is not on file.');
  if (proposal.status !== 'pending') return refused('That proposal is not waiting any more.');
  return proposal.claimedAt ? refused('That proposal is being carried out already.') : proposal;
}

/** What was approved and could not leave may be approved again: the mail server was away, or the network. */
async function reviveUnsent(app: App, id: string): Promise<void> {
  const { status, action } = proposalOf(app, id) ?? {};
  if (status === 'failed' && isWaitingDraft(app.store.get('email_send', action?.draftId ?? ''))) await change(app, id, waitsAnew);
}

export async function resolve(app: App, id: string, verb: Verb): Promise<Acted> {
  if (verb === 'approve') await reviveUnsent(app, id);
  const proposal = waiting(app, id);
  if ('ok' in proposal) return proposal;
  if (verb === 'skip') {
    await change(app, id, { status: 'skipped', resolvedAt: nowOf(app) });
    await dropDraft(app, proposal);
    return { ok: true, note: 'declined' };
  }
  if (needsAgents(proposal.kind) && !app.loadConfig().qvl?.enabled)
    return refused('The agents are off, so nothing they proposed can be approved. Turn them on in Waiting on you.');
  if (verb !== 'approve' && !proposal.action?.draftId) return refused('That proposal holds no email.');
  return execute(app, id, hows[verb]);
}

function mayRunByItself(app: App, { kind, dry }: Proposal): boolean {
  const { enabled, policies } = app.loadConfig().qvl ?? {};
  return enabled === true && policies?.[kind] === 'auto' && !dry && mayBeAutomatic(kind);
}

function run(app: App, proposal: Proposal, action: ProposedAction): Promise<Outcome> {
  const jobs = app.gather('agentJobs').flat();
  const executor =
    app.gather('proposedActions').findLast((actions) => Object.hasOwn(actions, action.type))?.[action.type] ??
    jobs.find(({ actionType }) => actionType === action.type)?.execute;
  if (!executor) throw new Error(`nothing here can carry out "${action.type}"`);
  const env: ActionEnv = {
    app,
    db: app.store,
    self: (route, sent) => askSelf(app, route, sent),
    run: (part) => run(app, proposal, part),
    tools: (...call) => app.use(aiTools).executeAiTool(...call),
  };
  return executor(action, proposal, env);
}

/** A draft that left by another way must not be sent again from here. */
async function settleDraft(app: App, draftId: string, how: How): Promise<void> {
  if (!isWaitingDraft(app.store.get('email_send', draftId))) return;
  const fields = how === 'eml' ? { status: 'handed_off', emlExportedAt: nowOf(app) } : { status: 'superseded' };
  await app.store.patch('email_send', draftId, fields);
}

export async function execute(app: App, id: string, how: How): Promise<Acted> {
  const asked = waiting(app, id);
  // A mail that has left is only noted.
  if (how === 'approved' && !('ok' in asked) && !asked.action?.alreadySent) {
    const isOver = await isOvertaken(app, asked);
    if (isOver) await settleOvertaken(app, asked);
    if (isOver) return refused(isOver === true ? 'That was settled meanwhile, so nothing was done.' : isOver);
  }
  const found = waiting(app, id);
  if ('ok' in found) return found;
  if (how === 'auto' && !mayRunByItself(app, found)) return refused('That proposal waits for a person.');
  // Nothing is awaited between the look at the row and this mark.
  await change(app, id, { claimedAt: nowOf(app), how });

  const proposal = { ...found, how };
  const hasLeft = how === 'edited' || how === 'eml';
  let outcome: Outcome;
  try {
    if (!proposal.action) throw new Error('there is nothing to carry out');
    if (hasLeft) await settleDraft(app, proposal.action.draftId ?? '', how);
    const action = hasLeft ? { ...proposal.action, alreadySent: true } : proposal.action;
    outcome = await inUsualMode(() => run(app, proposal, action));
  } catch (failure) {
    await fail(app, id, reasonOf(failure));
    return refused(reasonOf(failure));
  }

  if (outcome.handoff) {
    const draftId = outcome.draftId ?? proposal.action.draftId;
    await change(app, id, { claimedAt: undefined, how: undefined, action: { ...proposal.action, draftId } });
    return { ...outcome, draftId };
  }
  await change(app, id, { status: 'ran', result: outcome, resolvedAt: nowOf(app), claimedAt: undefined });
  await recordWork(app, proposal, how, outcome).catch((failure) => app.log(`[qvl] work done was not recorded: ${reasonOf(failure)}`));
  return outcome;
}

async function proposing({ store }: App, draftId: string, status: Proposal['status'] = 'pending'): Promise<Proposal[]> {
  return (await store.find('automation_pending', { status })).filter(isProposal).filter(({ action }) => action?.draftId === draftId);
}

/** A proposal whose draft left in another way has only its tasks left to do, also where it could not leave when it was approved. */
export async function onDraftSent(draftId: string, app: App): Promise<void> {
  for (const { id } of await proposing(app, draftId, 'failed')) await change(app, id, waitsAnew);
  for (const { id } of await proposing(app, draftId)) await execute(app, id, 'edited');
}

export async function onDraftDiscarded(draftId: string, app: App): Promise<void> {
  for (const { id } of await proposing(app, draftId)) await resolve(app, id, 'skip');
}

/** What was declined stays so when its record becomes part of another: the stamp names the record too. */
export async function followMerge({ table, record, previous }: Write, app: App): Promise<void> {
  const [from, to, stamp] = [previous?.['entityId'], record['entityId'], record['stamp']].map((value) => String(value ?? ''));
  if (table !== 'automation_pending' || !from || !to || from === to || !stamp) return;
  const moved = stamp
    .split(':')
    .map((part) => (part === from ? to : part))
    .join(':');
  if (moved !== stamp) await change(app, record.id, { stamp: moved });
}

/** A proposal shows its draft as it stands: whom it goes to now, and what the user made of its text. */
export async function followDraft({ table, record, previous }: Write, app: App): Promise<void> {
  if (table !== 'email_send' || !previous || !isWaitingDraft(record as EmailSend)) return;
  if (['to', 'subject', 'body'].every((field) => String(record[field] ?? '') === String(previous[field] ?? ''))) return;
  for (const { id, preview } of await proposing(app, record.id))
    if (preview?.kind === 'email') await change(app, id, { preview: { ...preview, ...filedAs(record.id, record as EmailSend).preview } });
}

function fail(app: App, id: string, error: string): Promise<void> {
  return change(app, id, { status: 'failed', error, resolvedAt: nowOf(app), claimedAt: undefined });
}

async function recordWork(
  app: App,
  { id, kind, entityType, entityId, who, title, qvlId }: Proposal,
  how: How,
  { count }: Outcome,
): Promise<void> {
  const { label, minutes } = kindOf(kind);
  const done = { at: nowOf(app), kind, label, entityType, entityId, who, title, how, qvlId, proposalId: id };
  await app.store.put('work_done', { id: newId('wd_', 5), ...done, minutes: minutes * (Number(count) || 1) }, { actor: 'system' });
}

/**
 * Settles what was being carried out when the app stopped, by what its draft shows. A mail that has left is not sent again,
 * one that is still a draft waits again, and of anything else nobody can tell how far it got.
 */
export async function settleClaims(app: App, before: string): Promise<void> {
  const rows = (await app.store.find('automation_pending', { status: 'pending' })).filter(isProposal);
  for (const { id, action, how, claimedAt } of rows) {
    if (!claimedAt || claimedAt >= before) continue;
    const { status, sentAt } = app.store.get('email_send', action?.draftId ?? '') ?? {};
    if (action && (status === 'sent' || sentAt || how === 'edited' || how === 'eml')) {
      await change(app, id, { claimedAt: undefined, action: { ...action, alreadySent: true } });
      await execute(app, id, how || 'approved');
    } else if (status === 'generated') await change(app, id, { claimedAt: undefined, how: undefined });
    else await fail(app, id, 'The app stopped while this was being carried out. Look whether it was done before you do it again.');
  }
}
