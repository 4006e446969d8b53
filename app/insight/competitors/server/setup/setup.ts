/** What there is to read about a competitor, and how it comes onto its profile. */
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { domOf } from '#core/shared/domain.ts';
import { isTableName, newId, tableName, type TableName } from '#core/shared/records.ts';
import { _aiMode } from '#ai/models/shared/routing.ts';
import { chosenProvider, isManaged, keyOf, lacksAi } from '#ai/models/shared/vendors.ts';
import { _oppCompetitionText } from '#book/deals/shared/competition.ts';
import { customTypes } from '#book/records/server/door.ts';
import { compose, documentFiling, fileName, normUrl, webReader } from '#book/documents/server/door.ts';
import { nameOf, saveText, type Document } from '#book/documents/shared/document.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import type { Capability } from '#book/records/shared/type-definition.ts';
import { textSearch } from '#book/search/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { closeTo, firmsIn, genericName, nameKey, nameLike } from '../../shared/company-name.ts';
import { type Competitor, COMPETITOR_KNOWLEDGE } from '../../shared/competitor.ts';
import type { CompetitorRow, Overview, Sources, WebStatus } from '../../shared/setup.ts';
import { dealRows } from '../deals.ts';
import { _compTypes, names } from '../known.ts';

const KEYS = Object.keys(COMPETITOR_KNOWLEDGE);
const most = { name: 80, suggestions: 12, files: 25, searched: 200, text: 200_000, attached: 50 };

const counted = ['status', 'dealsFaced', 'dealsWon', 'dealsLost', 'winRate', 'researchedDate', 'researchSources'];

/** The first competitor brings the type with it: without one it has no page, and no deal or note is ever matched with it. */
async function ensureType(app: App): Promise<void> {
  if (_compTypes(app).length) return;
  const own = {
    type: 'competitor',
    label: 'Competitors',
    labelSingular: 'Competitor',
    icon: 'swords',
    fields: ['name', ...KEYS, ...counted],
    // What is gathered about it shows on its page: deals among the related records.
    capabilities: ['related_records', 'notes', 'documents'] as Capability[],
  };
  const fieldTypes = { website: 'url', status: 'pill', winRate: 'percent', researchedDate: 'date' };
  const createdAt = new Date(app.now()).toISOString();
  await app.use(customTypes).change((types) => void types.set(own.type, { ...own, fieldTypes, createdAt }));
}

const typesOf = (app: App): TableName[] => {
  const types = _compTypes(app);
  return types.length ? types : [tableName('competitor')];
};

function webStatus({ loadConfig }: App): WebStatus {
  const config = loadConfig();
  const provider = chosenProvider(config);
  if (provider !== 'anthropic' && provider !== 'openai')
    return { can: false, why: `Web research runs on Anthropic or OpenAI; Settings has ${provider || 'no AI provider'}.` };
  if (_aiMode(config) === 'local') return { can: false, why: 'AI is kept on this computer, so it can’t search the web.' };
  const hasKey = Boolean(keyOf(config, provider)) || (isManaged(config) && !lacksAi(config));
  return hasKey ? { can: true, why: '' } : { can: false, why: 'Web research needs an AI key — add one in Settings.' };
}

const filledCount = (record: Competitor): number => KEYS.filter((key) => firstText(record, key)).length;

function rowOf(type: TableName, record: Competitor): CompetitorRow {
  const [name, website, researchedDate] = ['name', 'website', 'researchedDate'].map((key) => firstText(record, key)) as [
    string,
    string,
    string,
  ];
  return { type, id: record.id, name: name || '(no name)', website, filled: filledCount(record), of: KEYS.length, researchedDate };
}

/** A record of a competitor type; fails with the caller's own sentences. */
function competitorOf(app: App, type: TableName, id: string, gone: string, wrongType = gone): Competitor {
  if (!typesOf(app).includes(type)) throw new Error(wrongType);
  const record = app.store.get(type, id) as Competitor | null;
  if (!record) throw new Error(gone);
  return record;
}

