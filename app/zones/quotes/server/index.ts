import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { isTableName } from '#core/shared/records.ts';
import { accountOf as accountOfDeal, type Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { totalsOf } from '#book/proposals/shared/totals.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _rbId } from '#zones/builder/shared/blocks.ts';
import { accountOf, answeredThere, nextBuild, publishing, refuseExpired, turns, zoneDesk } from '#zones/hub/server/door.ts';
import type { Block, BlockRow } from '#zones/hub/shared/blocks.ts';
import type { PublishOptions } from '#zones/hub/shared/operations.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { sendUpdate } from '#zones/mails/shared/invite-routes.ts';
import { ago, idsOf, requests } from '../shared/requests.ts';
import {
  closeRequest,
  postQuote,
  pricingRequests,
  quoteZones,
  updateQuote,
  type PricingRequest,
  type RequestDeal,
} from '../shared/routes.ts';
import { pickVersion, pricedFor, pricingBlock, pricingRows, withPricing, zonesFor } from '../shared/rows.ts';
import { quoteRequests, type OpenRequests } from './door.ts';

/** The build that brought a quote, and the rows that it took the place of. */
interface Replaced {
  at: string;
  before: BlockRow[];
}
const mostEarlier = 10;

/** The last quote in one pricing section, and when it was written; who asked for it, and what quotes before it took the place of. */
interface Posted extends Replaced {
  madeAt?: string;
  asker?: string[];
  earlier?: Replaced[];
}

declare module '#zones/hub/shared/zone.ts' {
  interface Zone {
    /** The quote that was put on it last, and those that stand in other readers' own sections. */
    quotePosted?: Posted & { others?: Posted[] };
  }
}

/** What is kept of a quote that goes into the section of `asker`, beside the quotes in the other sections. */
function withPosted({ others = [], ...last }: NonNullable<Zone['quotePosted']>, blocks: Block[] | undefined, asker: string[]) {
  const place = pricingBlock(blocks, asker);
  const isThere = (one: Posted): boolean => pricingBlock(blocks, one.asker) === place;
  const all = [last, ...others];
  const earlier = all.filter(isThere).flatMap((one) => [...(one.earlier ?? []), { at: one.at, before: one.before }]);
  earlier.sort((a, b) => a.at.localeCompare(b.at));
  return { earlier: earlier.slice(-mostEarlier), others: all.filter((one) => !isThere(one)) };
}

/** The desk of zones is kept until one changes, so that a poll reads only the zones that hold an open request. */
function makeOpenRequests(app: App): OpenRequests {
  return async (entityId) => {
    const waiting = (await app.use(zoneDesk).events()).filter((event) => event.quoteOpen && (!entityId || event.entityId === entityId));
    const keys = new Set(waiting.map(({ roomId, at }) => `${roomId}|${at}`));
    const zones = [...new Set(waiting.map(({ roomId = '' }) => roomId))].flatMap((id) => app.store.get('prospect_room', id) ?? []);
    return requests(zones, app.now()).filter(({ roomId, at }) => keys.has(`${roomId}|${at}`));
  };
}

function rowsOf(deal: Opportunity, version: number | string = '', sample?: BlockRow): { v: number; at: string; rows: BlockRow[] } {
  const found = pickVersion(deal, version);
  return found
    ? { v: found.v, at: found.at, rows: pricingRows(totalsOf(found.lines, { ...deal, termMonths: found.termMonths }), sample) }
    : { v: 0, at: '', rows: [] };
}

/** The deals of the account; where there is none, those of the person, or the deal that the zone is about. */
async function dealsOf(app: App, zone: Pick<Zone, 'entityType' | 'entityId'>): Promise<RequestDeal[]> {
  const { entityType = '', entityId = '' } = zone;
  const type = isTableName(entityType) ? entityType : undefined;
  const account = accountOf(app, zone);
  const found = await app.api(recordDeals, account ? { id: account.id, type: 'company' } : { id: entityId, type });
  const ids = new Set([...(type === 'opportunity' ? [entityId] : []), ...(found.ok ? found.links.map(({ id }) => id) : [])]);
  const deals = [...ids].flatMap((id) => app.store.get('opportunity', id) ?? []);
  return deals.map((deal) => {
    const { v: version, rows } = rowsOf(deal);
    const shown = rows.map(({ item = '', price = '', note = '' }) => ({ item, price, note }));
    return { id: deal.id, name: displayName('opportunity', deal), open: isOpen(deal), version, rows: shown };
  });
}

/** The document with the earlier prices, where readers still find it though the section no longer links to it. */
function letGo(before: Block[] | undefined, after: Block[], asker: string[]): string | undefined {
  const label = pricingBlock(before, asker)?.quoteLabel;
  if (!label || pricingBlock(after, asker)?.quoteLabel) return undefined;
  return after.some(({ kind, rows }) => kind === 'docs' && rows?.some((row) => row.label === label)) ? label : undefined;
}

function zoneOf({ store }: App, id: string): Zone {
  const zone = store.get('prospect_room', id);
  if (!zone) throw new Refusal('This zone was not found.');
  return zone;
}

/** Puts a version of a deal's proposal on a live zone; the builder's own list holds it too. */
async function post(
  app: App,
  roomId: string,
  oppId: string,
  { version, ref = '', ...options }: { version?: number | string; ref?: string } & Pick<PublishOptions, 'quiet' | 'told'>,
) {
  const deal = app.store.get('opportunity', oppId);
  if (!deal) throw new Refusal('That deal is not on file.');
  const stored = zoneOf(app, roomId);
  refuseExpired(app, stored);
  const asker = idsOf(stored, ref);
  const { v, at: madeAt, rows } = rowsOf(deal, version, pricingBlock(stored.content?.blocks, asker)?.rows?.[0]);
  if (!v)
    throw new Refusal(
      version ? 'That version of the proposal is not on the deal any more.' : 'This deal has no proposal yet. Build it first.',
    );
  if (!rows.length) throw new Refusal('This proposal has no priced line yet.');
  // From here on the customer holds this version: what is edited becomes another.
  const proposals = deal.proposals?.map((one) => (one.v === v ? { ...one, used: true, usedAs: 'zone' as const } : one));
  await app.store.patch('opportunity', oppId, { proposals }, { onlyChanges: true });
  const [newId, fields]: [string, Partial<Zone>] = [_rbId(), { quoteDeal: oppId }];
  let oldQuote: string | undefined;
  const { zone, notified } = await app.use(publishing).republish(
    roomId,
    (content, { rawBlocks, quotePosted: last }) => {
      const publishedAt = nextBuild(app, content);
      const written = rawBlocks ?? content.blocks;
      const before = pricingBlock(written, asker)?.rows ?? [];
      fields.quotePosted = { at: publishedAt, madeAt, before, asker, ...(last && withPosted(last, written, asker)) };
      if (rawBlocks) fields.rawBlocks = withPricing({ blocks: rawBlocks }, rows, oppId, newId, asker, madeAt).blocks;
      const priced = withPricing(content, rows, oppId, newId, asker, madeAt);
      oldQuote = letGo(content.blocks, priced.blocks, asker);
      return { ...priced, publishedAt };
    },
    { fields, ...options },
  );
  return { v, rows: rows.length, title: zone.title || zone.entityName || 'The zone', notified, oldQuote };
}

/** What was not there when the seller's page was written is kept, unless they changed the rows that they had `before`. */
function keepQuote(blocks: Block[] | undefined, posted: Block, before: BlockRow[], { asker, madeAt }: Posted): Block[] | undefined {
  const rows = pricingBlock(blocks, asker)?.rows ?? [];
  if (!blocks || !isDeepStrictEqual(structuredClone(rows), structuredClone(before))) return blocks;
  return withPricing({ blocks }, posted.rows ?? [], String(posted['oppId'] ?? ''), posted.id, asker, madeAt).blocks;
}

/** Whoever asks again sends all numbers anew: what they asked before is answered with it. */
async function markHandled({ store, now }: App, zone: Zone, at: string): Promise<void> {
  const open = requests([zone], now());
  const whose = ({ ref, name }: PricingRequest): string => ref || name;
  const asked = open.find((one) => one.at === at);
  const earlier = open.filter((one) => asked && one.at < at && whose(one) === whose(asked));
  const handled = Object.fromEntries([at, ...earlier.map((one) => one.at)].map((time) => [time, true]));
  await store.patch('prospect_room', zone.id, { quoteHandled: { ...zone.quoteHandled, ...handled } });
}

async function answerRequest(
  app: App,
  { roomId, at, oppId, email }: NonNullable<typeof postQuote.sent>,
): Promise<NonNullable<typeof postQuote.answer>> {
  const asked = (await app.use(quoteRequests)()).find((one) => one.roomId === roomId && one.at === at);
  if (!asked) throw new Refusal('That request has already been answered.');
  const act = app.store.get('prospect_room', roomId)?.activity?.find((one) => one?.at === at && one.kind === 'quote');
  if (await answeredThere(app, roomId, act, ''))
    throw new Refusal(
      'A partner asked this on the connected page, and the customer would read a price that is posted here. Write to the partner, then close this without posting.',
    );
  const isMailed = email && asked.ref !== '';
  const { v, oldQuote } = await post(app, roomId, oppId, { ref: asked.ref, told: isMailed ? [asked.email] : [] });
  await markHandled(app, zoneOf(app, roomId), at);
  if (!isMailed) return { ok: true, v, oldQuote };
  const headline = 'Your pricing is in your zone';
  const message = 'I’ve put the pricing that you asked for on your page. You can read it there, and ask me anything about it.';
  const mailed = await app.api(sendUpdate, { id: roomId, refs: [asked.ref], headline, message });
  return { ok: true, v, oldQuote, ...(!mailed.ok && { mailError: mailed.error }) };
}

const text = z.string();

export const quotes: ServerFeature = {
  services: [provide(quoteRequests, makeOpenRequests)],
  routes: [
    answer(pricingRequests, {}, async (_, app) => {
      const open = await app.use(quoteRequests)();
      const list = open.map(async (one) => ({ ...one, ago: ago(one.at, app.now()), opps: await dealsOf(app, one) }));
      return { ok: true, list: await Promise.all(list) };
    }),
    answer(postQuote, { roomId: text, at: text, oppId: text, email: z.boolean() }, (sent, app) =>
      // In turn, so that two presses post and mail once.
      app.use(turns)(`quote ${sent.roomId} ${sent.at}`, () => answerRequest(app, sent)),
    ),
    answer(closeRequest, { roomId: text, at: text }, async ({ roomId, at }, app) => {
      await markHandled(app, zoneOf(app, roomId), at);
      return { ok: true };
    }),
    answer(quoteZones, { oppId: text }, async ({ oppId }, app) => {
      const deal = app.store.get('opportunity', oppId);
      if (!deal) return { ok: true, zones: [] };
      const rooted = await app.store.findAny('prospect_room', { entityId: [deal.id, accountOfDeal(deal)].filter(Boolean) });
      const tied = await app.store.find('prospect_room', { quoteDeal: deal.id });
      return { ok: true, zones: zonesFor([...new Map([...rooted, ...tied].map((zone) => [zone.id, zone])).values()], deal) };
    }),
    answer(
      updateQuote,
      { oppId: text, roomId: text, version: z.union([text, z.number()]).optional(), notify: z.boolean().optional() },
      async ({ oppId, roomId, version, notify }, app) => ({
        ok: true,
        ...(await post(app, roomId, oppId, { version, quiet: notify === false })),
      }),
    ),
  ],
  tables: { indexed: { prospect_room: ['quoteDeal'] } },
  zones: {
    beforePublish(publication, { basedOn = '' }, app) {
      const { payload, fields } = publication;
      publication.atTurn = () => {
        const stored = app.store.get('prospect_room', fields.id ?? '');
        const posted = stored?.quotePosted;
        fields.quoteDeal = pricedFor({ quoteDeal: posted && stored.quoteDeal }, pricingBlock(payload.blocks));
        for (const one of posted ? [posted, ...(posted.others ?? [])] : []) {
          const shown = pricingBlock(stored?.content?.blocks, one.asker);
          if (!shown || basedOn >= one.at) continue;
          // Several may have been put there since.
          const { before } = one.earlier?.find(({ at }) => at > basedOn) ?? one;
          payload.blocks = keepQuote(payload.blocks, shown, before, one) ?? [];
          fields.rawBlocks = keepQuote(fields.rawBlocks, shown, before, one);
        }
      };
    },
  },
};
