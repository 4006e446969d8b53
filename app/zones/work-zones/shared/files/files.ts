/** Which files a Work Zone may show and answer from, and what its page gets of them. */
import { clean, extOf, isMail } from '#day/briefs/shared/doc-digest.ts';
import { orgShelf, type Document } from '#book/documents/shared/document.ts';
import { cut, openingOf } from '#zones/hub/shared/cut.ts';
import type { SharedDoc } from '#zones/hub/shared/work.ts';

export { isMail };

export const ORG: string = orgShelf.entityType;
/** The most that the owner of a page ticks to be shown on it. */
export const SHOW_MAX = 12;
/** The longest opening of a file's text that a page gets. */
export const EXCERPT = 1800;

declare module '#zones/hub/shared/work-zone.ts' {
  interface WorkZone {
    /** The page has a chat, and the documents that it answers from. */
    askOn?: boolean;
    askSetAt?: string;
    askDocs?: string[];
    askDocsAt?: string;
    /** The documents that the page itself shows. */
    showDocs?: string[];
    showDocsAt?: string;
    /** Of the files that its accounts give to all their zones: those that this one goes without. */
    shareOff?: string[];
  }
}

export type File = Partial<Document>;
type Cids = ReadonlySet<string> | readonly string[];

export const isOrg = ({ entityType }: File): boolean => entityType === ORG;

/** The account of the page that a file is filed on; empty for any other file. */
export function accountOf(doc: File | null | undefined, cids: Cids): string {
  if (!doc?.id || isOrg(doc) || isMail(doc)) return '';
  const owner = doc.entityType === 'company' ? doc.entityId : doc.entityType ? '' : doc.companyId;
  return owner && new Set(cids).has(owner) ? owner : '';
}

/** A resource of the organization, or a file of one of the page's own accounts; never a mail, nor what the user keeps out of Work Zones. */
export function allowed(doc: File | null | undefined, cids: Cids): boolean {
  return Boolean(doc?.id) && !doc!.wzHide && !isMail(doc!) && (isOrg(doc!) || accountOf(doc, cids) !== '');
}

/** `names` are those of the page's accounts, by their ids. */
export function groupFor(doc: File, names: ReadonlyMap<string, string>): string {
  if (isOrg(doc)) return '';
  const name = names.get(accountOf(doc, [...names.keys()]));
  return name ? `Files on ${cut(name, 80)}` : 'Account files';
}

export function excerpt(text: string): string {
  const tidy = text
    .replaceAll('\r', '')
    .replace(/[ \t]+/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
  return openingOf(tidy, EXCERPT);
}

export function pageRow(doc: File, cleanDigest: typeof clean, names: ReadonlyMap<string, string>): SharedDoc {
  const name = doc.filename || doc.name || 'Document';
  const cid = accountOf(doc, [...names.keys()]);
  const digest = cleanDigest(doc.digest);
  return {
    name: cut(name, 160),
    ext: extOf(name),
    at: cut(doc.uploadedAt || doc.createdAt, 30),
    about: cut(names.get(cid), 90),
    cid: cut(cid, 48),
    ...(digest ? { digest, text: '' } : { text: excerpt(doc.extractedText ?? '') }),
  };
}
