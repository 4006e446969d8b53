// What the model writes for a series from the zone, and from the seller's notes where the owner reads each mail first.
import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { ai } from '#ai/models/server/door.ts';
import type { AiCall } from '#ai/models/shared/call.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { briefIdOf } from '#day/briefs/shared/account-brief.ts';
import { zoneMaterial } from '#zones/hub/server/door.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { Campaign, LensKey, Pair } from '../shared/campaign.ts';
import { plainLead, type ZoneItem } from '../shared/items.ts';
import { LENSES } from '../shared/plan.ts';
import { highlightRows, keyOf, pairsPrompt, parsePairs, promptFor, sourceOf, tidy, type Asked } from './words.ts';
import { accountOf, sectionsFor, type World } from './world.ts';

/** What the model wrote for a series, kept so that the same question is asked once. Changed in place. */
export type Texts = Pick<Campaign, 'id' | 'mode' | 'productName' | 'industry' | 'sums' | 'sumKeys' | 'fit' | 'needs' | 'pairs'>;
const textFields = ['sums', 'sumKeys', 'fit', 'needs', 'pairs'] as const;

export function textsOf({ id, mode, productName, industry, sums, sumKeys, fit, needs, pairs }: Campaign): Texts {
  const written = { sums, fit, ...(sumKeys && { sumKeys }), ...(needs && { needs }), ...(pairs && { pairs }) };
  return { id, mode, productName, industry, ...structuredClone(written) };
}
export function keepTexts(campaign: Campaign, texts: Texts): void {
  for (const field of textFields) Object.assign(campaign, { [field]: texts[field] });
}

const most = { summary: 240, sections: 24, section: 1500 };
const leastNotes = 80;

/** The model's answer; an empty text when there is none. A failed call is logged. */
async function askAi(app: App, what: string, zone: Zone, call: AiCall): Promise<string> {
  if (!app.use(ai)._aiReady()) return '';
  const said = await app.use(ai)._aiGen({
    task: 'draft',
    toOthers: true,
    feature: 'zone series',
    entityType: zone.entityType || 'company',
    entityId: zone.entityId ?? '',
    ...call,
  });
  if (said.ok) return said.text;
  app.log(`[campaign] ${what}: ${said.error}`);
  return '';
}

export const plainSummary = ({ source }: ZoneItem): string => plainLead(source, most.summary);

/** A summary of each section that everybody may read. What the model summarised is asked again only once the section has changed. */
export async function summarise(app: App, texts: Texts, zone: Zone): Promise<void> {
  const sections = sectionsFor(zone).filter(({ source }) => source.trim());
  const isKnown = ({ key, source }: ZoneItem): boolean => texts.sumKeys?.[key] === keyOf(source) && texts.sums[key] !== undefined;
  const long = sections.filter(({ source }) => source.length > most.summary);
  const fresh = long.filter((item) => !isKnown(item)).slice(0, most.sections);
  const system =
    'You summarise sections of a page for a business buyer, each in one factual sentence of at most 35 words, with nothing that its text does not say.';
  const prompt = [
    'Answer with JSON alone: an object that gives each key its summary.',
    ...fresh.map(({ key, title, source }) => `\n[${key}] ${title}\n${source.slice(0, most.section)}`),
  ].join('\n');
  const said = fresh.length
    ? await askAi(app, 'sums', zone, { task: 'summarize', kind: 'json', maxTokens: 80 * fresh.length, system, prompt })
    : '';
  const told = answerObject(said) ?? {};
  const written = new Map<string, string>();
  for (const item of long) {
    const summary = isKnown(item) ? texts.sums[item.key] : told[item.key];
    if (typeof summary === 'string' && summary.trim()) written.set(item.key, summary.trim().slice(0, most.summary * 1.5));
  }
  texts.sums = Object.fromEntries(sections.map((item) => [item.key, written.get(item.key) ?? plainSummary(item)]));
  texts.sumKeys = Object.fromEntries(long.flatMap(({ key, source }) => (written.has(key) ? [[key, keyOf(source)]] : [])));
}

