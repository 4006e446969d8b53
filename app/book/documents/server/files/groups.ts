import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { wall } from '#mail/filing/server/door.ts';
import { isSide, showsIn } from '#mail/filing/shared/sides.ts';
import { mailFiling } from '#mail/mailbox/server/door.ts';
import { bare } from '#mail/inbox/shared/turns/threads.ts';
import { _mailHappened, directionOf, otherAddress, type AnyMail, type MailTable } from '#mail/mailbox/shared/message.ts';
import { orgShelf, ownerOf, type ListedDocument, type Owner } from '../../shared/document.ts';
import { countFile, type FileSum, noFiles } from '../../shared/file-sum.ts';
import { shelfKey, unmatchedKey, type FileEntry, type FileGroup, type GroupHead } from '../../shared/files.ts';
import { recordOf } from '../vault/tree.ts';
import { collect, documentEntry } from './entries.ts';
import { foldersOf } from './folders.ts';

/** A group with what its files are together. */
export interface SummedGroup extends FileGroup {
  sum: FileSum;
}

export const mailTables = ['email', 'email_send'] as const;

const documentFields = [
  'entityType',
  'entityId',
  'companyId',
  'filename',
  'name',
  'mimeType',
  'size',
  'uploadedAt',
  'createdAt',
  'docCategory',
  'docCategorySetBy',
  'emailId',
  'emailIdx',
];
const mailFields = [
  'attMeta',
  'messageId',
  'companyId',
  'contactId',
  'contactEmail',
  'from',
  'to',
  'cc',
  'addr',
  'subject',
  'dir',
  'direction',
  'kind',
  'status',
  'sentAt',
  'date',
  'at',
  'createdAt',
  'deletedAt',
  'accountEmail',
];

/** A projection gives null for a field that the record hasn't. */
const present = <Row>(row: object): Row => Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as Row;

/** The ids of the mails that have files, told without a look at any mail's body. */
export async function mailsWithFiles({ store }: App, table: MailTable): Promise<string[]> {
  const ids: string[] = [];
  await eachInSteps(await store.findLiteSoon(table, ['attMeta']), ({ id, attMeta }) => void (attMeta && ids.push(id)));
  return ids;
}

type Head = Omit<GroupHead, 'count' | 'latest'> & { entry?: Partial<FileEntry> };
const unmatched: Head = { key: unmatchedKey, name: 'Unmatched' };

/** The group that a record's files stand in: its account's, when it has one. */
function headFor(app: App, owner: Owner): Head {
  const { entityType, entityId } = owner;
  if (entityType === orgShelf.entityType) return { key: shelfKey, name: 'Org resources', isOrg: true };
  const record = recordOf(app, owner) ?? (entityType === 'company' ? app.store.get(tableName('partner'), entityId) : null);
  if (!record || record['deleted']) return unmatched;
  const named = displayName(entityType, record) || firstText(record, 'address') || entityId;
  // It bears its account's name, and stands beside that.
  const name = entityType === 'shared_room' ? `${named} (shared)` : named;
  if (entityType === 'folder')
    return { key: `f:${entityId}`, name, isFolder: true, folderKind: record['kind'] === 'expense' ? 'expense' : 'plain' };
  if (entityType === 'company' || entityType === 'partner') {
    const account = { companyId: entityId, coUrl: firstText(record, 'companyUrl', 'url', 'website') };
    return { key: `c:${entityId}`, name, ...account, entry: { ...account, company: name } };
  }
  const accountId = firstText(record, 'companyId', 'partnerId');
  const account = accountId ? headFor(app, { entityType: 'company', entityId: accountId }) : unmatched;
  if (account !== unmatched) return account;
  return { key: `r:${entityType}:${entityId}`, name, entry: { group: 'record', recordType: entityType, recordId: entityId, record: name } };
}

