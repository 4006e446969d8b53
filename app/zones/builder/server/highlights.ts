// Writes and keeps the lines of a zone's banner. They go onto the page with its next publish.
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { phrase } from '#core/shared/phrase.ts';
import { ai } from '#ai/models/server/door.ts';
import { answerList } from '#ai/models/shared/answer-object.ts';
import { nameOf, orgShelf } from '#book/documents/shared/document.ts';
import { briefIdOf } from '#day/briefs/shared/account-brief.ts';
import { accountOf } from '#zones/hub/server/door.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { customerZone, isOrg, resName } from '../shared/ask/rules.ts';
import {
  cleanLines,
  highlightsStatus,
  mostLines,
  needsOf,
  saveHighlights,
  shownLines,
  writeHighlights,
  type BannerState,
  type Line,
} from '../shared/highlights.ts';
import { customerRules } from './ai-fill.ts';
import { productInfo } from './product.ts';

const most = { documents: 12, characters: 6000 };

function zoneOf({ store }: App, id: string): Zone {
  const zone = store.get('prospect_room', id);
  if (!zone) throw new Refusal('zone not found');
  return zone;
}

export function bannerOf(app: App, id: string): BannerState {
  const zone = zoneOf(app, id);
  const eligible = customerZone(zone);
  const { on = false, items = [] } = zone.highlights ?? {};
  const shown = shownLines(zone.highlights);
  return { ok: true, eligible, on, items, needsPublish: eligible && !isDeepStrictEqual(shown, zone.content?.highlights ?? []) };
}

/** The resources that the zone answers from, else the whole shelf of the organization. */
async function resourcesFor({ store }: App, { askDocs = [] }: Zone): Promise<{ name: string; text: string }[]> {
  const ticked = askDocs.flatMap((id) => store.get('document', id) ?? []).filter(isOrg);
  const shelf = ticked.length ? ticked : await store.find('document', { entityType: orgShelf.entityType, entityId: orgShelf.entityId });
  return shelf
    .filter(({ extractedText }) => extractedText?.trim())
    .slice(0, most.documents)
    .map((document) => ({ name: resName(nameOf(document)), text: (document.extractedText ?? '').slice(0, most.characters) }));
}

export async function proposeHighlights(app: App, id: string): Promise<NonNullable<typeof writeHighlights.answer>> {
  const zone = zoneOf(app, id);
  if (!customerZone(zone)) throw new Refusal('Highlights are for customer zones.');
  const companyId = accountOf(app, zone)?.id ?? '';
  const [resources, brief] = [await resourcesFor(app, zone), app.store.get('account_brief', briefIdOf(companyId))];
  const [needs, product] = [brief ? needsOf({ ...brief }) : '', productInfo(app)];
  if (!resources.length && !product)
    throw new Refusal('There is nothing to write from yet. Add resources to your organization’s shelf, or describe your product.');
  const system = [
    `You write the banner of a page for a customer: up to ${mostLines} short lines on what the product does for them, the strongest first.`,
    'Answer with JSON alone: {"items": [{"title": at most 7 words, "line": one sentence of at most 200 characters, "source": the exact name of the resource that it comes from, "more": up to 4 further points of at most 160 characters}]}.',
    'Claim only what a resource says. Tie it to what they are trying to do where that is given.',
    ...customerRules(app),
  ].join('\n');
  const prompt = [
    phrase('=== WHAT WE SELL ===\n', product),
    ...resources.map(({ name, text }) => `=== RESOURCE: ${name} ===\n${text}`),
    phrase('=== THE CUSTOMER ===\n', needs),
  ]
    .filter(Boolean)
    .join('\n\n');
  const about = { feature: 'zone highlights', entityType: 'company', entityId: companyId };
  const said = await app.use(ai)._aiGen({ ...about, task: 'draft', kind: 'json', maxTokens: 1500, system, prompt });
  if (!said.ok) throw new Refusal(said.error);
  const names = resources.map(({ name }) => name);
  const proposed = cleanLines(answerList(said.text), names);
  if (!proposed.length) throw new Refusal('The AI’s answer held no line that could be used. Try again.');
  return { ok: true, proposed, from: { docs: resources.length, needs: needs !== '', customer: zone.entityName ?? '' } };
}

export async function keepHighlights(app: App, id: string, items: readonly Partial<Line>[], on: boolean): Promise<BannerState> {
  if (!customerZone(zoneOf(app, id))) throw new Refusal('Highlights are for customer zones.');
  await app.store.patch('prospect_room', id, { highlights: { on, items: cleanLines(items) } });
  return bannerOf(app, id);
}

export function showHighlights(payload: ZonePayload, zone: Zone | null | undefined): void {
  const lines = zone && customerZone(zone) ? shownLines(zone.highlights) : [];
  payload.highlights = lines.length ? lines : undefined;
}

const id = z.string();
const line = z.looseObject({}) as unknown as z.ZodType<Partial<Line>>;

export const answerHighlights: Answered[] = [
  answer(highlightsStatus, { id }, (sent, app) => bannerOf(app, sent.id)),
  answer(writeHighlights, { id }, (sent, app) => proposeHighlights(app, sent.id)),
  answer(saveHighlights, { id, items: z.array(line), on: z.boolean() }, (sent, app) => keepHighlights(app, sent.id, sent.items, sent.on)),
];
