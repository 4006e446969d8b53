// Free pictures of a place: looked for, offered, and filed with the name of who took them.
import type { App } from '#core/server/app.ts';
import { imageReply, noImage } from '#core/server/image-reply.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import type { Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address, type OutsideService } from '#core/shared/addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { text } from '#book/records/shared/first-text.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import type { Area } from '#packs/homes/shared/home-records.ts';
import { _phOrdered, _phOrderOf, isPhoto } from '#packs/homes/shared/photos.ts';
import type { AddedPhoto, OfferedPhoto, PoolPhoto } from '../shared/area-page.ts';
import { _areaFactsKey, _areaLocate, _areaWiki } from './facts.ts';
import { _liJson, AREA_WIKI_UA, asGuest } from './public-service.ts';

const atOnce = 40;
const mostOffered = 24;
const mostPicks = 8;
const fetchMs = 30_000;
const thumbSeconds = 86_400;
const [fewestBytes, mostBytes] = [8000, 6 * 1024 * 1024];
/** The encyclopedia names an unknown author twice, once for machines. */
const unseen = /<span[^>]*display:\s*none[^>]*>[^<]*<\/span>/gi;
/** Seal Beach is a town. */
const AREA_PHOTO_SKIP = new RegExp(
  rawLines`
    (?:^|[^a-z])(?:
      maps?|locator|logo|(?:flag|seal)(?= of |\.)|coat of arms|icon|diagram|chart|graph|signature|portrait|mugshot|headshot|plaque|
      sign|scan|stamp|newspaper|poster
    )(?:[^a-z]|$)|
    \.svg$
  `,
  'i',
);

type Wiki = Extract<OutsideService, 'wikipediaUrl' | 'wikimediaUrl'>;
type Metadata = { [field: string]: { value?: unknown } | undefined };
interface ImageInfo {
  url?: string;
  thumburl?: string;
  width?: number;
  height?: number;
  mime?: string;
  descriptionurl?: string;
  extmetadata?: Metadata;
}
interface FileInfo {
  title: string;
  ii: ImageInfo;
}

const askWiki = <Answer>(app: App, host: Wiki, query: { [key: string]: string }): Promise<Answer> => {
  const asked = new URLSearchParams({ action: 'query', ...query, format: 'json', origin: '*' });
  return _liJson<Answer>(app, `${address(app.loadConfig(), host)}/w/api.php?${asked}`, { headers: asGuest });
};

/** What a wiki knows of its files. */
export async function _areaPhotoInfo(app: App, host: Wiki, titles: readonly string[]): Promise<FileInfo[]> {
  const found: FileInfo[] = [];
  for (let from = 0; from < titles.length; from += atOnce) {
    try {
      type Pages = { query?: { pages?: { [id: string]: { title?: string; imageinfo?: ImageInfo[] } } } };
      const answer = await askWiki<Pages>(app, host, {
        prop: 'imageinfo',
        iiprop: 'url|size|mime|extmetadata',
        iiurlwidth: '1280',
        iiextmetadatafilter: 'Artist|Credit|LicenseShortName|License|ImageDescription',
        titles: titles.slice(from, from + atOnce).join('|'),
      });
      for (const { title = '', imageinfo: [ii] = [] } of Object.values(answer.query?.pages ?? {})) if (ii) found.push({ title, ii });
    } catch {
      // Fewer pictures are offered then.
    }
  }
  return found;
}

/** A file as it is offered; undefined for one that shows no place, is too small or may not be used. */
export function _areaPhotoFromInfo(app: App, title: string, ii: ImageInfo | undefined, from: string): PoolPhoto | undefined {
  const { url = '', thumburl, mime = '', width: w = 0, height: h = 0, descriptionurl = '', extmetadata = {} } = ii ?? {};
  const _areaPhotoClean = (value: unknown): string =>
    value ? app.use(mailReading).textOfHtml(text(value).replaceAll(unseen, '')).replaceAll(/\s+/g, ' ').trim() : '';
  const said = (...fields: string[]): string => fields.map((field) => _areaPhotoClean(extmetadata[field]?.value)).find(Boolean) ?? '';
  const license = said('LicenseShortName', 'License');
  if (!url || !/^image\/(?:jpeg|png)$/i.test(mime) || AREA_PHOTO_SKIP.test(title.replaceAll('_', ' '))) return undefined;
  if ((w && w < 700) || (w && h && w / h < 0.7) || /all rights reserved|non-free|fair use/i.test(license)) return undefined;
  const shown = thumburl || url;
  return {
    key: title,
    url: shown,
    full: url,
    thumb: shown.replace(/\/\d+px-/, '/400px-'),
    w,
    h,
    credit: said('Artist', 'Credit'),
    license,
    source: descriptionurl,
    caption: said('ImageDescription').slice(0, 160),
    from,
  };
}

