import { route, type Route } from '#core/shared/route.ts';
import { nameOf, type Document } from '#book/documents/shared/document.ts';
import { categoryOf } from '#book/documents/shared/document-category.ts';
import { SITE_SUFFIX } from './address-key.ts';

export type Photo = Pick<Document, 'id' | 'filename' | 'mimeType' | 'uploadedAt'>;

export const isPhoto = ({ mimeType = '' }: Pick<Document, 'mimeType'>): boolean => /^image\//i.test(mimeType);

const papers: ReadonlySet<string> = new Set(['Contract', 'Legal', 'Proposal', 'Invoice', 'Report']);
const isPaperName = (name: string): boolean => /(?:^|[^\p{L}])(?:offers?|counteroffers?|passports?)(?:[^\p{L}]|$)/iu.test(name);

/** A street may be named as a paper is: a photo of 12 Bill Street is no bill. */
const ownStreet = new RegExp(
  String.raw`(?:^| )\d+[a-z]? (?:(?:[nsew]|north|south|east|west|old) )?\p{L}+ (?:${[...SITE_SUFFIX].join('|')})(?= |$)`,
  'giu',
);
const kindOf = (document: Partial<Document>): string =>
  categoryOf({
    ...document,
    filename: nameOf(document)
      .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')
      .replace(ownStreet, ' '),
  });

/** So many characters are read from a photographed page, and from no picture of a home. */
const fewestOnPaper = 600;
const isWritten = ({ textLength, extractedText = '', docCategorySetBy }: Partial<Document>): boolean =>
  docCategorySetBy !== 'user' && (textLength ?? extractedText.length) >= fewestOnPaper;

/** Whether a picture may show a home to others: an agreement or an offer that was photographed lies among its files too. */
export const showsHome = (document: Partial<Document>): boolean =>
  isPhoto(document) && !papers.has(kindOf(document)) && !isPaperName(nameOf(document)) && !isWritten(document);

/** The document ids that the user put in order, the cover first. */
export function _phOrderOf(record: object | null | undefined): string[] {
  const { photoOrder } = (record ?? {}) as { photoOrder?: unknown };
  return Array.isArray(photoOrder) ? photoOrder.map(String) : [];
}

/** A record's photos as they are shown: those in its order first, the others with the newest first. */
export function _phOrdered<Kind extends Photo>(record: object | null | undefined, photos: readonly Kind[]): Kind[] {
  const places = new Map(_phOrderOf(record).map((id, at) => [id, at]));
  const place = ({ id }: Kind): number => places.get(id) ?? Infinity;
  return photos
    .filter(({ id }) => id)
    .toSorted((a, b) => (place(a) === place(b) ? (b.uploadedAt ?? '').localeCompare(a.uploadedAt ?? '') : place(a) - place(b)));
}

/** Another record whose photos may be copied. */
export interface PhotoSource {
  type: string;
  id: string;
  name: string;
  /** How many photos it has. */
  n: number;
}
export interface HomePhotos {
  /** The record's own, in their order. */
  own: Photo[];
  /** Those of the home's other record, where it has none of its own. */
  borrowed: Photo[];
  /** The one linked record with photos; nothing where there is none, or a choice. */
  source: PhotoSource | null;
}
export const homePhotos: Route<{ type: string; id: string }, { ok: true } & HomePhotos> = route('GET', '/api/home/photos');

/** The small picture of a home, as an image. */
export const homeThumb: Route<{ type: string; id: string }, unknown> = route('GET', '/api/sdflow/thumb');
export const thumbAddress = (type: string, id: string): string =>
  `${homeThumb.path}?type=${encodeURIComponent(type)}&id=${encodeURIComponent(id)}`;
/** A photo made small, as an image. */
export const smallPhoto: Route<{ id: string }, unknown> = route('GET', '/api/home/photo');
