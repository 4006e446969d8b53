import { ask, noServer } from '#core/page/ask.ts';
import { dataAddress } from '#core/page/data-address.ts';
import { on } from '#core/page/handlers.ts';
import { openMenu } from '#core/page/kit/menu.ts';
import { choosePicture, squareOf } from '#core/page/square-image.ts';
import type { TableName } from '#core/shared/records.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';

const mostBytes = 2_000_000;
/** What can be shown as it is; phones and printers' files come in others. */
const shownAsIs = /^image\/(?:a?png|jpeg|gif|webp|avif|bmp|svg\+xml|x-icon|vnd\.microsoft\.icon)$/;

function tell(kind: 'success' | 'warning' | 'error', title: string, msg?: string): void {
  on.showToast({ kind, title, ...(msg && { msg }) });
}

function isPicture(file: File | undefined): file is File {
  if (file?.type.startsWith('image/')) return true;
  tell('warning', 'Pick an image file');
  return false;
}

/** Stores a picture in a field of a record and shows it; gives the sentence that says why that failed. */
async function store(entityType: string, entityId: string, key: string, value: string): Promise<string | undefined> {
  const answer = await ask(saveFieldValue, { entityType: entityType as TableName, entityId, key, value });
  if (!answer.ok) return answer.error;
  showOnPage(entityType, entityId, key, value);
  return undefined;
}

function showOnPage(type: string, id: string, key: string, value: string): void {
  const page = on._entityDetailState;
  if (page?.type !== type || page.id !== id) return;
  page.record[key] = value;
  void on._entityDetailRefresh();
}

/** Sets the logo of a record; it is stored as the file is, see-through parts and all. */
export async function _zvLogoSetFromFile(
  entityType: string,
  entityId: string,
  key: string | undefined,
  file: File | undefined,
): Promise<void> {
  if (!isPicture(file)) return;
  if (file.size > mostBytes) return tell('warning', 'Image too large', 'Keep it under ~2MB.');
  if (!shownAsIs.test(file.type)) return tell('error', 'Could not read that picture', 'Save it as a PNG or JPG first.');
  const field = key || 'logo';
  try {
    const failed = await store(entityType, entityId, field, await dataAddress(file));
    if (failed) return tell('error', failed === noServer ? 'Logo error' : 'Logo failed', failed);
    // Else the next look at the company's website would put its own there.
    if (field === 'companyLogo') await store(entityType, entityId, 'companyLogoFrom', 'user');
    tell('success', 'Logo updated');
  } catch (error) {
    tell('error', 'Logo error', error instanceof Error ? error.message : undefined);
  }
}

/** Sets the face of a record, cut to a square. */
export async function _zvFaceSetFromFile(entityType: string, entityId: string, file: File | undefined): Promise<void> {
  if (!isPicture(file)) return;
  const square = await squareOf(file, { side: 320, above: 0.35 }).catch(() => undefined);
  if (!square) return tell('error', 'Could not read that picture');
  const failed = await store(entityType, entityId, 'photo', square.toDataURL('image/jpeg', 0.86));
  if (failed) tell('error', failed === noServer ? 'Photo error' : 'Photo failed', failed);
  else tell('success', 'Photo updated');
}

/** Takes the face off a record. It goes from the page at once; one that could not be taken off comes back when the record is read. */
export async function _zvFaceClear(entityType: string, entityId: string): Promise<void> {
  showOnPage(entityType, entityId, 'photo', '');
  await ask(saveFieldValue, { entityType: entityType as TableName, entityId, key: 'photo', value: '' });
}

function dropped(drop: DragEvent): File | undefined {
  drop.preventDefault();
  drop.stopPropagation();
  on._zvDropOverlayReset();
  return drop.dataTransfer?.files[0];
}

export async function _zvLogoDrop(drop: DragEvent, entityType: string, entityId: string, key?: string): Promise<void> {
  const file = dropped(drop);
  if (file) await _zvLogoSetFromFile(entityType, entityId, key, file);
}

export async function _zvFaceDrop(drop: DragEvent, entityType: string, entityId: string): Promise<void> {
  const file = dropped(drop);
  if (file) await _zvFaceSetFromFile(entityType, entityId, file);
}

export async function _zvLogoChoose(entityType: string, entityId: string, key: string): Promise<void> {
  const file = await choosePicture();
  if (file) await _zvLogoSetFromFile(entityType, entityId, key, file);
}

async function chooseFace(entityType: string, entityId: string): Promise<void> {
  const file = await choosePicture();
  if (file) await _zvFaceSetFromFile(entityType, entityId, file);
}

/** Chooses the face of a record, or first asks whether the one it has is to be changed or taken off. */
export async function _zvFaceMenu(slot: Element, entityType: string, entityId: string, hasFace: boolean): Promise<void> {
  if (!hasFace) return chooseFace(entityType, entityId);
  openMenu(slot, [
    { label: 'Change the picture', icon: 'image', run: () => chooseFace(entityType, entityId) },
    { label: 'Remove the picture', icon: 'trash', run: () => _zvFaceClear(entityType, entityId) },
  ]);
}
