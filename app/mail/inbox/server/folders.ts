/** Folders hold mail and groups hold companies. Both lists lie in the configuration; deleting one lets go of what it held. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import type { InboxFolder } from '#mail/mailbox/shared/config.ts';
import { assignGroup, changeFolders, changeGroups, type ListChange } from '../shared/routes.ts';
import { changeMail, noAccount } from './mail.ts';

function changeShape(longest: number): z.ZodType<ListChange> {
  const [id, name] = [z.string(), z.string().trim().min(1).max(longest)];
  return z.discriminatedUnion('action', [
    z.object({ action: z.literal('create'), name }),
    z.object({ action: z.literal('rename'), id, name }),
    z.object({ action: z.literal('delete'), id }),
  ]);
}

/** A folder that mirrors one of the mailbox goes on to do so under any name. */
function withName<Item extends Named>(item: Item, name: string): Item {
  return { ...item, name, ...(item.synced && { mirrors: item.mirrors ?? item.name }) };
}

type Named = Pick<InboxFolder, 'id' | 'name' | 'synced' | 'mirrors'>;

/** A list after a change, or why it can't be made. */
function changed<Item extends Named>(list: Item[], change: ListChange, noun: string, make: (name: string) => Item): Item[] | Reply {
  const id = change.action === 'create' ? undefined : change.id;
  if (id !== undefined && !list.some((item) => item.id === id)) return refuse(404, `That ${noun} is not there any more.`);
  if (change.action === 'delete') return list.filter((item) => item.id !== id);
  const { name } = change;
  const twin = list.find((item) => item.id !== id && item.name.toLowerCase() === name.toLowerCase());
  if (twin) return refuse(409, `There is a ${noun} “${twin.name}” already.`);
  return id === undefined ? [...list, make(name)] : list.map((item) => (item.id === id ? withName(item, name) : item));
}

async function dropRules({ store }: App, field: 'folderId' | 'groupId', id: string): Promise<void> {
  for (const rule of store.getAll('email_rule')) if (rule[field] === id) await store.remove('email_rule', rule.id);
}

/** Gives the number of listed messages that left the folder. */
async function releaseMail(app: App, folderId: string): Promise<number> {
  await dropRules(app, 'folderId', folderId);
  const held = (await app.use(mailIndex).mails()).filter(({ folder }) => folder === folderId);
  await changeMail(
    app,
    held.map(({ id }) => id),
    ({ inboxFolder }) => inboxFolder === folderId && { inboxFolder: undefined },
  );
  return held.filter(({ bok }) => bok).length;
}

async function releaseCompanies(app: App, groupId: string): Promise<number> {
  await dropRules(app, 'groupId', groupId);
  let released = 0;
  for (const table of ['company', 'partner'] as const) {
    for (const { id } of await app.store.find(table, { inboxGroup: groupId })) {
      await app.store.patch(table, id, { inboxGroup: '', customerBucketAuto: false });
      released += 1;
      await pause();
    }
  }
  return released;
}

export const folderRoutes: Answered[] = [
  answer(changeFolders, changeShape(60), async (change, app) => {
    const folders = changed(app.loadConfig().inboxFolders ?? [], change, 'folder', (name) => ({ id: newId('fld_'), name }));
    if (folders instanceof Reply) return folders;
    await app.saveConfig({ inboxFolders: folders });
    if (change.action === 'delete') return { ok: true, folders, released: await releaseMail(app, change.id) };
    return { ok: true, folders, ...(change.action === 'create' && { folder: folders.at(-1)! }) };
  }),
  answer(changeGroups, changeShape(40), async (change, app) => {
    const { inboxGroups = [], inboxFolders: folders = [] } = app.loadConfig();
    const createdAt = new Date(app.now()).toISOString();
    const groups = changed(inboxGroups, change, 'group', (name) => ({ id: newId('grp-'), name, kind: 'entity', createdAt }));
    if (groups instanceof Reply) return groups;
    await app.saveConfig({ inboxGroups: groups });
    if (change.action === 'delete') return { ok: true, groups, folders, released: await releaseCompanies(app, change.id) };
    return { ok: true, groups, folders, ...(change.action === 'create' && { group: groups.at(-1)! }) };
  }),
  answer(assignGroup, { companyId: z.string(), groupId: z.string() }, async ({ companyId, groupId }, { store, loadConfig }) => {
    const account = accountWith(store, companyId);
    if (!account) return noAccount();
    if (groupId && !loadConfig().inboxGroups?.some(({ id }) => id === groupId)) return refuse(404, 'That group is not there any more.');
    // Placed by hand, it no longer follows the rule that keeps the customers' group.
    await store.patch(account.type, companyId, { inboxGroup: groupId, customerBucketAuto: false });
    return { ok: true };
  }),
];
