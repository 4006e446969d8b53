/** Pictures and files in a conversation. One that is sent from this Mac is filed on the contact first. */
import { ask, askWith, noServer } from '#core/page/ask.ts';
import { dataAddress } from '#core/page/data-address.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { bringsWords } from '#core/page/pasted-words.ts';
import { _zvShrinkImage } from '#core/page/shrink-image.ts';
import { showToast } from '#core/page/toast.ts';
import { phrase } from '#core/shared/phrase.ts';
import { request, type Refused } from '#core/shared/route.ts';
import { fileDocument, uploadDocument, type Filed } from '#book/documents/shared/document.ts';
import { keepTextedFile, textedFile, type TextedFile, type ThreadRow } from '../shared/routes.ts';
import { forgetOwnDocuments } from './state.ts';

const mostFiles = 10;
const addressOf = (id: string, how: { thumb?: '1'; download?: '1' } = {}): string => request(textedFile, { id, ...how }).path;
const marks = [
  [/pdf/, '📄'],
  [/^video/, '🎬'],
  [/^audio/, '🎧'],
  [/vcard/, '👤'],
] as const;

/** The files that were kept on a contact, for when their conversation is drawn anew. */
const kept = new Set<string>();

function fileHtml({ id, name, mime, bytes, image, missing }: TextedFile, keepOn: string): Html {
  const mark = marks.find(([type]) => type.test(mime))?.[1] ?? '📎';
  if (missing) return html`<span class="sms-file">${mark} ${name} — no longer on this Mac</span>`;
  const keep =
    keepOn &&
    html`<button type="button" class="sms-keep" title="File this on the contact, under Their files" onclick="${call('_smsKeep', keepOn, id, element)}">${kept.has(`${keepOn} ${id}`) ? 'kept' : 'keep'}</button>`;
  const rest = html`${bytes > 0 && html`<span class="num">${Math.ceil(bytes / 1024).toLocaleString('en-US')} KB</span>`}${keep}`;
  if (!image)
    return html`<span class="sms-file">${mark}<a class="cut" href="${addressOf(id, { download: '1' })}" download>${name}</a>${rest}</span>`;
  return html`<button type="button" class="sms-picture" onclick="${call('_smsLightbox', id, name)}"><img src="${addressOf(id, { thumb: '1' })}" alt="${name}" loading="lazy" onerror="${call('_smsPictureGone', element)}" /></button><span class="sms-file"><span class="cut">${name}</span>${rest}</span>`;
}

export function _smsFilesHtml({ files = [], fromMe }: ThreadRow, contactId = ''): Html {
  return html`${files.map((file) => fileHtml(file, fromMe ? '' : contactId))}`;
}

export function _smsPictureGone(picture: Element): void {
  picture.closest('.sms-picture')?.replaceWith('a picture that is no longer on this Mac');
}

export function _smsLightbox(id: string, name: string): void {
  const layer = Object.assign(document.createElement('dialog'), { className: 'sms-lightbox', ariaLabel: name });
  layer.innerHTML =
    html`<img src="${addressOf(id)}" alt="${name}" /><a href="${addressOf(id, { download: '1' })}" download>Download</a>`.text;
  layer.addEventListener('click', ({ target }) => target instanceof HTMLAnchorElement || layer.close());
  layer.addEventListener('close', () => layer.remove());
  document.body.append(layer);
  layer.showModal();
}

export async function _smsKeep(contactId: string, id: string, link: HTMLButtonElement): Promise<void> {
  Object.assign(link, { textContent: 'keeping…', disabled: true });
  const answer = await ask(keepTextedFile, { id, contactId });
  Object.assign(link, { textContent: answer.ok ? 'kept' : 'keep', disabled: answer.ok });
  if (answer.ok) {
    kept.add(`${contactId} ${id}`);
    forgetOwnDocuments(contactId);
    showToast({ kind: 'success', title: 'Filed', msg: `Under their files${phrase(': ', answer.document.filename)}` });
  } else if (answer.error !== noServer) showToast({ kind: 'error', title: 'Not filed', msg: answer.error });
}

/** Those that move, and those of iPhones and scanners, which no window can draw. */
const sentWhole = /^image\/(?:gif|hei[cf]|tiff)/;

async function upload(contactId: string, file: File): Promise<Filed | Refused> {
  const named = { filename: file.name || `pasted-${Date.now()}.png`, mimeType: file.type || 'application/octet-stream' };
  const document = { entityType: 'contact', entityId: contactId, ...named };
  if (!file.type.startsWith('image/') || sentWhole.test(file.type)) return askWith(fileDocument, document, file);
  const shrunk = await dataAddress(file)
    .then((address) => _zvShrinkImage(address, 1600, 0.82, 3_670_016))
    .catch(() => '');
  const [head = '', dataB64] = shrunk.split(',');
  if (!dataB64) return { ok: false, error: 'could not read the picture' };
  const asJpeg = head.startsWith('data:image/jpeg') && { filename: `${named.filename.replace(/\.\w+$/, '')}.jpg`, mimeType: 'image/jpeg' };
  return ask(uploadDocument, { ...document, ...asJpeg, dataB64, source: 'text' });
}

/** Files that were filed and then would not go: who picks one again means that one, and no second copy. */
const unsent = new Map<string, Filed>();

/** Takes files, or the input in which they were picked. One that fails does not stop the next. */
export async function _smsMacPick(contactId: string, picked: Iterable<File> | HTMLInputElement): Promise<void> {
  const files = [...(picked instanceof HTMLInputElement ? (picked.files ?? []) : picked)].slice(0, mostFiles);
  if (files.length) on._smsClosePops(contactId);
  for (const file of files) {
    const key = [contactId, file.name, file.size, file.lastModified].join();
    const before = unsent.get(key);
    unsent.delete(key);
    const filed = before ?? (await upload(contactId, file));
    forgetOwnDocuments(contactId);
    if (!filed.ok) showToast({ kind: 'error', title: 'Not sent', msg: filed.error || 'upload refused' });
    else if (!(await on._smsSendFile(contactId, filed.document.id, filed.document.filename || file.name)) && !before)
      unsent.set(key, filed);
  }
}

export function takePastedFiles(paste: ClipboardEvent): void {
  const contactId = paste.target instanceof Element && /^smsBox_(.+)/.exec(paste.target.id)?.[1];
  const files = [...(paste.clipboardData?.files ?? [])];
  if (!contactId || !files.length || bringsWords(paste)) return;
  paste.preventDefault();
  void _smsMacPick(contactId, files);
}