const pageText = ({ sums }: Texts): string => Object.values(sums).join(' ');
const readerOf = (lens: LensKey): string => `a ${LENSES[lens].label.toLowerCase()} reader`;

/** Why the product fits one kind of reader, written once for all of that kind. */
export async function fitFor(app: App, texts: Texts, { productInfo }: World, zone: Zone, lens: LensKey): Promise<string> {
  const { productName, industry } = texts;
  const key = `${lens}|${keyOf(`v2|${productName}|${industry}`)}`;
  const known = texts.fit[key];
  if (known) return known;
  if (!productName || !app.use(ai)._aiReady()) return '';
  const prompt = [
    `Write two or three sentences (at most 70 words) to ${readerOf(lens)}${phrase(' at a ', industry, ' business')} on why ${productName} is relevant to them. Frame it around ${LENSES[lens].frame}.`,
    'Use only the facts below. No invented numbers or customer names, no promised results (more sales, higher productivity) the facts do not state, no filler words (seamless, robust, powerful, ultimately), no greeting, no sign-off, no exclamation marks. Write as "I" / "we", the seller.',
    '',
    `PRODUCT: ${productName}`,
    ...(productInfo ? [`ABOUT IT: ${productInfo.slice(0, 1500)}`] : []),
    `ON THE PAGE: ${pageText(texts).slice(0, 1500)}`,
  ].join('\n');
  const system = 'You write short, specific, factual sales copy for business buyers.';
  const said = tidy(await askAi(app, 'fit', zone, { system, prompt, maxTokens: 220 }), 600);
  // A model that was out of reach is asked again with the next writing.
  if (said) texts.fit[key] = said;
  return said;
}

/** What only the notes hold; empty unless the owner reads each mail before it goes. */
export async function notesFor({ store, use }: App, { mode, productName }: Texts, zone: Zone): Promise<string> {
  const companyId = accountOf(zone);
  if (mode !== 'approve' || !productName || !companyId) return '';
  const calls = await use(zoneMaterial)._roomEntityCalls('company', companyId);
  const source = sourceOf({ brief: store.get('account_brief', briefIdOf(companyId)), calls });
  return source.length < leastNotes ? '' : source;
}

function asked(
  { productName }: Texts,
  { senderCompany, theirCompany, productInfo }: World,
  page: string,
  source: string,
): Omit<Asked, 'reader'> {
  return { seller: senderCompany, their: theirCompany, product: productName, productInfo, page, source };
}

export async function needsFor(app: App, texts: Texts, world: World, zone: Zone, lens: LensKey, source: string): Promise<string> {
  if (!source) return '';
  const key = keyOf(`${source}|${texts.productName}`);
  if (texts.needs?.key !== key) texts.needs = { key, by: {} };
  const known = texts.needs.by[lens];
  if (known !== undefined) return known;
  const said = await askAi(app, 'needs', zone, promptFor({ ...asked(texts, world, pageText(texts), source), reader: readerOf(lens) }));
  return said ? (texts.needs.by[lens] = tidy(said)) : '';
}

/** The banner was written for this customer and stands on their page, so it comes before anything from the notes. */
export async function pairsFor(
  app: App,
  texts: Texts,
  world: World,
  zone: Zone,
  source: string,
): Promise<{ rows: Pair[]; notes: boolean }> {
  const highlights = highlightRows(zone.highlights);
  if (highlights.length || !source) return { rows: highlights, notes: false };
  const key = keyOf(`${source}|${texts.productName}|${keyOf(JSON.stringify(highlights))}`);
  if (texts.pairs?.key !== key) {
    const said = await askAi(app, 'pairs', zone, pairsPrompt({ ...asked(texts, world, pageText(texts), source), reader: '', highlights }));
    if (!said) return { rows: [], notes: false };
    texts.pairs = { key, rows: parsePairs(said), at: new Date(app.now()).toISOString() };
  }
  const { rows } = texts.pairs;
  return { rows, notes: rows.length > 0 };
}
