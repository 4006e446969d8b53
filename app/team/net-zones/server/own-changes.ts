// A change made on this install is signed, applied and saved before it is sent.
import { randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { Refusal, refuse, type Reply } from '#core/server/reply.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { zoneActivity } from '#zones/hub/server/door.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { byOwner } from '#zones/hub/shared/operations.ts';
import { waitsOn, type Agreement, type Change, type ChangeFields, type SignedChange } from '../shared/change.ts';
import type { AgreementStep, NetZone } from '../shared/net-zone.ts';
import { applyOp, newChange, timeAfter } from './changes.ts';
import type { Engine } from './engine.ts';
import { cannotSign, signOp } from './ledger.ts';
import { audience, everyoneOf, type Me } from './people.ts';
import { agreementsHere, notFound } from './summaries.ts';

const [longestTitle, longestWording] = [160, 24_000];

/** Tells why not, when it was not made. It stays applied where a send fails, and is sent later. */
export async function commit(engine: Engine, zone: NetZone, me: Me, change: Change): Promise<Reply | undefined> {
  const { e2ePrivKey } = engine.app.loadConfig();
  if (!e2ePrivKey) return refuse(400, cannotSign);
  const sentTo = audience(zone, me.email);
  const op = { ...change, ...(zone.role === 'member' && { toAll: true, sentTo }) };
  const chain = signOp(op, e2ePrivKey, zone.chain, zone.id, me);
  const row = applyOp(zone, op as SignedChange);
  if (!row) return refuse(400, op.kind === 'task' ? 'unknown task' : 'not saved');
  zone.chain = chain;
  await engine.save(zone);
  for (const address of sentTo) await engine.send(zone, address, 'netzone_op', { op });
  // The question it answers waits among those of the hosted page.
  if (op.kind === 'answer' && zone.srcRecId) await tellDesk(engine.app, zone.srcRecId, { ...row, by: byOwner });
  return undefined;
}

/** The owner hears of what is said here as of any zone's activity. */
export async function tellDesk(app: App, srcRecId: string, row: Act): Promise<void> {
  await app.use(zoneActivity)._roomMergeItems(app.loadConfig(), { id: srcRecId }, { items: [row] });
}

/** Answers what a partner asked or said, for those on the connected page alone; false where none of them said it. */
export async function answerPartner(engine: Engine, srcRecId: string, { kind, at, ref }: Act, text: string): Promise<boolean> {
  const isSaid = ({ activity }: NetZone): boolean =>
    Object.values(activity).some((row) => row.kind === kind && row.at === at && row.ref === ref);
  const connected = (await engine.app.store.find('net_zone', { srcRecId })).find(isSaid);
  if (!connected || !text) return Boolean(connected);
  const refusal = await engine.inTurn(connected.id, async (zone, { me, now }) => {
    if (zone?.status !== 'live') throw new Refusal('Who wrote this is not connected with the zone any more.');
    return commit(
      engine,
      zone,
      me,
      kind === 'question' ? { ...newChange('answer', me, now), qid: at, text } : { ...newChange('comment', me, now), text },
    );
  });
  if (refusal) throw new Refusal(cannotSign);
  return true;
}

function proposal(zone: NetZone, step: AgreementStep & { action: 'new' }): ChangeFields | string {
  const numbers = Object.entries(zone.quoteState?.fields ?? {}).map(([name, value]) => `${name}: ${value}`);
  if (step.fromPricing && !numbers.length) return 'Nobody has filled in pricing numbers on this page yet. Write the terms in the wording.';
  const title = cut(step.title, longestTitle).trim() || (step.fromPricing ? 'Pricing' : '');
  if (!title) return 'Give it a title.';
  const need = (step.need ?? []).map(plainAddress);
  if (need.some((address) => !everyoneOf(zone).includes(address))) return 'Only people on the zone can be asked to agree.';
  const text = [step.text?.trim(), step.fromPricing && numbers.join('\n')].filter(Boolean).join('\n\n');
  return { agreeId: `ag_${randomBytes(8).toString('hex')}`, title, text, need };
}

/** A step that the replay would ignore is refused, so that nobody is told that they agreed when they did not. */
function furtherStep(agreement: Agreement | undefined, step: Exclude<AgreementStep, { action: 'new' }>, me: Me): ChangeFields | string {
  if (!agreement) return 'That agreement is not on this zone.';
  if (agreement.lockedAt) return 'Everyone needed has agreed, so it is locked.';
  const { id: agreeId, title } = agreement;
  if (step.action === 'edit') {
    if (agreement.by !== me.email) return 'Only who proposed it can change the wording.';
    return { agreeId, title: cut(step.title, longestTitle).trim() || title, text: step.text?.trim() };
  }
  if (step.hash !== agreement.hash) return 'The wording has changed. Read it again before you agree.';
  return waitsOn(agreement, me.email) ? { agreeId, title, hash: step.hash } : 'This agreement does not wait on you.';
}

export function agree(engine: Engine, id: string, step: AgreementStep): Promise<{ ok: true; agreeId: string } | Reply> {
  return engine.inTurn(id, async (zone, { me, now }) => {
    if (zone?.status !== 'live') return notFound();
    const agreement = step.action === 'new' ? undefined : agreementsHere(zone).find((one) => one.id === step.agreeId);
    const fields = step.action === 'new' ? proposal(zone, step) : furtherStep(agreement, step, me);
    if (typeof fields === 'string') return refuse(400, fields);
    if ((fields.text?.length ?? 0) > longestWording) return refuse(400, 'The wording is too long for an agreement. Shorten it.');
    const at = timeAfter(now, ...(agreement?.history ?? []).map((line) => line.at));
    const refusal = await commit(engine, zone, me, { ...newChange('agree', me, at), action: step.action, ...fields });
    return refusal ?? { ok: true, agreeId: fields.agreeId ?? '' };
  });
}
