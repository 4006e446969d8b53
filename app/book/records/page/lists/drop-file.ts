import { takeDropped } from '#core/page/dropped-files.ts';
import { on } from '#core/page/handlers.ts';

async function importFile(type: string, file: File): Promise<void> {
  await on._etImportInto(type);
  const chosen = Object.assign(document.createElement('input'), { type: 'file' });
  const files = new DataTransfer();
  files.items.add(file);
  chosen.files = files.files;
  on.handleUploadFile(chosen);
}

/** A spreadsheet that is dropped on a list is imported into it. */
export function takeDroppedFiles(place: HTMLElement, type: string): void {
  takeDropped(place, ([file]) => file && importFile(type, file));
}
