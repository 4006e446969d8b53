import type { SheetOffer } from '#core/shared/shell.ts';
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
      const { mainWindow, platform } = shell;
      if (!mainWindow?.isOpen()) return;
      mainWindow.raise();
      platform.bringForward();
      void mainWindow.run(`void window._zvSheetImportOpen?.(${JSON.stringify(offer.id)})`).catch(() => {});
    },
  });
}

const companies = (count: number): string => `${count} ${count === 1 ? 'company' : 'companies'}`;

function whatItHolds(offer: SheetOffer): string {
  if (offer.kind === 'companies') return companies(offer.companies);
  if (offer.kind === 'people') return `${offer.people} ${offer.people === 1 ? 'person' : 'people'}`;
  return `${offer.people} people at ${companies(offer.companies)}`;
}

function whatIsNew({ newPeople, newCompanies }: SheetOffer): string {
  const parts = [newPeople && `${newPeople} new people`, newCompanies && `${newCompanies} new companies`].filter(Boolean);
  return parts.join(', ') || 'all already in zovira';
}
