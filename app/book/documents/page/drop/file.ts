import { ask, askWith } from '#core/page/ask.ts';
import { base64Of } from '#core/page/data-address.ts';
import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import type { ShellBridge } from '#core/shared/shell.ts';
import { fileByPath, fileDocument, uploadDocument, type Document, type Filed, type Owner } from '../../shared/document.ts';
import { _formatBytes } from '../../shared/file-tree.ts';
import { tell } from '../tell.ts';

export { base64Of as _fileToBase64 };

const megabyte = 1024 ** 2;
const _ZV_DOC_MAX = 4 * 1024 * megabyte;
/** Larger files never become base64 text. */
const largestAsText = 8 * megabyte;
const slowBytes = 50 * megabyte;

let _zvPathWarned = false;

/** Where a dropped file lies on this computer; empty in a plain browser, and for one that is no file there. */
export function _zvFilePath(file: File): string {
  const { zvPathForFile } = window as Partial<ShellBridge>;
  try {
    const path = zvPathForFile?.(file) || (file as { path?: string }).path;
    if (path) return path;
  } catch {
    return '';
  }
  if (!zvPathForFile && !_zvPathWarned && navigator.userAgent.includes('Electron')) {
    _zvPathWarned = true;
    console.warn('[docs] file-path bridge missing — drops will COPY, not move. Ship preload.cjs and relaunch fully (⌘Q, not refresh).');
    tell.warning('Files will copy, not move', 'The updated preload.cjs is not loaded — quit the app fully and relaunch.');
  }
  return '';
}

/** Files a file on a record: it is moved where its path is known, and sent otherwise. Fails with the server's sentence. */
export async function _zvDocFile(
  file: File,
  entityType: string,
  entityId: string,
  { stream = false }: { stream?: boolean } = {},
): Promise<Filed> {
  const sent = { entityType, entityId, filename: file.name || 'file', mimeType: file.type || 'application/octet-stream' };
  const sourcePath = _zvFilePath(file);
  let answer = sourcePath ? await ask(fileByPath, { ...sent, sourcePath }) : undefined;
  if (!answer || 'sendBytes' in answer)
    answer = await (stream || file.size > largestAsText
      ? askWith(fileDocument, sent, file)
      : ask(uploadDocument, { ...sent, dataB64: await base64Of(file) }));
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

/** Files them one after another, with the footer telling how far it is, and `say` too. Each that fails is told, and stops no other. */
export async function fileAll(
  files: readonly File[],
  { entityType, entityId }: Owner,
  say: (words: string) => void = () => {},
): Promise<Document[]> {
  const status = on._procStatus(`Adding ${counted(files.length, 'file')}…`);
  const filed: Document[] = [];
  for (const [at, file] of files.entries()) {
    const size = _formatBytes(file.size);
    const words = `Uploading ${at + 1} of ${files.length}: ${file.name}${file.size > slowBytes ? ` (${size} — streaming, a minute or two)` : ''}…`;
    status.step(words);
    say(words);
    if (file.size > _ZV_DOC_MAX) {
      tell.failed('File too large', `${file.name} is ${size} (max 4 GB)`);
      continue;
    }
    await on._zvDocFile(file, entityType, entityId).then(
      ({ document }) => filed.push(document),
      (error: Error) => tell.failed('Upload failed', `${file.name}: ${error.message}`),
    );
  }
  if (filed.length) status.done(`${filed.length} added`);
  else status.error('Upload failed');
  say('');
  return filed;
}

/** Lets the user choose files. */
export function chooseFiles(take: (files: File[]) => unknown): void {
  const chooser = Object.assign(document.createElement('input'), { type: 'file', multiple: true });
  chooser.addEventListener('change', () => void take([...(chooser.files ?? [])]));
  chooser.click();
}
