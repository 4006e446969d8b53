/** How a file is shown: `page` is one of HTML, and `words` are those of another file that has a layout as well. */
export type FileKind = 'pdf' | 'picture' | 'sheet' | 'text' | 'page' | 'words';

const pictures: { readonly [extension: string]: string } = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  bmp: 'image/bmp',
  svg: 'image/svg+xml',
};
const workbooks = ['xlsx', 'xlsm', 'xls', 'ods', 'numbers'];
const tables = ['csv', 'tsv'];
const pages = ['html', 'htm'];
const laidOut = ['docx', 'docm', 'pptx', 'pptm', 'eml'];
const texts = ['txt', 'md', 'log', 'json', 'xml', 'yml', 'yaml', 'css', 'js', 'ts', 'sql', 'ics', 'vcf'];

/** In lower case, without its dot. */
export const extensionOf = (name: string): string => /\.([^.\s]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';

/** The type of a picture that windows can draw. */
export function pictureType(name: string, mime = ''): string | undefined {
  return pictures[extensionOf(name)] ?? Object.values(pictures).find((type) => type === mime.toLowerCase());
}

/** By its name first: mails often call everything a stream of bytes. Nothing for a file that can only be saved. */
export function kindOf(name: string, mime = ''): FileKind | undefined {
  const extension = extensionOf(name);
  if (extension === 'pdf' || mime === 'application/pdf') return 'pdf';
  if (pictureType(name, mime) || extension === 'icns') return 'picture';
  if (workbooks.includes(extension) || tables.includes(extension)) return 'sheet';
  if (pages.includes(extension)) return 'page';
  if (laidOut.includes(extension)) return 'words';
  if (texts.includes(extension)) return 'text';
  if (/^text\/html/i.test(mime)) return 'page';
  if (/^message\/rfc822/i.test(mime)) return 'words';
  return mime.startsWith('text/') ? 'text' : undefined;
}

/** Whether a file is text that people can write on. */
export function isText(name: string, mime = ''): boolean {
  return kindOf(name, mime) === 'text' || tables.includes(extensionOf(name));
}

export function isMedia(name: string, mime = ''): boolean {
  return /^(video|audio)\//i.test(mime) || /\.(mp4|m4v|webm|mov|m4a|mp3|wav)$/i.test(name);
}
export function _emlIsEml(name: string, mime = ''): boolean {
  return extensionOf(name) === 'eml' || mime.toLowerCase() === 'message/rfc822';
}
/** An iPhone's photo, which only a Mac turns into one that windows can draw. */
export function isHeic(name: string, mime = ''): boolean {
  return /^hei[cf]$/.test(extensionOf(name)) || /^image\/hei[cf]/i.test(mime);
}
export function _zvIsImageDoc(name: string, mime = ''): boolean {
  return Boolean(pictureType(name)) || isHeic(name) || /^tiff?$/.test(extensionOf(name)) || /^image\//i.test(mime);
}

const typeFolders: readonly [folder: string, extensions: string, mime?: RegExp][] = [
  ['PDFs', 'pdf', /pdf/],
  ['Images', 'png jpg jpeg gif webp svg heic bmp tiff', /^image\//],
  ['Spreadsheets', 'xls xlsx csv tsv numbers', /spreadsheet|excel|csv/],
  ['Presentations', 'ppt pptx key', /presentation|powerpoint/],
  ['Word Docs', 'doc docx rtf odt pages', /msword|wordprocessing/],
  ['Text', 'txt md log', /^text\//],
  ['Archives', 'zip tar gz rar 7z dmg pkg'],
  ['Videos', 'mp4 m4v mov webm avi mkv', /^video\//],
  ['Audio', 'm4a mp3 wav aac flac', /^audio\//],
];

/** The folder that files of this type have within a record's. */
export function _vaultFileTypeFolder(name: string, mime = ''): string {
  const extension = extensionOf(name);
  return (
    typeFolders.find(([, extensions, type]) => extensions.split(' ').includes(extension) || type?.test(mime.toLowerCase()))?.[0] ?? 'Other'
  );
}

/** The kinds of the Files page, in its order: those of the folders on disk. */
export const _ZV_FILE_KINDS: readonly { k: string; label: string }[] = [...typeFolders.map(([label]) => label), 'Other'].map((label) => ({
  k: label.toLowerCase().replace(' ', '-'),
  label,
}));

/** Whether a name ends as those of files do, which "Offer v1.2" and "Vertrag Weiß & Co.KG" don't. */
export const hasEnding = (name: string): boolean => kindOf(name) !== undefined || _vaultFileTypeFolder(name) !== 'Other';

export function _zvFileKind(name: string): { k: string; label: string } {
  const label = _vaultFileTypeFolder(name);
  return _ZV_FILE_KINDS.find((kind) => kind.label === label)!;
}

const office = 'application/vnd.openxmlformats-officedocument';
const mimeTypes = new Map(
  Object.entries({
    ...pictures,
    heic: 'image/heic',
    tiff: 'image/tiff',
    tif: 'image/tiff',
    pdf: 'application/pdf',
    doc: 'application/msword',
    xls: 'application/vnd.ms-excel',
    ppt: 'application/vnd.ms-powerpoint',
    docx: `${office}.wordprocessingml.document`,
    xlsx: `${office}.spreadsheetml.sheet`,
    pptx: `${office}.presentationml.presentation`,
    txt: 'text/plain',
    md: 'text/markdown',
    csv: 'text/csv',
    html: 'text/html',
    ics: 'text/calendar',
    json: 'application/json',
    eml: 'message/rfc822',
    zip: 'application/zip',
    mp3: 'audio/mpeg',
    m4a: 'audio/mp4',
    wav: 'audio/wav',
    aiff: 'audio/aiff',
    mp4: 'video/mp4',
    mov: 'video/quicktime',
    webm: 'video/webm',
    mkv: 'video/x-matroska',
  }),
);

/** The type of a file that comes without one. */
export function mimeOf(name: string): string {
  return mimeTypes.get(extensionOf(name)) ?? 'application/octet-stream';
}
