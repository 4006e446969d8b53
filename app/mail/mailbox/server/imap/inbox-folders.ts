import type { ImapFlow } from 'imapflow';
import type { App } from '#core/server/app.ts';
import type { InboxFolder } from '../../shared/config.ts';
import { _imapListFolders, isUserFolder } from './folders.ts';

const mostFolders = 12;

/** The user's own folders in the mailbox, each with the inbox folder that mirrors it; makes those that are missing. */
export async function inboxFoldersFor(app: App, client: ImapFlow): Promise<{ folder: string; inboxFolder: string }[]> {
  const listed = (await _imapListFolders(client)).filter(isUserFolder).slice(0, mostFolders);
  const folders = listed.map(({ path }) => ({ folder: path, name: nameOf(path) }));
  const names = new Map(folders.map(({ name }) => [name.toLowerCase(), name]));
  const mirrors = (config: { inboxFolders?: InboxFolder[] }): Map<string, InboxFolder> =>
    new Map((config.inboxFolders ?? []).filter(({ synced }) => synced).map((folder) => [folder.name.toLowerCase(), folder]));
  let known = mirrors(app.loadConfig());
  if ([...names.keys()].some((name) => !known.has(name))) {
    known = mirrors(await app.saveConfig(({ inboxFolders = [] }) => ({ inboxFolders: withMirrors(inboxFolders, names) })));
  }
  return folders.map(({ folder, name }) => ({ folder, inboxFolder: known.get(name.toLowerCase())?.id ?? '' }));
}

/** The last part of a path, however the server divides it. */
function nameOf(path: string): string {
  return path
    .replace(/^.*[/.](?=.)/s, '')
    .trim()
    .slice(0, 40);
}

function withMirrors(folders: InboxFolder[], names: ReadonlyMap<string, string>): InboxFolder[] {
  const taken = new Set(folders.map(({ name }) => name.toLowerCase()));
  const missing = [...names].filter(([key]) => !taken.has(key)).map(([, name]) => ({ id: folderId(), name, synced: true }));
  return [...folders.map((folder) => (names.has(folder.name.toLowerCase()) ? { ...folder, synced: true } : folder)), ...missing];
}

function folderId(): string {
  return `fld_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 5).padEnd(3, '0')}`;
}
