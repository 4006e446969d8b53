import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** An expense folder adds up the receipts that are put in it. */
export type FolderKind = 'plain' | 'expense';

/** A folder of the user's own, which holds documents as an account does. */
export interface Folder extends BaseRecord {
  name: string;
  kind: FolderKind;
  source?: string;
  deleted?: boolean;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    folder: Folder;
  }
}

export const listFolders: Route<object, { ok: true; folders: Folder[] }> = route('GET', '/api/folders');
export const createFolder: Route<{ name: string; kind?: FolderKind }, { ok: true; id: string; folder: Folder }> = route(
  'POST',
  '/api/folders',
);
/** `warnings` name the files that could not be brought along on disk. */
export const updateFolder: Route<{ id: string; name: string; kind: FolderKind }, { ok: true; warnings: string[] }> = route(
  'POST',
  '/api/folder/update',
);
/** Its files are kept, among the unmatched ones. */
export const deleteFolder: Route<{ id: string }, { ok: true; keptFiles: number }> = route('POST', '/api/folder/delete');