/** Names that deals and notes mention and that are not on file, the most frequent first. */
async function suggestions(app: App, onFile: readonly string[]): Promise<Overview['suggest']> {
  const found = new Map<string, Overview['suggest'][number]>();
  const known = new Set(onFile.map(nameKey));
  function offer(given: string, from: string): void {
    const name = given.replace(/^[\s,;:-]+|[\s,;:.-]+$/g, '');
    const key = nameKey(name);
    if (!key || !nameLike(name) || known.has(key) || genericName(name) || onFile.some((one) => closeTo(one, name))) return;
    const one = found.get(key) ?? { name, from: [], n: 0 };
    found.set(key, { ...one, from: [...new Set([...one.from, from])], n: one.n + 1 });
  }
  const isErrand = await app.use(wall).errands();
  await eachInSteps(await dealRows(app), (row) => {
    const told = _oppCompetitionText(row);
    if (told && !isErrand(row)) for (const name of firmsIn(told)) offer(name, 'your deals');
  });
  for (const { kind, payload } of await app.store.find('automation_pending', { status: 'pending' }))
    if (kind === 'competitor_new') offer(String(payload?.['name'] ?? ''), 'a mention waiting for you');
  return [...found.values()].toSorted((a, b) => b.n - a.n).slice(0, most.suggestions);
}

export async function overview(app: App): Promise<Omit<Overview, 'ok'>> {
  const types = typesOf(app);
  const records = types.flatMap((type) => app.store.getAll(type).map((record) => [type, record as Competitor] as const));
  const filed = await app.store.findAny('document', { entityId: records.map(([, { id }]) => id) });
  const competitors = records.map(([type, record]) => ({
    ...rowOf(type, record),
    researchSources: Number(record.researchSources) || 0,
    dealsFaced: Number(record.dealsFaced) || 0,
    docs: filed.filter(({ entityType, entityId }) => entityType === type && entityId === record.id).length,
  }));
  competitors.sort((a, b) => a.filled - b.filled || a.name.localeCompare(b.name));
  const suggest = await suggestions(
    app,
    records.map(([, { name = '' }]) => name),
  );
  return { types, competitors, suggest, web: webStatus(app), keys: KEYS };
}

export async function add(
  app: App,
  given: { name: string; type?: string | undefined; website?: string | undefined },
): Promise<{ type: TableName; id: string; name: string; existed: boolean }> {
  const name = given.name.trim().slice(0, most.name).trim();
  if (name.length < 2) throw new Error('Give it a name.');
  if (genericName(name)) throw new Error(`“${name}” is not a company name.`);
  await ensureType(app);
  const types = typesOf(app);
  const type = types.find((one) => one === given.type) ?? types[0]!;
  const known = app.store.findLite(type, ['name']).find((row) => nameKey(firstText(row, 'name')) === nameKey(name));
  if (known) return { type, id: known.id, name: firstText(known, 'name'), existed: true };
  const site = normUrl(given.website ?? '');
  // Who knows of none may say "N/A" or "unknown".
  const website = domOf(site).includes('.') ? site : '';
  const record = { id: newId('comp-'), name, ...(website && { website }) };
  const saved = await askSelf(app, saveRecord, { type, record });
  const id = 'record' in saved ? saved.record.id : record.id;
  app.log(`[competitors] added "${name}" ${type} ${id}`);
  return { type, id, name, existed: false };
}

/** The pages that tell most of a firm; whether a site has them shows when they are read. */
function pagesFor(website: string): Sources['pages'] {
  const home = URL.parse(normUrl(website));
  if (!home) return [];
  const page = (path: string, why: string): Sources['pages'][number] => ({ url: new URL(path, home.origin).href, why });
  return [
    { url: home.href, why: 'What they sell, and to whom' },
    page('/pricing', 'What it costs'),
    page('/product', 'What it does'),
    page('/customers', 'Who uses it'),
    page('/about', 'Who they are'),
  ];
}

