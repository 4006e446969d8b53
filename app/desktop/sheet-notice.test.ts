import { expect, test, vi } from 'vitest';
import type { SheetOffer } from '#core/shared/sheet-offer.ts';
import type { Notice } from './platform.ts';
import { _sheetNotify } from './sheet-notice.ts';
import type { Shell } from './shell.ts';

const offer: SheetOffer = { id: `a'7`, name: 'list.xlsx', kind: 'companies', companies: 1, people: 0, newCompanies: 0, newPeople: 0 };

test.each<[Partial<SheetOffer>, string]>([
  [{}, '1 company · all already in zovira'],
  [{ kind: 'people', people: 12, newPeople: 3 }, '12 people · 3 new people'],
  [{ kind: 'both', people: 40, companies: 9, newPeople: 8, newCompanies: 2 }, '40 people at 9 companies · 8 new people, 2 new companies'],
])('an offer of %j reads "%s", and opens the import when pressed', (given, subtitle) => {
  const notices: Notice[] = [];
  const mainWindow = { isOpen: () => true, raise: vi.fn(), run: vi.fn(async () => {}) };
  _sheetNotify(
    {
      mainWindow,
      platform: { notify: (notice: Notice) => notices.push(notice), bringForward: () => {}, showInDock: () => {} },
    } as unknown as Shell,
    { ...offer, ...given },
  );
  expect(notices).toMatchObject([{ title: 'list.xlsx looks like a list', subtitle }]);
  notices[0]?.pressed?.();
  expect(mainWindow.raise).toHaveBeenCalled();
  expect(mainWindow.run).toHaveBeenCalledWith(`void window._zvSheetImportOpen?.("a'7")`);
});
