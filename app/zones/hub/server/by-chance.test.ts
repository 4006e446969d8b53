// Whatever readers and the owner do to a page while lines are cut: in the end the page, the app and a colleague's window on it hold the same.
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { makeChance } from '../../../../tests/chaos/chance.ts';
import { retries } from '#core/server/retries.ts';
import { features } from '#features.server.ts';
import { updateQuote } from '#zones/quotes/shared/routes.ts';
import { pricingBlock } from '#zones/quotes/shared/rows.ts';
import type { Block } from '../shared/blocks.ts';
import type { ZonePayload } from '../shared/payload.ts';
import { answerQuestion, publishZone, pullZone, replyInZone, unpublishZone, type Zone } from '../shared/zone.ts';
import { rooms } from './door.ts';
import { publishTestZone } from './testing.ts';

const contacts = [{ id: 'Cont-1', name: 'Elin Berg', email: 'elin@marsvik.example' }];
const written: Block[] = [{ id: 'p', kind: 'pricing', title: 'Pricing', rows: [{ item: 'From', price: '$900' }] }];

test.each([0, 2, 4, 15])('a page that many change at once says the same to all of them (%i)', async (seed) => {
  const { below, pick } = makeChance(seed);
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  const { id, room, ref, ask } = await publishTestZone(ann, { contacts, blocks: written, rawBlocks: written });
  await ann.use(rooms)._roomFnCall(ann.loadConfig(), { op: 'roomGrant', room, toEmail: 'ben@quill.example' });
  await ben.store.put('prospect_room', { id: 'Window', roomToken: room, teamZone: true, sharedBy: 'ann@quill.example' } as Zone);

  const done: string[] = [];
  let cuts = false;
  const { fetch } = ann;
  ann.fetch = async (...sent) => {
    const answer = await fetch(...sent);
    if (cuts && below(3) === 0) throw new Error('The line was cut.');
    return answer;
  };

  const zone = (): Zone => ann.store.get('prospect_room', id)!;
  const open = () => ({ basedOn: zone().publishedAt, blocks: structuredClone(zone().rawBlocks) });
  const windows = [open(), open()];
  /** What may stand on the page: the last that was confirmed, and what was pressed since. */
  let [titles, prices] = [['The cold room'], ['$900']];
  const [said, answers, replies] = [new Map<string, object>(), new Map<string, string[]>(), new Set<string>()];
  const heard = new Set<string>();

  async function say(once: string): Promise<void> {
    const answer = await ask('roomDelta', { ref, dev: 'phone', once, ...said.get(once) }).catch(() => ({ ok: false }));
    if (answer.ok && below(4)) heard.add(once);
  }
  async function publish(title: string): Promise<void> {
    const window = pick(windows);
    const { ok } = await ann.api(publishZone, { entityId: 'Comp-1', title, contacts, ...window, rawBlocks: window.blocks });
    titles = ok ? [title] : [...titles, title];
    if (ok) Object.assign(window, open());
  }

  async function act(step: string): Promise<void> {
    const roll = below(100);
    const acts = zone().activity ?? [];
    if (roll < 30) {
      const kind = pick(['question', 'comment', 'form']);
      said.set(step, { kind, text: step, formTitle: step, fields: { Said: step } });
      done.push(`${step}: a reader sends a ${kind}`);
      return say(step);
    }
    if (roll < 40)
      return [...said.keys()].filter((once) => !heard.has(once)).reduce((before, once) => before.then(() => say(once)), wait());
    if (roll < 55) {
      const asked = acts.filter(({ kind }) => kind === 'question');
      if (!asked.length) return;
      const { at } = pick(asked);
      const { ok } = await ann.api(answerQuestion, { id, at, a: step });
      done.push(`${step}: answers ${at}: ${ok}`);
      answers.set(at, ok ? [step] : [...(answers.get(at) ?? ['']), step]);
    } else if (roll < 62) {
      const comments = acts.filter(({ kind }) => kind === 'comment');
      if (!comments.length) return;
      const { at } = pick(comments);
      for (let presses = 0; presses < 3 && !(await ann.api(replyInZone, { id, at, text: step })).ok;) presses += 1;
      replies.add(step);
      done.push(`${step}: replies to ${at}`);
    } else if (roll < 76) {
      await publish(step);
      done.push(`${step}: publishes: ${titles.join()}`);
    } else if (roll < 84) {
      const lines = [
        { productId: '', name: 'Logger', tier: '', unit: '', note: '', qty: 1, unitPrice: 100 + done.length, discountPct: 0, year: 0 },
      ];
      const proposals = [{ v: 1, at: new Date().toISOString(), opts: {}, termMonths: 0, lines }];
      await ann.store.put('opportunity', { id: 'Opp-1', name: 'Loggers', companyId: 'Comp-1', stage: 'Proposal', proposals });
      const price = `$${lines[0]!.unitPrice}`;
      const { ok } = await ann.api(updateQuote, { oppId: 'Opp-1', roomId: id, notify: false });
      prices = ok ? [price] : [...prices, price];
      done.push(`${step}: posts a quote: ${prices.join()}`);
    } else if (roll < 88) {
      await ann.api(unpublishZone, { id });
      done.push(`${step}: takes it down`);
    } else await Promise.all([ann.api(pullZone, { id }), ben.api(pullZone, { id: 'Window' })]);
  }

  for (let step = 0; step < 40; step += 1) {
    cuts = below(4) > 0;
    const some = (): Promise<unknown> => Promise.all(['a', 'b', 'c'].slice(below(3)).map((one) => act(`${step}${one}`)));
    await (below(12) ? some() : world.restartCloud(some));
  }
  cuts = false;
  const later = ann.now() + 7_200_000;
  ann.now = () => later;
  await publish('At last');
  while (heard.size < said.size) for (const once of said.keys()) if (!heard.has(once)) await say(once);
  await ann.use(retries).tryDue();
  for (const [app, of] of [
    [ann, id],
    [ben, 'Window'],
    [ann, id],
  ] as const)
    await app.api(pullZone, { id: of });

  const story = done.join('\n');
  const page = JSON.parse(world.cloud.db.prepare('SELECT payload FROM room_pages').pluck().get() as string) as ZonePayload;
  expect(page, story).toEqual(JSON.parse(JSON.stringify(zone().content)));
  expect(page.title).toBe('At last');
  expect(prices, story).toContain(pricingBlock(page.blocks)?.rows?.[0]?.price);
  for (const [at, given] of answers) expect(given, story).toContain(page.qa?.find((entry) => entry.at === at)?.a ?? '');
  for (const { activity = [] } of [zone(), ben.store.get('prospect_room', 'Window')!])
    expect(activity.flatMap(({ once = '' }) => (said.has(once) ? once : [])).toSorted(), story).toEqual([...said.keys()].toSorted());
  const posted = zone().activity!.flatMap(({ kind, text = '' }) => (kind === 'reply' ? text : []));
  expect(new Set(posted).size, story).toBe(posted.length);
});
