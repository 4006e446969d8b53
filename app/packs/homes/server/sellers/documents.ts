// The files that a seller reads on their page.
import { readFile, stat } from 'node:fs/promises';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import type { Document } from '#book/documents/shared/document.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { rooms } from '#zones/hub/server/door.ts';
import type { Listing } from '../../shared/home-records.ts';
import { propertyIdOf } from '../../shared/listing.ts';
import type { SellerContent } from '../../shared/seller-content.ts';
import type { SellerDocument } from '../../shared/seller-page.ts';

export const SZ_DOC_MAX: number = 20 * 1024 ** 2;
const mostDocuments = 30;
const office = 'application/vnd.openxmlformats-officedocument';
const kinds: { readonly [extension: string]: string } = {
  pdf: 'application/pdf',
  doc: 'application/msword',
  docx: `${office}.wordprocessingml.document`,
  xls: 'application/vnd.ms-excel',
  xlsx: `${office}.spreadsheetml.sheet`,
  pptx: `${office}.presentationml.presentation`,
  txt: 'text/plain',
  csv: 'text/csv',
};

const extensionOf = ({ filename = '' }: Document): string => /\.(\w+)$/.exec(filename)?.[1]?.toLowerCase() ?? '';
const dayOf = ({ uploadedAt, createdAt }: Document): string => uploadedAt || createdAt || '';
const isPicture = (document: Document): boolean =>
  /^image\//i.test(document.mimeType ?? '') || /^(?:jpe?g|png|webp|gif|heic)$/.test(extensionOf(document));

/** The type under which the page hands a file on; empty for a kind that it doesn't. */
export function _szDocMime(document: Document): string {
  const mime = (document.mimeType ?? '').split(';')[0]!.trim().toLowerCase();
  if (Object.values(kinds).includes(mime)) return mime;
  const extension = extensionOf(document);
  return Object.hasOwn(kinds, extension) ? kinds[extension]! : '';
}

/** What the agent may put on the page, the newest first. */
export async function _szDocCandidates({ store }: App, listing: Listing): Promise<SellerDocument[]> {
  const ids = [listing.id, propertyIdOf(listing)].filter(Boolean);
  return (await store.findAny('document', { entityId: ids }))
    .filter((document) => !isPicture(document))
    .toSorted((a, b) => dayOf(b).localeCompare(dayOf(a)))
    .map((document) => {
      const [mime, size] = [_szDocMime(document), Number(document.size) || 0];
      return {
        id: document.id,
        name: document.filename || 'document',
        mime,
        size,
        at: localDayOf(dayOf(document)),
        from: document.entityId === listing.id ? 'listing' : 'home',
        shared: listing.sellerDocs?.includes(document.id) === true,
        ok: mime !== '' && size <= SZ_DOC_MAX,
      };
    });
}

/** By document, the state of its file that the service has, and its name there. */
const delivered = new WeakMap<App, Map<string, { state: string; h: string }>>();

/**
 * Hands the chosen files to the service; one that can't go is left off, and the page is published all the same. What the
 * service has is handed over again only with `afresh`.
 */
export async function _szDocsPayload(app: App, listing: Listing, afresh: boolean): Promise<NonNullable<SellerContent['docs']>> {
  const published: NonNullable<SellerContent['docs']> = [];
  const known = delivered.get(app) ?? new Map<string, { state: string; h: string }>();
  delivered.set(app, known);
  for (const id of (listing.sellerDocs ?? []).slice(0, mostDocuments)) {
    const document = app.store.get('document', id);
    if (!document) continue;
    const [name, mime] = [document.filename || id, _szDocMime(document)];
    const path = mime && (await app.use(documentFiling).pathOf(id));
    if (!path) {
      app.log(`[seller-zone] doc not shareable: ${name}`);
      continue;
    }
    // A file that is too large is not read at all.
    const { size, mtimeMs } = await stat(path).catch(() => ({ size: 0, mtimeMs: 0 }));
    // Not by its place: files move with the name of what they are filed on.
    const [state, at] = [[size, mtimeMs, mime].join(' '), localDayOf(dayOf(document))];
    const entry = (h: string, bytes: number) => ({ h, name: (document.filename || 'document').slice(0, 160), mime, bytes, at });
    const before = known.get(id);
    if (!afresh && before?.state === state) {
      published.push(entry(before.h, size));
      continue;
    }
    const bytes = size && size <= SZ_DOC_MAX ? await readFile(path).catch(() => undefined) : undefined;
    if (!bytes?.length) {
      app.log(`[seller-zone] doc missing or too big: ${name}`);
      continue;
    }
    try {
      const h = await app.use(rooms).deliverDocument(bytes, mime);
      known.set(id, { state, h });
      published.push(entry(h, bytes.length));
    } catch (error) {
      app.log(`[seller-zone] doc upload: ${reasonOf(error)}`);
    }
  }
  return published;
}
