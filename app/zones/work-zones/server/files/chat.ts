// The chat of a Work Zone's page: what it answers from travels with the page, so that it answers while this app is closed.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { ownName } from '#core/shared/self.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { categoryOf } from '#book/documents/shared/document-category.ts';
import { nameOf } from '#book/documents/shared/document.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { extOf } from '#day/briefs/shared/doc-digest.ts';
import { docKey, documentPieces } from '#zones/builder/server/door.ts';
import {
  chosen,
  groupOf,
  lengthOf,
  RES_ALL as SHELF_ALL,
  RES_MAX_DOCS,
  RES_MAX_PIECES as SHELF_PIECES,
  RES_PER_DOC,
  resName,
  type Piece,
} from '#zones/builder/shared/ask/rules.ts';
import type { Publication } from '#zones/hub/server/door.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { ChatStatus, Picker, PickerRow, Which } from '../../shared/files/chat.ts';
import { isOrg, SHOW_MAX } from '../../shared/files/files.ts';
import { day } from '../../shared/sections/lines.ts';
import { workZones, type Composed, type Composing } from '../door.ts';
import { accountDocs, choices, fileThere, moneyRule, namesOf, read, setShown, type Names } from './files.ts';
import { knowWork } from './know-work.ts';

const CHAT_PER_DAY = 100;
const mostRows = 400;
/** Report 9 before report 10. */
const byName = new Intl.Collator(undefined, { numeric: true });
const isoNow = (app: App): string => new Date(app.now()).toISOString();

interface Ticked {
  id: string;
  filename: string;
  chars: number;
  pieces: Piece[];
  /** Changes with its text. */
  stamp: string;
}

/** The page's own ticks come first, then what reaches it from elsewhere. */
async function ticked(app: App, zone: WorkZone, names: Names): Promise<Ticked[]> {
  const ids = [...new Set([...(zone.askDocs ?? []), ...accountDocs(app, zone, 'ask', names.keys())])].slice(0, RES_MAX_DOCS);
  return (await read(app, ids, names, RES_MAX_DOCS)).map((document) => {
    const pieces = app.use(documentPieces)(document);
    const chars = Math.min(RES_PER_DOC, document.extractedText?.trim().length ?? 0);
    return { id: document.id, filename: nameOf(document), chars, pieces, stamp: `${document.id} ${document.textExtractedAt} ${chars}` };
  });
}

/** A page whose chat would answer from something else goes up anew, though it looks the same. */
export async function noteChat(page: Composing, app: App): Promise<void> {
  const zone = page.zone as WorkZone;
  // The page is behind until it went up after its ticks changed, even where they come to the same.
  if (zone.showDocsAt) page.stamps.push(zone.showDocsAt);
  if (!zone.askOn) return;
  const documents = await ticked(app, zone, new Map(page.accounts.map(({ cid, name }) => [cid, name])));
  page.stamps.push('chat', ...documents.map(({ stamp }) => stamp));
}

export async function onPublish(publication: Publication, page: Composed, app: App): Promise<void> {
  const { payload } = publication;
  const zone = app.use(workZones).get(page.zone.id);
  // Nothing takes away what an earlier publish left with the service.
  publication.ask = null;
  delete payload.ask;
  if (!zone?.askOn) return;
  const documents = await ticked(app, zone, new Map(page.accounts.map(({ cid, name }) => [cid, name])));
  const tidy = moneyRule(page);
  const shelf = chosen(documents).pieces.map(({ t, x }) => ({ t, x: tidy(x), g: '' }));
  const know = [...(await knowWork(payload)).pieces, ...shelf];
  if (!know.length) return;
  const config = app.loadConfig();
  const seller = ownName(config).slice(0, 80);
  const company = firstText(config, 'myCompany', 'orgName', 'companyName').slice(0, 80);
  publication.ask = { on: true, chat: true, name: 'zovira assistant', seller, company, perDay: CHAT_PER_DAY, know };
  payload.ask = { on: true, chat: true, owner: firstNameOf(seller) || seller, k: docKey(documents.map(({ id }) => id)) };
}

function zoneOf(app: App, id: string): WorkZone {
  const zone = app.use(workZones).get(id);
  if (!zone) throw new Refusal('Work Zone not found');
  return zone;
}

