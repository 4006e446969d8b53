// The chat on a customer's page: what it answers from, and how it and the business case get onto the page.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { nameOf, orgShelf, type Document } from '#book/documents/shared/document.ts';
import { categoryOf } from '#book/documents/shared/document-category.ts';
import { guessProduct, items } from '#zones/campaigns/shared/items.ts';
import type { Publication } from '#zones/hub/server/door.ts';
import type { AskBundle } from '#zones/hub/shared/extras.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { AskStatus, Shelf, ShelfRow } from '../../shared/ask/routes.ts';
import {
  allowed,
  chunks,
  customerZone,
  groupOf,
  GROUP,
  isAccountFile,
  isOrg,
  lengthOf,
  RES_ALL,
  RES_MAX_DOCS,
  RES_MAX_PIECES,
  RES_PER_DOC,
  resName,
  type Piece,
} from '../../shared/ask/rules.ts';
import { caseKit, openPart } from './business-case.ts';
import { ctxFor, docKey, documentPieces, surroundings, type AskContext, type Surroundings } from './context.ts';

const mostRows = 300;
const longestGroup = 60;
/** What the page itself says may take as much room as this. */
const mostOfPage = 60_000;

function zoneOf({ store }: App, id: string): Zone {
  const zone = store.get('prospect_room', id);
  if (!zone) throw new Refusal('zone not found');
  return zone;
}

function customersZone(app: App, id: string, otherwise: string): Zone {
  const zone = zoneOf(app, id);
  if (!customerZone(zone)) throw new Refusal(otherwise);
  return zone;
}

/** The page's own words, as every reader sees them. */
function pagePieces(content: ZonePayload): Piece[] {
  const found: Piece[] = [];
  let room = mostOfPage;
  for (const { title, source } of items({ content: openPart(content) })) {
    // A heading is no file name.
    const pieces = chunks('page', source).map(({ x }) => ({ t: title, x }));
    const short = !pieces.length && source.trim() ? [{ t: title, x: source.trim() }] : pieces;
    room -= lengthOf(short);
    if (room < 0) break;
    found.push(...short);
  }
  return found;
}

/** Null when there is nothing to answer from. */
function bundle(payload: ZonePayload, { pieces, seller, company, product, productInfo }: AskContext): AskBundle | null {
  const know = [...pagePieces(payload), ...pieces];
  if (!know.length) return null;
  return { name: `${company || 'zovira'} assistant`, seller, company, product, productInfo, know };
}

function withProduct<Context extends Surroundings>(context: Context, payload: ZonePayload): Context {
  if (context.product) return context;
  const guessed = guessProduct({ title: payload.title, content: openPart(payload) }, context.products);
  return { ...context, product: context.products.find(({ id, name }) => guessed && (id || name) === guessed)?.name ?? '' };
}

export async function onPublish(publication: Publication, app: App): Promise<void> {
  const { payload, fields } = publication;
  if (!customerZone(fields)) return;
  const zone = app.store.get('prospect_room', fields.id ?? '');
  const [asks, hasCase] = [zone?.askOn === true, zone?.caseOn === true];
  const context = zone && (asks || hasCase) ? withProduct(await ctxFor(app, zone), payload) : undefined;
  payload.caseKit = context && hasCase ? caseKit(payload, context) : undefined;
  const answers = context && asks ? bundle(payload, context) : null;
  publication.ask = answers;
  payload.ask = answers && context ? { on: true, name: answers.name, k: docKey(context.documents.map(({ id }) => id)) } : undefined;
}

/** A preview shows both, and has no use for what the chat would answer from. */
export async function onPreview(payload: ZonePayload, zone: Zone, app: App): Promise<void> {
  if (!customerZone(zone)) return;
  if (zone.askOn) payload.ask = { on: true };
  if (zone.caseOn) payload.caseKit = caseKit(payload, withProduct(await surroundings(app, zone), payload));
}

export async function status(app: App, id: string): Promise<AskStatus> {
  const zone = zoneOf(app, id);
  const eligible = customerZone(zone);
  const content = zone.content ?? {};
  const context = eligible ? await ctxFor(app, zone) : undefined;
  const page = context ? pagePieces(content) : [];
  const documents = context?.documents ?? [];
  const [on, caseOn, live] = [zone.askOn === true, zone.caseOn === true, content.ask?.on === true];
  const caseAvail = context !== undefined && caseKit(content, withProduct(context, content)) !== undefined;
  const namesOf = (matches: (one: (typeof documents)[number]) => boolean): string[] =>
    documents.filter(matches).map(({ filename }) => resName(filename));
  return {
    ok: true,
    eligible,
    on,
    live,
    needsPublish: eligible && (on !== live || (live && content.ask?.k !== docKey(documents.map((one) => one.id)))),
    sections: [...new Set(page.map(({ t }) => t))],
    chars: lengthOf(page) + lengthOf(context?.pieces ?? []),
    hasProductInfo: Boolean(context?.productInfo),
    docsTicked: eligible ? (zone.askDocs?.length ?? 0) : 0,
    docs: documents.map(({ id: docId, filename, chars, pieces, account }) => ({
      id: docId,
      name: resName(filename),
      chars,
      pieces: pieces.length,
      account,
    })),
    docsUnread: namesOf(({ pieces }) => !pieces.length),
    docsOver: namesOf((one) => one.pieces.length > 0 && !context?.ids.includes(one.id)),
    caseOn,
    caseAvail,
    caseKit: caseAvail,
    caseNeedsPublish: eligible && (caseOn && caseAvail) !== Boolean(content.caseKit),
  };
}

