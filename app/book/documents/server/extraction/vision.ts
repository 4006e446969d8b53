import type { App } from '#core/server/app.ts';
import { ai } from '#ai/models/server/door.ts';
import type { Extraction } from '../../shared/extraction.ts';
import { isHeic } from '../../shared/file-kind.ts';
import { jpegOf } from '../documents/pictures.ts';
import { readInThread } from './extract-text.ts';

const readPicture = `Write out all the text in this picture, line by line and exactly as it stands. If it holds no text, say in one sentence what it shows. Add nothing of your own.`;
const readCover = `This is the first page of a document. Write out the names of the companies on it, also those in logos, and every website, address and phone number, one a line. If there are none, answer NONE.`;

async function look(app: App, prompt: string, base64: string): Promise<Extraction> {
  const said = await app.use(ai)._aiGen({ task: 'vision_extract', prompt, picture: { mime: 'image/jpeg', base64 }, maxTokens: 1500 });
  return said.ok ? { text: said.text, method: 'vision' } : { text: '', method: 'vision', error: said.error };
}

export async function _zvVisionExtract(app: App, path: string): Promise<Extraction> {
  if (!app.use(ai)._aiReady()) return { text: '', method: 'vision', error: 'Pictures are read by the AI, and none is set up yet.' };
  const { default: sharp } = await import('sharp');
  const photo = isHeic(path) ? await jpegOf(app, path) : undefined;
  const fitted = sharp(photo ?? path)
    .rotate()
    .resize(1600, 1600, { fit: 'inside', withoutEnlargement: true });
  return look(app, readPicture, (await fitted.flatten({ background: 'white' }).jpeg().toBuffer()).toString('base64'));
}

const website = /https?:\/\/|\bwww\.|\w\.(com|org|net|io)\b/i;
const street = /\b\d{1,5} [a-z. ]{2,30} (st|street|ave|avenue|rd|road|blvd|boulevard|dr|drive|lane|way)\b|\w@\w/i;
const phone = /\+\d[\d ().-]{7,18}\d|\(?\b\d{3}\)?[ .-]\d{3}[ .-]\d{4}\b/;

/** What a PDF's first page shows of its sender, when the text tells nothing of one: a letterhead is often a picture. */
export async function _coverRead(app: App, path: string, text: string): Promise<string> {
  const opening = text.slice(0, 50_000);
  if (!app.use(ai)._aiReady() || [website, street, phone].some((pattern) => pattern.test(opening))) return '';
  const { text: base64 } = await readInThread({ path, want: 'cover' });
  // A scan has no text at all, so all of its first page is wanted.
  const seen = (await look(app, text.trim() ? readCover : readPicture, base64)).text.trim();
  return /^none\.?$/i.test(seen) ? '' : seen;
}
