// What the chat on a zone's page may answer from, and in which pieces.
import { nameOf, orgShelf, ownerOf, type Document } from '#book/documents/shared/document.ts';
import { PER_DOC } from '#book/documents/shared/web-resources.ts';
import type { AskBundle } from '#zones/hub/shared/extras.ts';

export type Piece = Pick<AskBundle['know'][number], 't' | 'x'>;
export type Subject = { entityType?: string | undefined; entityId?: string | undefined };
export type File = Partial<Omit<Document, 'id'>> & { id?: string; kind?: string };

/** How much a zone answers from. A document is taken whole or not at all. */
export const RES_MAX_DOCS = 40;
export const RES_ALL = 150_000;
export const RES_MAX_PIECES = 240;
export const RES_PER_DOC: number = PER_DOC;
export const RES_PIECE = 1000;
const shortestPiece = 20;

export const GROUP = 'This account’s files';
export const ORG: string = orgShelf.entityType;

export function isOrg({ entityType }: File): boolean {
  return entityType === ORG;
}

/** An account's own file never answers another account's page, and its mail answers none. */
export function isAccountFile(document: File, { entityType, entityId }: Subject): boolean {
  const isMail = /^message\//i.test(document.mimeType || document.kind || '') || /\.eml$/i.test(nameOf(document));
  if (!document.id || entityType !== 'company' || !entityId || isOrg(document) || isMail) return false;
  const owner = document.entityType ? ownerOf(document) : { entityType: 'company', entityId: document.companyId };
  return owner.entityType === 'company' && owner.entityId === entityId;
}

export function allowed(document: File, zone: Subject): boolean {
  return isOrg(document) || isAccountFile(document, zone);
}

const customerTypes = new Set(['company', 'contact', 'opportunity', 'project']);

/** A page for a customer: no colleague's, no partner's and no home buyer's. */
export function customerZone({ entityType, variant }: { entityType?: string | undefined; variant?: string | undefined }): boolean {
  return !variant && customerTypes.has(entityType || 'company');
}

/** A document's name as a reader may be told it. */
export function resName(filename: string): string {
  return (
    filename
      .replace(/\.[a-z0-9]{1,5}$/i, '')
      .replace(/[_\s]+/g, ' ')
      .trim() || filename
  );
}

/** Cuts a text into pieces of about a paragraph. */
export function chunks(name: string, text: string): Piece[] {
  const [t, pieces]: [string, Piece[]] = [resName(name), []];
  let piece = '';
  const close = (): void => {
    const x = piece.trim();
    if (x.length >= shortestPiece) pieces.push({ t, x });
    piece = '';
  };
  const paragraphs = text
    .replaceAll('\r', '')
    .replace(/[ \t]+/g, ' ')
    .slice(0, RES_PER_DOC)
    .split(/\n\s*\n|\n(?=[\p{Lu}\d#•*-])/u);
  for (let rest of paragraphs.map((one) => one.trim()).filter(Boolean)) {
    while (rest.length > RES_PIECE) {
      close();
      const sentence = rest.lastIndexOf('. ', RES_PIECE);
      const blank = rest.lastIndexOf(' ', RES_PIECE);
      const at = sentence >= RES_PIECE / 2 ? sentence : blank >= 1 ? blank : RES_PIECE;
      pieces.push({ t, x: rest.slice(0, at + 1).trim() });
      rest = rest.slice(at + 1).trim();
    }
    if (piece.length + rest.length + 2 > RES_PIECE) close();
    piece += (piece && '\n\n') + rest;
  }
  close();
  return pieces;
}

/** The pieces of the documents that find room, in their order; one that is too long leaves room for those after it. */
export function chosen(documents: readonly { id: string; pieces: Piece[] }[]): { ids: string[]; pieces: Piece[] } {
  const found: { ids: string[]; pieces: Piece[] } = { ids: [], pieces: [] };
  let total = 0;
  for (const { id, pieces } of documents.slice(0, RES_MAX_DOCS)) {
    const size = lengthOf(pieces);
    if (!pieces.length || total + size > RES_ALL || found.pieces.length + pieces.length > RES_MAX_PIECES) continue;
    total += size;
    found.ids.push(id);
    found.pieces.push(...pieces);
  }
  return found;
}

export function lengthOf(pieces: readonly Piece[]): number {
  return pieces.reduce((sum, { x }) => sum + x.length, 0);
}

/** As the counters write it: 150000 is 150k. */
export function short(count: number): string {
  return count < 1000 ? String(count) : `${Math.round(count / 1000)}k`;
}

/** Where a document stands on the shelf. */
export interface Place {
  group: string;
  /** The user gave it this group. */
  own: boolean;
}
export function groupOf({ shelfGroup, web, docCategory }: File): Place {
  const site = URL.parse(web?.url ?? '')?.hostname.replace(/^www\./, '');
  return shelfGroup ? { group: shelfGroup, own: true } : { group: site || docCategory || 'Other', own: false };
}
