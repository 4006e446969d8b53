import { expose, later, loader, type LaterOf, type Loader } from '#core/page/handlers.ts';
import './documents/section.ts';
import './documents/viewer-section.ts';
import { _dropInit } from './drop/window-drop.ts';
import './files/files.css';
import * as handlers from './handlers.ts';
import './resources.css';

const webPages: Loader<typeof import('./files/web-pages.ts')> = loader(() => import('./files/web-pages.ts'));
const ofWebPages = ['_zvWebResOpen', '_zvWebResLook', '_zvWebResAdd', '_zvWebResRefresh'] as const;
const sheets: Loader<typeof import('./sheets/accounts.ts')> = loader(() => import('./sheets/accounts.ts'));
const ofSheets = ['_zvFilesAccHighlight', '_zvAccOpen', '_zvAccountsImportOpen', '_zvAccImport', '_zvAccImpBack', '_zvRosterLoad', '_zvRosterFilter', '_zvRosterExport'] as const;

type Own = typeof handlers & LaterOf<typeof webPages, (typeof ofWebPages)[number]> & LaterOf<typeof sheets, (typeof ofSheets)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
for (const own of [handlers, later(webPages, ofWebPages), later(sheets, ofSheets)]) expose(own);
_dropInit();