async function readGroups(app: App): Promise<Map<string, SummedGroup>> {
  const { store } = app;
  const groups = new Map<string, SummedGroup>();
  const heads = new Map<string, Head>();

  function add(owner: Owner, file?: FileEntry): void {
    const known = `${owner.entityType}:${owner.entityId}`;
    const { entry, ...head } = heads.get(known) ?? heads.set(known, headFor(app, owner)).get(known)!;
    const group = groups.get(head.key) ?? groups.set(head.key, { ...head, count: 0, latest: '', files: [], sum: noFiles() }).get(head.key)!;
    if (!file) return;
    group.count = group.files.push({ ...file, ...entry });
    if (file.at > group.latest) group.latest = file.at;
    countFile(group.sum, file);
  }

  add(orgShelf);
  for (const { id } of foldersOf(app)) add({ entityType: 'folder', entityId: id });

  const unlisted = new Map<string, ListedDocument>();
  const byMail = new Map<string, ListedDocument[]>();
  await eachInSteps(await store.findLiteSoon('document', documentFields), (row) => {
    const document = present<ListedDocument>(row);
    unlisted.set(document.id, document);
    if (document.emailId) byMail.set(document.emailId, [...(byMail.get(document.emailId) ?? []), document]);
  });

  const filing = app.use(mailFiling);
  const context = await filing._mailCtxCached(app.loadConfig());
  function ownerOfMail(mail: AnyMail, table: MailTable): Owner {
    const companyId = mail.companyId || filing._mailResolveCompanyMemo(mail, directionOf(mail, table), context);
    if (companyId) return { entityType: 'company', entityId: companyId };
    return {
      entityType: 'contact',
      entityId: mail.contactId || (context.ctByEmail.get(otherAddress(mail)) ?? context.ctByAltEmail.get(otherAddress(mail)))?.id || '',
    };
  }

  const sends = new Map<string, string>();
  await eachInSteps(await mailsWithFiles(app, 'email_send'), (id) => {
    const [row] = store.findLiteIds('email_send', ['messageId', 'status', 'syncedFromInstall'], [id]);
    // Of a mail that another computer sent, only the mailbox has the files.
    if (row?.['messageId'] && !row['syncedFromInstall'] && _mailHappened(present(row))) sends.set(bare(String(row['messageId'])), id);
  });
  /** The mailbox keeps a copy of what the app sent. What was filed from that counts as filed from the mail. */
  function isCopy({ id, messageId }: AnyMail): boolean {
    const sent = sends.get(bare(messageId ?? ''));
    // The copy may have its files in another order, so their names tell them.
    const filed = (byMail.get(id) ?? []).map(({ emailIdx: _index, ...document }) => document);
    if (sent && filed.length) byMail.set(sent, [...(byMail.get(sent) ?? []), ...filed]);
    return sent !== undefined;
  }

  for (const table of mailTables) {
    await eachInSteps(await mailsWithFiles(app, table), (id) => {
      const [row] = store.findLiteIds(table, mailFields, [id]);
      if (!row || row['deletedAt']) return;
      const mail: AnyMail = { ...present<AnyMail>(row), attMeta: JSON.parse(String(row['attMeta'] ?? '[]')) };
      if (table === 'email' ? directionOf(mail, table) === 'out' && isCopy(mail) : mail.kind === 'user_draft' && !_mailHappened(mail))
        return;
      for (const file of collect(app, mail, table, byMail.get(id) ?? [])) {
        const document = unlisted.get(file.docId ?? '');
        if (document) unlisted.delete(document.id);
        if (document) add(ownerOf(document), file);
        else if (!(file.gone || file.docId)) add(ownerOfMail(mail, table), { ...file, mailbox: mail.accountEmail ?? '' });
      }
    });
  }
  await eachInSteps(unlisted.values(), (document) => add(ownerOf(document), documentEntry(app, document)));
  return groups;
}

/** Every file that the app holds, by the key of its group. Shared by all who ask: change none. */
export const allFiles: Service<() => Promise<ReadonlyMap<string, SummedGroup>>> = service('all files in their groups');

/** The groups as a mode may see them: an account is on a side, and what was filed nowhere on that of its mailbox. */
export async function filesInMode(app: App, mode: string | undefined, key?: string): Promise<SummedGroup[]> {
  const groups = await app.use(allFiles)();
  const asked = key === undefined ? [...groups.values()] : [groups.get(key) ?? []].flat();
  if (!isSide(mode)) return asked;
  const [sideOf, showsMail] = [await app.use(wall)._wallSideMap(), await app.use(wall).mailOf(mode)];
  const shown: SummedGroup[] = [];
  await eachInSteps(asked, (group) => {
    if (group.companyId) return void (showsIn(sideOf(group.companyId), mode) && shown.push(group));
    const files = group.files.filter(({ mailbox: accountEmail }) => !accountEmail || showsMail({ accountEmail }, 'in'));
    if (files.length === group.files.length) return void shown.push(group);
    const sum = noFiles();
    for (const file of files) countFile(sum, file);
    if (files.length) shown.push({ ...group, files, sum, count: files.length, latest: sum.latest });
  });
  return shown;
}

/** Changes whenever the groups may be others. */
export function filesVersion({ store }: App): string {
  const tables = ['document', 'folder', 'company', 'partner', 'contact', 'lead', 'opportunity', 'email_rule', ...mailTables].map(tableName);
  return tables.map((table) => store.tableVersion(table)).join();
}

export function makeAllFiles(app: App): () => Promise<ReadonlyMap<string, SummedGroup>> {
  return keptBy(
    app,
    'files in their groups',
    () => filesVersion(app),
    () => readGroups(app),
  );
}