/** Files that name it; the index finds them, and whole words decide. */
async function filesNaming(app: App, name: string, own: ReadonlySet<string>): Promise<Sources['yourFiles']> {
  if (name.length < 3) return [];
  const words = name.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const hits = words.length ? await app.use(textSearch).idsHolding(words, ['document'], most.searched) : [];
  const isNamed = names(name);
  const isErrand = await app.use(wall).errands();
  return app.store
    .findLeanIds('document', hits)
    .filter((document) => !own.has(document.id) && !/^(?:image|video|audio)\//.test(document.mimeType ?? '') && !isErrand(document))
    .map((document) => ({ document, inName: isNamed(nameOf(document).replaceAll('_', ' ')) }))
    .filter(({ document, inName }) => inName || isNamed((document.extractedText ?? '').slice(0, most.text)))
    .slice(0, most.files)
    .map(({ document, inName }) => {
      const { id, entityType = '', entityId = '' } = document;
      const owner = isTableName(entityType) && app.store.get(entityType, entityId);
      const ownerName = owner ? displayName(entityType, owner) : '';
      return { id, filename: nameOf(document), on: `${entityType} ${entityId}`.trim(), ownerName, inName };
    });
}

export async function sources(app: App, type: TableName, id: string): Promise<Omit<Sources, 'ok'>> {
  const record = competitorOf(app, type, id, 'That competitor is not on file any more.', 'Not a competitor type.');
  const { store } = app;
  const linked = new Set(store.getLinked(id));
  const filed = (await store.find('document', { entityId: id })).filter(({ entityType }) => entityType === type);
  const own = new Map<string, Document>(
    [...filed, ...store.findLeanIds('document', [...linked])].map((document) => [document.id, document]),
  );
  const notes = new Set([
    ...store.findLeanIds('note', [...linked]).map((note) => note.id),
    ...(await store.find('note', { entityId: id })).map((note) => note.id),
  ]);
  return {
    competitor: rowOf(type, record),
    docs: [...own.values()].map((document) => ({
      id: document.id,
      filename: nameOf(document),
      linked: document.entityId !== id,
      read: Boolean(document.textExtractedAt),
      from: document.web?.url ?? '',
    })),
    yourFiles: await filesNaming(app, record.name?.trim() ?? '', new Set(own.keys())),
    notes: notes.size,
    pages: pagesFor(firstText(record, 'website')),
    web: webStatus(app),
  };
}

export async function readPage(
  app: App,
  type: TableName,
  id: string,
  address: string,
): Promise<{ title: string; url: string; chars: number }> {
  competitorOf(app, type, id, 'That competitor is not on file.');
  const url = normUrl(address);
  if (!url) throw new Error('That is not a web address.');
  const page = await app.use(webReader).page(url);
  if ('error' in page) throw new Error(page.error);
  const readAt = new Date(app.now()).toISOString();
  const text = compose(page, [page], readAt);
  const web = { url: page.url, title: page.title, pages: [{ url: page.url }], mode: 'each' as const, stamp: '', readAt };
  // A page that is read again takes the place of what it said before, and none of a resource that holds several.
  const known = (await app.store.find('document', { entityType: type, entityId: id })).find(
    ({ web: from }) => from?.url === page.url && from.pages.length === 1,
  );
  if (known && (await app.use(documentFiling).pathOf(known.id))) {
    await askSelf(app, saveText, { id: known.id, text });
    await app.store.patch('document', known.id, { web });
  } else {
    const document = { entityType: type, entityId: id, filename: fileName(page), mimeType: 'text/markdown' };
    await app.use(documentFiling).file(document, Buffer.from(text), { web, source: 'web' });
  }
  return { title: page.title, url: page.url, chars: text.length };
}

export async function attach(app: App, type: TableName, id: string, docIds: readonly string[]): Promise<number> {
  competitorOf(app, type, id, 'That competitor is not on file.');
  const known = docIds.slice(0, most.attached).filter((docId) => app.store.get('document', docId));
  for (const docId of known) await app.store.link(id, docId);
  return known.length;
}
