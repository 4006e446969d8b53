import { expose, later, loader, type LaterOf, type Loader } from '#core/page/handlers.ts';
import * as handlers from './own-handlers.ts';

const sheets: Loader<typeof import('./sheets/accounts.ts')> = loader(() => import('./sheets/accounts.ts'));
const ofSheets = [
  '_zvFilesAccHighlight',
  '_zvAccOpen',
  '_zvAccCompanies',
  '_zvAccountsImportOpen',
  '_zvAccImport',
  '_zvAccImpBack',
  '_zvRosterLoad',
  '_zvRosterFilter',
  '_zvRosterFilterBar',
  '_zvRosterExport',
] as const;

type Own = typeof handlers & LaterOf<typeof sheets, (typeof ofSheets)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
expose(later(sheets, ofSheets));