const forCustomers = 'Ask the zone is for customer zones.';
const isoNow = (app: App): string => new Date(app.now()).toISOString();

export async function set(app: App, id: string, askOn: boolean): Promise<AskStatus> {
  customersZone(app, id, forCustomers);
  await app.store.patch('prospect_room', id, { askOn, askSetAt: isoNow(app) });
  return status(app, id);
}

export async function setCase(app: App, id: string, caseOn: boolean): Promise<AskStatus> {
  customersZone(app, id, 'The business case is for customer zones.');
  await app.store.patch('prospect_room', id, { caseOn, caseSetAt: isoNow(app) });
  return status(app, id);
}

export async function setDocs(app: App, id: string, ids: readonly string[]): Promise<AskStatus> {
  const zone = customersZone(app, id, forCustomers);
  const askDocs = [...new Set(ids)].slice(0, RES_MAX_DOCS).filter((docId) => {
    const document = app.store.get('document', docId);
    return document && allowed(document, { ...zone, entityType: zone.entityType || 'company' });
  });
  await app.store.patch('prospect_room', id, { askDocs, askDocsAt: isoNow(app) });
  return status(app, id);
}

/** Gives the group as it is kept; undefined for a document that is not the organization's. */
export async function setGroup({ store }: App, docId: string, given: string): Promise<string | undefined> {
  const document = store.get('document', docId);
  if (!document || !isOrg(document)) return undefined;
  const group = given.trim().slice(0, longestGroup);
  await store.patch('document', docId, { shelfGroup: group || undefined });
  return group;
}

/** What the user's latest zone answers from. An account's file is never suggested for another. */
async function suggestion({ store }: App, but: string, shelf: readonly Document[]): Promise<string[]> {
  const zones = (await store.findLiteSoon('prospect_room', ['askDocsAt'])).filter((zone) => zone.id !== but && zone.askDocsAt);
  const latestFirst = zones.toSorted((a, b) => String(b.askDocsAt).localeCompare(String(a.askDocsAt)));
  for (const { id } of latestFirst) {
    const { askDocs = [] } = store.get('prospect_room', id) ?? {};
    if (askDocs.length) return askDocs.filter((docId) => shelf.some((document) => document.id === docId));
  }
  return [];
}

/** Without an id the organization's shelf alone, for a zone that is still to come. */
export async function docsFor(app: App, id: string = ''): Promise<Shelf> {
  const zone = id ? zoneOf(app, id) : undefined;
  const { entityId = '' } = zone ?? {};
  const subject = { entityType: zone?.entityType || 'company', entityId };
  const [shelf, filed] = await Promise.all([
    app.store.find('document', { entityType: orgShelf.entityType, entityId: orgShelf.entityId }),
    entityId ? app.store.findAny('document', { entityId: [entityId], companyId: [entityId] }) : [],
  ]);
  const own = filed.filter((document) => isAccountFile(document, subject));
  const isTicked = ({ id: docId }: Document): boolean => zone?.askDocs?.includes(docId) === true;
  const byName = [...shelf, ...own].sort((a, b) => nameOf(a).localeCompare(nameOf(b)));
  // Saving the list would untick what is not on it.
  const listed = new Set([...new Set([...byName.filter(isTicked), ...byName])].slice(0, mostRows));
  const docs: ShelfRow[] = [];
  await eachInSteps(
    byName.filter((document) => listed.has(document)),
    (document) => {
      const pieces = app.use(documentPieces)(document);
      const place = groupOf({ ...document, docCategory: categoryOf(document) });
      docs.push({
        id: document.id,
        filename: nameOf(document),
        chars: document.textLength ?? document.extractedText?.trim().length ?? 0,
        pieces: pieces.length,
        on: isTicked(document),
        at: document.uploadedAt || document.createdAt || '',
        ...(isOrg(document) ? { group: place.group, ownGroup: place.own } : { group: GROUP, ownGroup: false, account: true }),
      });
    },
  );
  const groups = [...new Set(docs.filter(({ account }) => !account).map(({ group }) => group))].sort((a, b) => a.localeCompare(b));
  return {
    ok: true,
    max: RES_MAX_DOCS,
    budget: RES_ALL,
    perDoc: RES_PER_DOC,
    maxPieces: RES_MAX_PIECES,
    suggest: zone?.askDocs ? [] : await suggestion(app, id, shelf),
    groups: [...groups, ...(own.length ? [GROUP] : [])],
    docs,
  };
}
