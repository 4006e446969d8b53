import { ask } from '#core/page/ask.ts';
import { chooseFiles } from '#core/page/choose-files.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { isHeic } from '#book/documents/shared/file-kind.ts';
import { websiteImage } from '../../shared/website-routes.ts';
import { mostOf } from '../../shared/website.ts';
import { drawLeft } from './draw.ts';
import { saveNow, touch } from './saving.ts';
import { findBlock, kindOf, listOf, S, setPath } from './state.ts';

const longest = 1800;
const smallEnough = 409_600;
const mostAtOnce = 60;
const kinds = 'image/*';

function readAddress(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error('Could not read the file'));
    reader.readAsDataURL(file);
  });
}

interface Sent {
  dataB64: string;
  mime: string;
}
const sentOf = (address: string, mime: string): Sent => ({ dataB64: address.slice(address.indexOf(',') + 1), mime });

/** A photo as it is sent: no larger than a screen can show. Animations and small files stay as they are. */
export async function shrink(file: File): Promise<Sent> {
  const address = await readAddress(file);
  const stays = file.type === 'image/gif' || (/^image\/(png|webp)$/.test(file.type) && file.size < smallEnough);
  if (stays) return sentOf(address, file.type);
  const picture = new Image();
  picture.src = address;
  const { naturalWidth: width, naturalHeight: height } = await picture.decode().then(
    () => picture,
    () => ({ naturalWidth: 0, naturalHeight: 0 }),
  );
  // An iPhone's photo, which no window can draw, is made a JPEG where it arrives.
  if (!width && isHeic(file.name, file.type)) return sentOf(address, 'image/heic');
  if (!width) throw new Error('That file is not a photo');
  const scale = Math.min(1, longest / Math.max(width, height));
  const canvas = Object.assign(document.createElement('canvas'), {
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
  });
  const context = canvas.getContext('2d')!;
  // What was transparent comes out white.
  context.fillStyle = '#fff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return sentOf(canvas.toDataURL('image/jpeg', 0.84), 'image/jpeg');
}

/** Sends one photo; the answer is the name by which the site knows it, or an empty text after a failure was shown. */
async function upload(siteId: string, file: File): Promise<string> {
  try {
    const answer = await ask(websiteImage, { siteId, ...(await shrink(file)) });
    if (answer.ok) return answer.src;
    throw new Error(answer.error);
  } catch (error) {
    showToast({ kind: 'error', title: 'Photo', msg: `${file.name}: ${(error as Error).message}` });
    return '';
  }
}

/** The preview shows a photo once the page that has it was saved. */
async function showPhotos(): Promise<void> {
  touch();
  await saveNow().catch(() => {});
  drawLeft();
}

export async function _wsPhotos(blockId: string, key: string): Promise<void> {
  const files = await chooseFiles(kinds, { multiple: true });
  const { site } = S;
  const block = findBlock(blockId);
  if (!files.length || !site || !block) return;
  showToast({ id: 'wsPhotos', kind: 'info', title: `Uploading ${counted(files.length, 'photo')}…` });
  const room = mostOf(kindOf(block.kind)?.fields.find((field) => field.key === key)) - listOf(block, key).length;
  let added = 0;
  for (const file of files.slice(0, Math.min(mostAtOnce, room))) {
    const image = await upload(site.id, file);
    const now = image && findBlock(blockId);
    if (!now) continue;
    listOf(now, key).push({ image });
    added++;
  }
  await showPhotos();
  if (added) showToast({ id: 'wsPhotos', kind: 'success', title: `${counted(added, 'photo')} added` });
  if (files.length > room) showToast({ kind: 'warning', title: 'This block is full', msg: 'Add another one for the other photos.' });
}

export async function _wsPhoto(path: string): Promise<void> {
  const [file] = await chooseFiles(kinds);
  const src = file && S.site && (await upload(S.site.id, file));
  if (!src) return;
  setPath(path, src);
  await showPhotos();
}