export async function status(app: App, id: string): Promise<ChatStatus> {
  const zone = zoneOf(app, id);
  const room = app.store.get('prospect_room', zone.roomId ?? '');
  const published = Boolean(room?.roomToken) && !zone.unpublishedAt;
  const { content = {}, publishedAt = '' } = room ?? {};
  const names = await namesOf(app, zone);
  const documents = await ticked(app, zone, names);
  const [page, shelf] = [await knowWork(content), chosen(documents)];
  const [on, live] = [zone.askOn === true, published && content.ask?.on === true && content.ask.chat === true];
  const changed = on && live && content.ask?.k !== docKey(documents.map((one) => one.id));
  const showChanged = (zone.showDocsAt ?? '') > publishedAt;
  const left = documents.filter((one) => !shelf.ids.includes(one.id));
  const named = (list: readonly Ticked[]): string[] => list.map(({ filename }) => resName(filename));
  return {
    ok: true,
    on,
    live,
    needsPublish: on !== live || changed || showChanged,
    published,
    sections: page.sections,
    accounts: page.accounts,
    cut: page.cut,
    chars: page.chars + lengthOf(shelf.pieces),
    // A file that was deleted, or whose account left the page, counts no more.
    docsTicked: documents.filter((one) => zone.askDocs?.includes(one.id)).length,
    docs: documents.map(({ id: docId, filename, chars, pieces }) => ({ id: docId, name: resName(filename), chars, pieces: pieces.length })),
    docsUnread: named(left.filter(({ pieces }) => !pieces.length)),
    docsOver: named(left.filter(({ pieces }) => pieces.length)),
    showTicked: (await read(app, zone.showDocs ?? [], names, SHOW_MAX)).length,
    showLive: content.work?.sharedDocs?.length ?? 0,
    perDay: CHAT_PER_DAY,
  };
}

export async function set(app: App, id: string, askOn: boolean): Promise<ChatStatus> {
  await app.use(workZones).change(zoneOf(app, id), () => ({ askOn, askSetAt: isoNow(app) }));
  return status(app, id);
}

export async function docsFor(app: App, id: string, which: Which): Promise<Picker> {
  const zone = zoneOf(app, id);
  const on = new Set(which === 'show' ? zone.showDocs : zone.askDocs);
  const rows: PickerRow[] = [];
  const shelf = new Set<string>();
  await eachInSteps(await choices(app, await namesOf(app, zone)), async ({ doc, group: account }) => {
    const group = account || groupOf({ ...doc, docCategory: categoryOf(doc) }).group;
    if (!account) shelf.add(group);
    const filed = doc.uploadedAt || doc.createdAt || '';
    rows.push({
      id: doc.id,
      group,
      acct: !isOrg(doc),
      name: resName(nameOf(doc)),
      ext: extOf(nameOf(doc)),
      at: filed && day(filed),
      from: doc.source === 'inbox' || doc.emailId ? 'email' : doc.web?.url ? 'web' : 'upload',
      file: false,
      chars: Math.min(RES_PER_DOC, doc.textLength ?? doc.extractedText?.trim().length ?? 0),
      pieces: app.use(documentPieces)(doc).length,
      on: on.has(doc.id),
    });
  });
  const sortedRows = rows.sort((a, b) => byName.compare(a.name, b.name) || b.at.localeCompare(a.at));
  // What is ticked is listed in any case, or the next save would untick it.
  const docs = sortedRows.filter((row, at) => at < mostRows || row.on);
  const sorted = (names: Iterable<string>): string[] => [...new Set(names)].sort(byName.compare);
  return {
    ok: true,
    which,
    max: which === 'show' ? SHOW_MAX : RES_MAX_DOCS,
    budget: SHELF_ALL,
    perDoc: RES_PER_DOC,
    maxPieces: SHELF_PIECES,
    groups: [...sorted(docs.filter(({ acct }) => acct).map(({ group }) => group)), ...sorted(shelf)],
    docs: await Promise.all(docs.map(async (row) => ({ ...row, file: await fileThere(app, row.id) }))),
  };
}

export async function setDocs(app: App, id: string, ids: readonly string[], which: Which): Promise<ChatStatus> {
  const zone = zoneOf(app, id);
  if (which === 'show') await setShown(app, zone, ids);
  else {
    const kept = await read(app, [...new Set(ids)].slice(0, RES_MAX_DOCS), await namesOf(app, zone), RES_MAX_DOCS);
    await app.use(workZones).change(zone, () => ({ askDocs: kept.map((one) => one.id), askDocsAt: isoNow(app) }));
  }
  return status(app, id);
}
