import { resolve } from 'node:path';
import type { App } from '#core/server/app.ts';
import { safeFileName } from '#core/server/file-names.ts';
import { fromHome } from '#core/server/home-folder.ts';
import { capital } from '#core/shared/capital.ts';
import { isTableName, tableName, type AnyRecord } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { orgShelf, type Owner } from '../../shared/document.ts';

const _VAULT_TYPE_FOLDERS = new Map([
  ['company', 'Companies'],
  ['contact', 'Contacts'],
  ['opportunity', 'Opportunities'],
  ['lead', 'Leads'],
  ['partner', 'Partners'],
  ['folder', 'Folders'],
  ['shared_room', 'Shared Accounts'],
  [orgShelf.entityType, 'Org Resources'],
]);

/** Any text as one part of a path; may be empty. */
export function _vaultSafe(text: string): string {
  return safeFileName(text);
}
const _vaultTitle = (text: string): string =>
  text
    .split(/[\s_]+/)
    .map(capital)
    .join(' ');
function _vaultPlural(word: string): string {
  if (/[^aeiou]y$/i.test(word)) return `${word.slice(0, -1)}ies`;
  return /(s|x|z|ch|sh)$/i.test(word) ? `${word}es` : `${word}s`;
}

export function _vaultRoot(app: App): string {
  return resolve(fromHome(app, app.loadConfig().vaultRoot?.trim() || '~/zovira'));
}

export function _vaultTypeFolder({ store, use }: App, type: string): string {
  const row = store.get(tableName('entity_def'), type) ?? {};
  const registered = use(customTypes).all().get(type);
  const titled = (text = ''): string => (text === type ? '' : _vaultSafe(_vaultTitle(text)));
  const plural = (text = ''): string => titled(text) && _vaultPlural(titled(text));
  return (
    _VAULT_TYPE_FOLDERS.get(type) ||
    titled(firstText(row, 'label_plural')) ||
    plural(firstText(row, 'label_singular')) ||
    titled(registered?.label) ||
    plural(registered?.labelSingular) ||
    _vaultPlural(_vaultSafe(_vaultTitle(type)))
  );
}

export function _vaultRecordName(record: object | null, fallbackId: string): string {
  const named =
    record &&
    (firstText(record, 'name', 'address', 'companyName', 'company') ||
      // Before the title, which is a person's job.
      personName(record) ||
      firstText(record, 'title', 'label', 'email', 'displayName'));
  return _vaultSafe(named || fallbackId) || 'Untitled';
}

export function recordOf({ store }: App, { entityType, entityId }: Owner): AnyRecord | null {
  return isTableName(entityType) ? store.get(entityType, entityId) : null;
}

/** The folders between the root and a record's files. The shelf has no `recName`. */
export interface Home {
  typeFolder: string;
  recName: string;
}

/** A record's own place, whatever company it belongs to. */
export function ownHome(app: App, owner: Owner): Home {
  const recName = owner.entityType === orgShelf.entityType ? '' : _vaultRecordName(recordOf(app, owner), owner.entityId);
  return { typeFolder: _vaultTypeFolder(app, owner.entityType), recName };
}

/** Where a record's documents live: with its company, when it has one. */
export function _vaultHome(app: App, owner: Owner): Home {
  const record = owner.entityType === 'company' ? null : recordOf(app, owner);
  const name = record && firstText(record, 'company', 'companyName');
  const company = record && (app.store.get('company', firstText(record, 'companyId')) ?? (name ? { name } : null));
  return company
    ? { typeFolder: _vaultTypeFolder(app, 'company'), recName: _vaultRecordName(company, owner.entityId) }
    : ownHome(app, owner);
}