/** Looks for pictures of an area: those of its article, and those taken near it. Throws why where nobody could be asked. */
export async function findPhotos(app: App, area: Area): Promise<PoolPhoto[]> {
  const known = area.areaFacts?.key === _areaFactsKey(area) ? area.areaFacts : undefined;
  const loc = known?.loc ?? (await _areaLocate(app, area));
  const wiki = known?.wiki ?? (await _areaWiki(app, area, loc));
  type Titles = { query?: { pages?: { [id: string]: { images?: { title?: string }[] } }; geosearch?: { title?: string }[] } };
  const none = (): Titles => ({});
  const ofArticle = wiki && (await askWiki<Titles>(app, 'wikipediaUrl', { prop: 'images', titles: wiki.title, imlimit: '60' }).catch(none));
  const around =
    loc &&
    (await askWiki<Titles>(app, 'wikimediaUrl', {
      list: 'geosearch',
      gsnamespace: '6',
      gscoord: `${loc.lat}|${loc.lon}`,
      gsradius: '5000',
      gslimit: '40',
    }).catch(none));
  const titles = (found: { title?: string }[] = []): string[] => found.flatMap(({ title }) => title || []);
  const sources = [
    ['wikipediaUrl', 'article', titles(Object.values(ofArticle?.query?.pages ?? {}).flatMap(({ images = [] }) => images))],
    ['wikimediaUrl', 'nearby', titles(around?.query?.geosearch)],
  ] as const;
  const photos = new Map<string, PoolPhoto>();
  for (const [host, from, files] of sources)
    for (const { title, ii } of files.length ? await _areaPhotoInfo(app, host, files) : []) {
      const photo = _areaPhotoFromInfo(app, title, ii, from);
      if (photo && !photos.has(title)) photos.set(title, photo);
    }
  // That there are none is only known where somebody answers.
  if (!photos.size) await askWiki(app, 'wikimediaUrl', { meta: 'siteinfo' });
  return [...photos.values()].slice(0, mostOffered);
}

/** The pictures that an area is offered, with those that are on file already marked. */
export async function offered({ store }: App, area: Area): Promise<OfferedPhoto[]> {
  const filed = new Set((await store.find('document', { entityId: area.id })).flatMap(({ sourceUrl }) => sourceUrl || []));
  return (area.areaPhotoPool?.photos ?? []).map(({ key, thumb, caption, credit, license, source }) => ({
    key,
    thumb,
    caption,
    credit,
    license,
    have: filed.has(source),
  }));
}

async function fetchPhoto(app: App, url: string, most: number): Promise<Buffer | undefined> {
  const reply = await app.fetch('Fetching a picture of an area', url, {
    outside: true,
    headers: { 'User-Agent': AREA_WIKI_UA },
    signal: AbortSignal.timeout(fetchMs),
  });
  const bytes = reply.ok ? await bodyUpTo(reply, most + 1) : undefined;
  return bytes && bytes.length <= most ? bytes : undefined;
}

/** The small picture of one that is offered; the page itself fetches nothing from outside. */
export async function thumbOf(app: App, area: Area | null, key: string): Promise<Reply> {
  const photo = area?.areaPhotoPool?.photos?.find((one) => one.key === key);
  const bytes = photo && (await fetchPhoto(app, photo.thumb, mostBytes).catch(() => undefined));
  return bytes ? imageReply(/png$/i.test(photo.thumb) ? 'image/png' : 'image/jpeg', bytes, thumbSeconds) : noImage;
}

/** Files the picked ones on the area, with their credit; those that could not be had are left out. */
export async function _areaPhotoAdd(app: App, area: Area, picks: readonly string[]): Promise<AddedPhoto[]> {
  const added: AddedPhoto[] = [];
  const known = new Set((await offered(app, area)).flatMap(({ key, have }) => (have ? key : [])));
  for (const key of picks.slice(0, mostPicks)) {
    const photo = area.areaPhotoPool?.photos?.find((one) => one.key === key);
    if (!photo || known.has(key)) continue;
    try {
      const bytes = await fetchPhoto(app, photo.url, mostBytes);
      if (!bytes || bytes.length < fewestBytes) continue;
      const isPng = /png$/i.test(photo.url);
      const name =
        key
          .replace(/^File:/, '')
          .replace(/\.[^.]*$/, '')
          .slice(0, 80)
          .trim() || 'area-photo';
      const owner = { entityType: 'area', entityId: area.id };
      const file = { ...owner, filename: `${name}${isPng ? '.png' : '.jpg'}`, mimeType: isPng ? 'image/png' : 'image/jpeg' };
      const { credit, license, source: sourceUrl, caption } = photo;
      const more = { credit, license, sourceUrl, caption, photoFrom: 'wikimedia', docCategory: 'Images' };
      const { id, filename = '' } = await app.use(documentFiling).file(file, bytes, more);
      added.push({ id, filename, credit, license });
    } catch (error) {
      app.log(`[area] photo not fetched: ${reasonOf(error)}`);
    }
  }
  if (!added.length) return added;
  // Photos that nobody put in order stay before them, too, and so does the cover.
  const filed = (await app.store.find('document', { entityId: area.id })).filter(isPhoto);
  const now = app.store.get('area', area.id);
  const ids = added.map(({ id }) => id);
  const before = [..._phOrderOf(now), ..._phOrdered(now, filed).map(({ id }) => id)].filter((id) => !ids.includes(id));
  if (now) await app.store.patch('area', area.id, { photoOrder: [...new Set(before), ...ids] });
  return added;
}
