import { homedir } from 'node:os';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { insideFolder } from '#core/server/inside-folder.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import type { Document } from '../../shared/document.ts';

/** The folder of this install's files. */
export const filesFolder = ({ loadConfig, dataDir }: App): string => loadConfig().scriptDir || dataDir;
export const ownDocuments = (app: App): string => join(filesFolder(app), 'documents');

/** Where documents may lie: records also come from colleagues, and must not name any other file of this computer. */
function documentFolders(app: App): string[] {
  const root = app.loadConfig().vaultRoot?.trim() || '~/zovira';
  return [ownDocuments(app), root.startsWith('~') ? join(homedir(), root.slice(1)) : root];
}

async function pathOf(app: App, { absPath, vaultPath, relPath }: Document): Promise<string | null> {
  const named = [absPath, vaultPath, relPath && join(filesFolder(app), relPath)].flatMap((path) => path || []);
  for (const folder of documentFolders(app)) {
    for (const path of named) {
      const found = await insideFolder(folder, path);
      if (found) return found;
    }
  }
  return null;
}

export interface StoredFile {
  document: Document;
  path: string;
  name: string;
}

/** A document with its file, or the refusal of one that is gone. */
export async function findFile(app: App, id: string): Promise<StoredFile | Reply> {
  const document = app.store.get('document', id);
  if (!document) return refuse(404, 'This document was deleted.');
  const path = await pathOf(app, document);
  return path
    ? { document, path, name: document.filename || document.name || 'file' }
    : refuse(404, 'The file of this document is no longer on this computer.');
}
