import { ask } from '#core/page/ask.ts';
import { followDownloads } from '#core/page/download.ts';
import { call, on, wrap } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { request } from '#core/shared/route.ts';
import { type SheetOffer, whatIsNew, whatItHolds } from '#core/shared/sheet-offer.ts';
import { ownSheet, resolveSheet, sheetFile } from '../shared/sheet-offer.ts';
import { takeFile } from './import/file.ts';
import { upload } from './import/state.ts';

/** The offers that this window has shown. */
export const _zvSheetSeen: Set<string> = new Set();

const toastId = (offerId: string): string => `zvSheet-${offerId}`;

/** Offers to import a spreadsheet that turned up, once in each window. */
export function _zvSheetOffer(offer: SheetOffer | null | undefined): void {
  if (!offer?.id || _zvSheetSeen.has(offer.id)) return;
  _zvSheetSeen.add(offer.id);
  const { id, name, sample = [], companies } = offer;
  const names = sample.length ? ` (${sample.join(', ')}${companies > sample.length ? '…' : ''})` : '';
  showToast({
    id: toastId(id),
    kind: 'info',
    persistent: true,
    title: `📊 ${name} looks like a list`,
    msg: `${whatItHolds(offer)}${names} · ${whatIsNew(offer)}. Import with the columns already mapped?`,
    actionLabel: 'Import into zovira',
    onclickJs: call('_zvSheetImportOpen', id),
    onDismiss: () => void ask(resolveSheet, { id, status: 'dismissed' }),
  });
}

/** Downloads the offered sheet; throws a sentence when that fails. */
async function download(id: string): Promise<{ file: File; entity: string }> {
  const answer = await fetch(request(sheetFile, { id }).path);
  if (!answer.ok) {
    const { error } = (await answer.json().catch(() => ({}))) as { error?: string };
    throw new Error(error || `HTTP ${answer.status}`);
  }
  const disposition = answer.headers.get('content-disposition') ?? '';
  const [, exact] = /filename\*=UTF-8''([^;]+)/.exec(disposition) ?? [];
  return {
    file: new File([await answer.blob()], exact ? decodeURIComponent(exact) : 'list.xlsx'),
    entity: answer.headers.get('x-sheet-entity') ?? 'contact',
  };
}

async function load(id: string, { file, entity }: Awaited<ReturnType<typeof download>>): Promise<void> {
  await on.goPanel('upload');
  on.setUploadEntity(entity);
  takeFile(file);
  upload._zvSheetCur = id;
}

/** Opens the import with an offered sheet in it. */
export async function _zvSheetImportOpen(id: string): Promise<void> {
  on.dismissToast(toastId(id));
  let title = 'Could not open the file';
  try {
    const sheet = await download(id);
    title = 'Could not load the sheet';
    await load(id, sheet);
  } catch (error) {
    showToast({ kind: 'error', title, msg: error instanceof Error ? error.message : String(error) });
  }
}

followDownloads((name, { size: bytes }) => /\.(xlsx?|csv)$/i.test(name) && ask(ownSheet, { bytes }));

wrap('onEvent', 'sheet offers', (before) => (event) => {
  if (event.type === 'sheet_offered') _zvSheetOffer(event.offer);
  else if (event.type === 'sheet_settled') on.dismissToast(toastId(event.id));
  before(event);
});
