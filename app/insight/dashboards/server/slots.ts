import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { readFeed } from '#core/server/feeds.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { filterInSteps } from '#core/server/pause.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { isOpen, stageName } from '#book/deals/shared/stages.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { recentReads } from '#day/home/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { inboxLists } from '#mail/mailbox/server/door.ts';
import { workAccounts } from '#mail/mailbox/shared/mailbox-side.ts';
import { stageWeights } from '#team/dashboard/server/door.ts';
import {
  billsBrief,
  dealForecast,
  latestMail,
  mortgageRates,
  readSlots,
  setSlots,
  siteVisits,
  slotCount,
  slotData,
  slotFeed,
  slotHtml,
  slotsId,
  slotValue,
  unreadMail,
  type SlotMap,
  type SlotWidget,
} from '../shared/slots.ts';
import { isStat, statValue } from './stats.ts';

function slotsOf({ store }: App): SlotMap {
  return (store.get('entity_def', slotsId)?.['slots'] as SlotMap | undefined) ?? {};
}

/** Puts widgets into the slots that are named, and leaves all else in the record as it is. */
export async function fillSlots(app: App, changes: SlotMap): Promise<SlotMap> {
  const slots = { ...slotsOf(app), ...changes };
  for (const [index, widget] of Object.entries(slots)) if (!widget) delete slots[index];
  await app.store.put('entity_def', { ...(app.store.get('entity_def', slotsId) as AnyRecord | null), id: slotsId, slots });
  return slots;
}

async function forecast({ store, use }: App): Promise<{ ok: true; value: number; open: number }> {
  const all = await store.findLiteSoon('opportunity', ['stage', 'amount', 'companyId', '_pendingConfirm']);
  const open = await filterInSteps(all, ({ stage, _pendingConfirm }) => !_pendingConfirm && isOpen({ stage: String(stage ?? '') }));
  const deals = await use(wall)._wallFilter('opportunity', open);
  const weights = use(stageWeights)();
  const weightOf = (stage: unknown): number => weights[stageName({ stage }).toLowerCase()] ?? 0;
  const value = deals.reduce((sum, { stage, amount }) => sum + ((readAmount(amount) ?? 0) * weightOf(stage)) / 100, 0);
  return { ok: true, value: Math.round(value), open: deals.length };
}

async function newestMail(app: App, max: number): Promise<{ id: string; from: string; subject: string; at: string }[]> {
  const lists = app.use(inboxLists);
  const newest: { tbl: 'email' | 'email_send'; id: string; at: string }[] = [];
  for (const mail of await lists.mails(workAccounts(app.loadConfig()))) {
    if (mail.dir === 'in' && !mail.gone && !mail.drf) newest.push(mail);
    if (newest.length >= max) break;
  }
  const rows = await Promise.all(newest.map(async ({ tbl, id }) => (await lists._thLiteRows(tbl, [id]))[0]));
  return newest.map(({ id, at }, index) => {
    const { from, fromAddr, subject } = (rows[index] ?? {}) as { from?: unknown; fromAddr?: unknown; subject?: unknown };
    return { id, at, from: String(from || fromAddr || ''), subject: String(subject ?? '') };
  });
}

const mostBytes = 1_000_000;
const mostShown = 20;

function textAt(json: unknown, at: string): string {
  const found = at
    .split('.')
    .filter(Boolean)
    .reduce<unknown>(
      (inner, name) => (Object(inner) === inner && Object.hasOwn(inner as object, name) ? (inner as AnyRecord)[name] : undefined),
      json,
    );
  if (found === undefined || found === null) return JSON.stringify(json).slice(0, mostShown);
  return typeof found === 'object' ? JSON.stringify(found).slice(0, mostShown) : String(found);
}

async function valueAt(app: App, url: string, at: string): Promise<string> {
  const reply = await app.fetch('A figure on the dashboard', url, { outside: true, signal: AbortSignal.timeout(10_000) });
  if (!reply.ok) throw new Error(`The address answered with HTTP ${reply.status}.`);
  return textAt(JSON.parse(new TextDecoder().decode(await bodyUpTo(reply, mostBytes))), at);
}

/** It runs in an origin of its own and may load from the web; the app, which is no `https:` address, is out of its reach. */
const apart = "default-src https: data: blob: 'unsafe-inline' 'unsafe-eval'; form-action 'none'; base-uri 'none'; sandbox allow-scripts";

function pastedPage(content: string): Reply {
  const headers = { 'content-type': 'text/html; charset=utf-8', 'content-security-policy': apart, 'cache-control': 'no-store' };
  return new Reply(200, headers, `<!doctype html><meta charset="utf-8"><style>body{margin:8px;font:13px system-ui}</style>${content}`);
}

const widget = z.looseObject({ type: z.string().min(1) }) as unknown as z.ZodType<SlotWidget>;
const index = z.string().refine((text) => /^\d+$/.test(text) && Number(text) < slotCount, 'There are twelve slots, 0 to 11.');
const count = (usual: number): z.ZodType<number | undefined> => z.coerce.number().int().min(1).max(50).catch(usual).optional();

export const slotRoutes: Answered[] = [
  answer(readSlots, {}, (_sent, app) => {
    const sources = { mortgage_rates: mortgageRates, bills: billsBrief, site_visits: siteVisits };
    const absent = Object.entries(sources).flatMap(([kind, source]) => (app.answers(source) ? [] : kind));
    return { ok: true, slots: slotsOf(app), absent };
  }),
  answer(setSlots, { slots: z.record(index, z.union([widget, z.null(), z.literal(false)])) }, async ({ slots }, app) => ({
    ok: true,
    slots: await fillSlots(app, slots),
  })),
  answer(slotData, { q: z.string() }, async ({ q }, app) =>
    isStat(q) ? { ok: true, value: await statValue(app, q) } : refuse(404, `There is no figure named "${q}".`),
  ),
  answer(slotFeed, { url: z.string().trim().min(1), max: count(5) }, ({ url, max = 5 }, app) =>
    app
      .use(recentReads)(`slot ${url}`, () => readFeed(app, 'A feed on the dashboard', url))
      .then(
        (items) => ({ ok: true, items: items.slice(0, max).map(({ title, url: link }) => ({ title, link })) }) as const,
        (error) => refuse(502, reasonOf(error)),
      ),
  ),
  answer(slotValue, { url: z.url(), at: z.string().optional() }, ({ url, at = '' }, app) =>
    valueAt(app, url, at).then(
      (text) => ({ ok: true, text }) as const,
      (error) => refuse(502, reasonOf(error)),
    ),
  ),
  answer(slotHtml, { slot: z.coerce.number() }, ({ slot }, app) => {
    const held = slotsOf(app)[String(slot)];
    return held && held.type === 'html' ? pastedPage(String(held['htmlContent'] ?? '')) : refuse(404, 'This slot holds no HTML.');
  }),
  answer(latestMail, { max: count(4) }, async ({ max = 4 }, app) => ({ ok: true, mails: await newestMail(app, max) })),
  answer(unreadMail, {}, async (_sent, app) => {
    const waiting = (await app.use(inboxLists).buckets(workAccounts(app.loadConfig())))
      .filter(({ unread }) => unread > 0)
      .toSorted((a, b) => b.unread - a.unread);
    const total = waiting.reduce((sum, { unread }) => sum + unread, 0);
    return { ok: true, total, buckets: waiting.slice(0, 7).map(({ name, unread }) => ({ name, unread })) };
  }),
  answer(dealForecast, {}, (_sent, app) => forecast(app)),
];
