import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { request } from '#core/shared/route.ts';
import { documentBytes } from '#book/documents/shared/document.ts';
import { projectPhotos, type Photo } from '../shared/project.ts';

const photoWidth = 800;
const mostPhotos = 8;
const longestPicture = 400_000;

/** Opens the builder on a project; its first page gets the latest pictures of the site. */
export async function _zvProjectZoneOpen(projectId: string): Promise<void> {
  try {
    await on._roomOpen(projectId, 'project');
  } catch (error) {
    return void showToast({ kind: 'error', title: 'The zone could not be opened', msg: (error as Error).message });
  }
  const state = on._roomState;
  if (state.companyId !== projectId || state.pf.room || on._rbDraftPending) return;
  const answer = await ask(projectPhotos, { projectId });
  if (answer.ok && state === on._roomState) await _zvPzFillPhotos(answer.photos);
}

/** Puts pictures into the block for them, small enough to travel; one that fails is left out. */
export async function _zvPzFillPhotos(photos: readonly Photo[] = []): Promise<void> {
  const block = on._roomBlocks?.find(({ kind, title = '' }) => kind === 'docs' && /photo/i.test(title));
  if (!block || !photos.length) return;
  let added = 0;
  for (const { id, filename } of photos.slice(0, mostPhotos)) {
    try {
      const answer = await fetch(request(documentBytes, { docId: id }).path);
      const image = answer.ok ? await on._rbShrinkImage(await answer.blob(), photoWidth) : '';
      // The user went on to another zone, or took the block away.
      if (!on._roomBlocks.includes(block)) return;
      if (!image || image.length > longestPicture) continue;
      (block.rows ??= []).push({ label: filename || 'Photo', url: '', image, ofAccount: true });
      added += 1;
    } catch {
      // The others may still come.
    }
  }
  if (!added) return;
  on._rbRender();
  showToast({ kind: 'success', title: `${counted(added, 'site photo')} added` });
}

export { _zvProjectZonePick } from './pick.ts';
