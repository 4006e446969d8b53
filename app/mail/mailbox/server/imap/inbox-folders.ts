import type { ImapFlow, ListResponse } from 'imapflow';
import type { App } from '#core/server/app.ts';
import type { InboxFolder } from '../../shared/config.ts';
import type { Places } from '../sync/place.ts';
import { _imapListFolders, isUserFolder } from './folders.ts';

const mostFolders = 12;

/** The user's own folders in the mailbox, each with the inbox folder that mirrors it; makes those that are missing. */
export async function inboxFoldersFor(
  app: App,
  client: ImapFlow,
  places: Places,
  account: string,
): Promise<{ folder: string; inboxFolder: string }[]> {
  const all = await _imapListFolders(client);
  const listed = all.filter(isUserFolder).slice(0, mostFolders);
  const folders = listed.map(({ path, delimiter }) => ({ folder: path, name: nameOf(path, delimiter) }));
  const names = new Map(folders.map(({ name }) => [name.toLowerCase(), name]));
  const mirrors = (config: { inboxFolders?: InboxFolder[] }): Map<string, InboxFolder> =>
    new Map((config.inboxFolders ?? []).filter(({ synced }) => synced).map((folder) => [mirrored(folder), folder]));
  let known = mirrors(app.loadConfig());
  if ([...names.keys()].some((name) => !known.has(name))) {
    const renamed = await renamedFolders(client, places, account, all, listed);
    known = mirrors(
      await app.saveConfig(({ inboxFolders = [] }) => ({
        inboxFolders: withMirrors(
          inboxFolders.map((folder) => follow(folder, renamed, names)),
          names,
        ),
      })),
    );
  }
  return folders.map(({ folder, name }) => ({ folder, inboxFolder: known.get(name.toLowerCase())?.id ?? '' }));
}

/** The last part of a path. Only what divides this server's paths ends a part: "Hale & Co. Ltd" is one name. */
function nameOf(path: string, delimiter: string): string {
  const parts = delimiter ? path.split(delimiter) : [path];
  return (parts.findLast(Boolean) ?? path).trim().slice(0, 40);
}

const mirrored = ({ mirrors, name }: InboxFolder): string => (mirrors ?? name).toLowerCase();

/** The new names of folders that were renamed in the mailbox, by their old ones: such a folder keeps the numbers of its messages. */
async function renamedFolders(
  client: ImapFlow,
  places: Places,
  account: string,
  all: ListResponse[],
  listed: ListResponse[],
): Promise<Map<string, string>> {
  const renamed = new Map<string, string>();
  let gone = places.folders(account).filter(({ folder, validity }) => validity && !all.some(({ path }) => path === folder));
  for (const { path, delimiter } of gone.length ? listed : []) {
    const status = !places.read(account, path) && (await client.status(path, { uidValidity: true, uidNext: true }));
    const before = status && gone.find(({ validity, next }) => String(status.uidValidity) === validity && next <= (status.uidNext ?? 0));
    if (!before) continue;
    renamed.set(nameOf(before.folder, delimiter).toLowerCase(), nameOf(path, delimiter));
    gone = gone.filter((one) => one !== before);
    places.forget(account, before.folder);
  }
  return renamed;
}

/** An inbox folder goes by the new name of the one that it mirrors, unless the user gave it another. */
function follow(folder: InboxFolder, renamed: ReadonlyMap<string, string>, names: ReadonlyMap<string, string>): InboxFolder {
  const name = folder.synced && !names.has(mirrored(folder)) && renamed.get(mirrored(folder));
  if (!name) return folder;
  return folder.mirrors ? { ...folder, mirrors: name } : { ...folder, name };
}

function withMirrors(folders: InboxFolder[], names: ReadonlyMap<string, string>): InboxFolder[] {
  const taken = new Set(folders.map(mirrored));
  const missing = [...names].filter(([key]) => !taken.has(key)).map(([, name]) => ({ id: folderId(), name, synced: true }));
  return [...folders.map((folder) => (names.has(mirrored(folder)) ? { ...folder, synced: true } : folder)), ...missing];
}

function folderId(): string {
  return `fld_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 5).padEnd(3, '0')}`;
}
