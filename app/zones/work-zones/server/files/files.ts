// The files of a Work Zone: what its owner may tick, and what reaches its page.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Document } from '#book/documents/shared/document.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { clean } from '#day/briefs/shared/doc-digest.ts';
import { zoneDefaults } from '#zones/defaults/server/door.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { applies, shareIdOf } from '../../shared/files/account-share.ts';
import type { Which } from '../../shared/files/chat.ts';
import { accountOf, allowed, groupFor, isMail, isOrg, pageRow, SHOW_MAX } from '../../shared/files/files.ts';
import { withoutMoneyIn } from '../../shared/partner-rules.ts';
import { amountOf } from '../../shared/rules.ts';
import { workZones, type Composing } from '../door.ts';

/** Own ticks, and what accounts and the organization give to all zones. */
const mostShown = 40;

/** The names of a page's accounts, by their ids. */
export type Names = ReadonlyMap<string, string>;

export async function namesOf(app: App, zone: WorkZone): Promise<Names> {
  return new Map((await app.use(workZones).accountsOf(zone)).map(({ cid, name }) => [cid, name]));
}

/** What reaches a page from elsewhere: the organization's choice for every zone, and the files that its accounts give. */
export function accountDocs({ store, use }: App, zone: WorkZone, which: Which, cids: Iterable<string>): string[] {
  const own = [...cids].flatMap((cid) => applies(store.get('account_share', shareIdOf(cid)), which, zone));
  return [...new Set([...use(zoneDefaults).forZone(zone, which), ...own])];
}

/** These documents, as far as they may be on this page. */
export async function read({ store }: App, ids: Iterable<string>, names: Names, most: number): Promise<Document[]> {
  const found: Document[] = [];
  for (const id of new Set(ids)) {
    if (found.length === most) break;
    await pause();
    const document = store.get('document', id);
    if (document && allowed(document, [...names.keys()])) found.push(document);
  }
  return found;
}

export interface Choice {
  doc: Document;
  group: string;
}
/** Every document that may be ticked for a page. The table is told apart by a few fields; texts are read when asked for. */
export async function choices({ store }: App, names: Names): Promise<Choice[]> {
  const rows = await store.findLiteSoon('document', ['entityType', 'entityId', 'companyId']);
  const cids = new Set(names.keys());
  const near = rows.filter((row) => isOrg(row as Partial<Document>) || accountOf(row as Partial<Document>, cids));
  const documents = store.findLeanIds(
    'document',
    near.map(({ id }) => id),
  );
  return documents.filter((doc) => !doc.wzHide && !isMail(doc)).map((doc) => ({ doc, group: groupFor(doc, names) }));
}

export const fileThere = async (app: App, id: string): Promise<boolean> => (await app.use(documentFiling).pathOf(id)) !== null;

export async function setShown(app: App, zone: WorkZone, ids: readonly string[]): Promise<void> {
  const showDocs = (await read(app, ids, await namesOf(app, zone), SHOW_MAX)).map(({ id }) => id);
  if (showDocs.join('\n') !== (zone.showDocs ?? []).join('\n'))
    await app.use(workZones).change(zone, () => ({ showDocs, showDocsAt: new Date(app.now()).toISOString() }));
}

/** On a partner's page no file tells an amount either. */
export function moneyRule({ forPartner, accounts }: Composing): <Value>(value: Value) => Value {
  const known = forPartner ? accounts.flatMap(({ facts }) => facts.opps.map(amountOf)).filter(Boolean) : [];
  return (value) => (forPartner ? withoutMoneyIn(value, known) : value);
}

export async function showFiles(page: Composing, app: App): Promise<void> {
  const { accounts, work } = page;
  const zone = page.zone as WorkZone;
  const names = new Map(accounts.map(({ cid, name }) => [cid, name]));
  const shown = await read(app, [...(zone.showDocs ?? []), ...accountDocs(app, zone, 'show', names.keys())], names, mostShown);
  const tidy = moneyRule(page);
  if (shown.length) work.sharedDocs = shown.map((doc) => tidy(pageRow(doc, clean, names)));
}
