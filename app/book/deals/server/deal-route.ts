import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { listOnce, listReply } from '#core/server/list-reply.ts';
import type { Store } from '#core/server/store.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import { accountWith, companies } from '#book/companies/server/door.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { wholeAmount } from '#book/records/shared/field-format.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { dayAndTime, whyUnread } from '#book/records/shared/typed-field.ts';
import { wall } from '#mail/filing/server/door.ts';
import { clean } from '../shared/close-reason.ts';
import { createDeal, type DealFields, dealList, type Updated } from '../shared/deal-routes.ts';
import { businessTypeOf } from '../shared/business-type.ts';
import { renews } from '../shared/money.ts';
import type { Opportunity } from '../shared/opportunity.ts';
import { isClosing, isOpen, isWon, spelledStage, stageName, stoodBefore } from '../shared/stages.ts';
import { ownerOfNew } from './own-deals.ts';
import { endOwnership, ownNamed, wonByHand } from './ownership.ts';

export const gone: Refused = { ok: false, error: 'That deal is not on file.' };

/** What lists of deals and the board show. */
const listed = [
  'name',
  'company',
  'companyId',
  'partnerId',
  'partnerName',
  'url',
  'contactId',
  'owner',
  'stage',
  'amount',
  'closeDate',
  'stageEnteredAt',
  'closedDay',
  'createdAt',
  'updatedAt',
] as const;

/** The fields as they are stored, or the sentence that says which can't be read. What a form sends back unchanged stays as it is. */
function readFields(sent: DealFields, now: string, stored?: Opportunity): DealFields | string {
  const fields = { ...sent };
  const typed = (key: keyof DealFields): string => (sent[key] === stored?.[key] ? '' : String(sent[key] ?? '').trim());
  if (stored?.name && sent.name?.trim() === '') return 'The opportunity needs a name.';
  if (typed('amount')) {
    const amount = wholeAmount(sent.amount);
    if (amount === undefined) return whyUnread('currency', typed('amount'));
    fields.amount = amount;
  }
  if (typed('closeDate')) {
    fields.closeDate = readDay(dayAndTime(typed('closeDate'))[0]);
    if (!fields.closeDate) return whyUnread('date', typed('closeDate'));
  }
  if (typed('closeReason')) {
    Object.assign(fields, { closeReason: clean(sent.closeReason), closeReasonAt: now });
    if (!fields.closeReason) return 'That is not one of the reasons.';
  } else if (sent.closeReason === '') fields.closeReasonAt = '';
  return fields;
}

async function create(app: App, sent: DealFields): Promise<{ ok: true; id: string; opp: Opportunity } | Refused> {
  const { store, use, now } = app;
  const at = new Date(now()).toISOString();
  const fields = readFields(sent, at);
  if (typeof fields === 'string') return { ok: false, error: fields };
  const stage = spelledStage(fields.stage);
  const account = accountWith(store, fields.companyId);
  if (fields.companyId && !account) return { ok: false, error: 'That company is not on file any more.' };
  // A partner is no deal's company.
  if (account?.type === 'partner') {
    Object.assign(fields, { partnerId: account.id, partnerName: account.name });
    delete fields.companyId;
    delete fields.company;
  }
  // Whoever names its person by the id may not know their address, or bring along that of somebody else.
  const person = store.get('contact', fields.contactId ?? '');
  if (person) Object.assign(fields, { contactName: displayName('contact', person), contactEmail: person.email ?? '' });
  const owner = fields.owner || (await ownerOfNew(app));
  const id = newId('Opp-', 8);
  const made = await store.put('opportunity', {
    stageEnteredAt: at,
    stageHistory: [{ stage, at, by: 'user' }],
    ...fields,
    ...(owner && { owner }),
    ...(account?.type === 'company' && !fields.company && { company: account.name }),
    name: fields.name?.trim() || 'New Opportunity',
    stage,
    id,
  });
  await use(companies).joinNamed('opportunity', [id]);
  const opp = store.get('opportunity', id) ?? made;
  // One that is put on file as won was never moved there, which asks what was bought.
  if (isWon(opp)) await ownNamed(app, opp);
  return { ok: true, id, opp };
}

