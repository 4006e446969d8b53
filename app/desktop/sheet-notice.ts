import { type SheetOffer, whatIsNew, whatItHolds } from '#core/shared/sheet-offer.ts';
import { runInFront } from './main-window.ts';
import type { Shell } from './shell.ts';

/** Tells the user of a spreadsheet worth importing, also while the app is hidden. The page shows the same offer. */
export function _sheetNotify(shell: Shell, offer: SheetOffer): void {
  shell.platform.notify({
    title: `${offer.name} looks like a list`,
    subtitle: `${whatItHolds(offer)} · ${whatIsNew(offer)}`,
    body: 'Click to import into zovira with the columns already mapped.',
    silent: true,
    button: 'Import',
    closeButton: 'Not this one',
    pressed() {
      if (shell.mainWindow?.isOpen()) void runInFront(shell, `void window._zvSheetImportOpen?.(${JSON.stringify(offer.id)})`);
    },
  });
}
