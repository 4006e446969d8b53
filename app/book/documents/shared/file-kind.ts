/** How a file is shown; `words` are those of a file that has a layout as well. */
export type FileKind = 'pdf' | 'picture' | 'sheet' | 'text' | 'words';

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
const laidOut = ['docx', 'docm', 'pptx', 'pptm'];
const texts = ['txt', 'md', 'log', 'json', 'xml', 'yml', 'yaml', 'html', 'htm', 'css', 'js', 'ts', 'sql', 'ics', 'vcf', 'eml'];

const extensionOf = (name: string): string => /\.([^.\s]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';

/** The type of a picture that windows can draw. */
export function pictureType(name: string, mime = ''): string | undefined {
  return pictures[extensionOf(name)] ?? Object.values(pictures).find((type) => type === mime.toLowerCase());
}

/** By its name first: mails often call everything a stream of bytes. Nothing for a file that can only be saved. */
export function kindOf(name: string, mime = ''): FileKind | undefined {
  const extension = extensionOf(name);
  if (extension === 'pdf' || mime === 'application/pdf') return 'pdf';
  if (pictureType(name, mime)) return 'picture';
  if (workbooks.includes(extension) || tables.includes(extension)) return 'sheet';
  if (laidOut.includes(extension)) return 'words';
  return texts.includes(extension) || mime.startsWith('text/') ? 'text' : undefined;
}

/** Whether a file is text that people can write on. */
export function isText(name: string, mime = ''): boolean {
  return kindOf(name, mime) === 'text' || tables.includes(extensionOf(name));
}