/** The store refuses to move a closed deal, for this route as for every other. */
async function update({ store, use, now }: App, oppId: string, sent: DealFields, from?: string): Promise<Updated> {
  const before = store.get('opportunity', oppId);
  if (!before) return gone;
  if (from !== undefined && stageName(before) !== from) return { ok: false, error: `It was moved to ${stageName(before)} meanwhile.` };
  const fields = readFields(sent, new Date(now()).toISOString(), before);
  if (typeof fields === 'string') return { ok: false, error: fields };
  use(wonByHand).add(oppId);
  await store.patch('opportunity', oppId, fields).finally(() => use(wonByHand).delete(oppId));
  const isRenamed = 'company' in fields && !('companyId' in fields) && fields.company !== (before.company ?? '');
  if (isRenamed) await use(companies).moveToNamed('opportunity', [oppId]);
  const opp = store.get('opportunity', oppId);
  if (!opp) return gone;
  const was = stoodBefore(before, opp.stage);
  if (was) return { ok: true, opp, was };
  if (isClosing(before.stage) || !isWon(opp)) return { ok: true, opp };
  return { ok: true, opp, closedWon: true, companyId: opp.companyId ?? '', companyName: opp.company ?? '', oppId, oppName: opp.name ?? '' };
}

async function remove({ store }: App, oppId: string): Promise<{ ok: true } | Refused> {
  if (!store.get('opportunity', oppId)) return gone;
  await store.remove('opportunity', oppId);
  return { ok: true };
}

/** The open renewals of a contract, as far as their kind says so: what is closed can't be reopened, and a name may mean more. */
async function renewalsOf(store: Store, contract: Opportunity): Promise<Opportunity[]> {
  const { companyId, partnerId } = contract;
  const all = companyId || partnerId ? await store.find('opportunity', companyId ? { companyId } : { partnerId }) : [];
  const catalog = store.getAll('product').map(({ name }) => name);
  return all.filter((deal) => isOpen(deal) && businessTypeOf(deal) === 'renewal' && renews(deal, contract, all, catalog));
}

async function cancelContract(app: App, oppId: string, endDate: string): Promise<{ ok: true; renewalClosed: boolean } | Refused> {
  const { store } = app;
  const deal = store.get('opportunity', oppId);
  if (!deal) return gone;
  if (!isWon(deal)) return { ok: false, error: 'Only a won deal has a contract to end.' };
  await store.patch('opportunity', oppId, { contractEndDate: endDate });
  if (deal.companyId) await endOwnership(app, deal.companyId);
  const renewals = await renewalsOf(store, deal);
  for (const { id } of renewals) await store.patch('opportunity', id, { stage: 'Closed Lost', lostReason: 'The contract was ended' });
  return { ok: true, renewalClosed: renewals.length > 0 };
}

const text = z.string().optional();
const dealFields = z.looseObject({ name: text, stage: text, companyId: text }).transform((fields) => fields as DealFields);
const oppId = z.string();
const changes = z.discriminatedUnion('action', [
  z.object({ action: z.literal('create'), opp: dealFields }),
  z.object({ action: z.literal('update'), oppId, updates: dealFields, from: text }),
  z.object({ action: z.literal('delete'), oppId }),
  z.object({ action: z.literal('cancel-contract'), oppId, endDate: z.iso.date() }),
]);
const change: Route<z.output<typeof changes>, object> = { method: createDeal.method, path: createDeal.path };

export const answerDeals: Answered[] = [
  answer(dealList, { all: text, contactId: text, mode: text }, async ({ all, contactId, mode = 'both' }, { store, use }, asked) => {
    if (contactId !== undefined) return { ok: true, opps: contactId ? await store.find('opportunity', { contactId }) : [] };
    const version = store.tableVersion('opportunity');
    if (all) return listReply(asked, 'opps', `all.${version}`, () => store.texts('opportunity'));
    return listOnce(asked, 'opps', `${version}.${use(wall).version()}.${mode}`, async () => {
      const proposed = new Set(
        (await store.findLiteSoon('opportunity', ['_pendingConfirm'])).flatMap((row) => (row._pendingConfirm ? row.id : [])),
      );
      const rows = await use(wall)._wallFilter('opportunity', await store.findLiteSoon('opportunity', listed), mode);
      return proposed.size ? rows.filter(({ id }) => !proposed.has(id)) : rows;
    });
  }),
  answer(change, changes, (sent, app) => {
    if (sent.action === 'create') return create(app, sent.opp);
    if (sent.action === 'update') return update(app, sent.oppId, sent.updates, sent.from);
    return sent.action === 'delete' ? remove(app, sent.oppId) : cancelContract(app, sent.oppId, sent.endDate);
  }),
];
