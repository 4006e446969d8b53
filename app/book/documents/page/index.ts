import { expose, later, loader, on, type LaterOf, type Loader } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';

const webPages: Loader<typeof import('./files/web-pages.ts')> = loader(() => import('./files/web-pages.ts'));
const ofWebPages = ['_zvWebResOpen', '_zvWebResLook', '_zvWebResAdd', '_zvWebResRefresh'] as const;

type Later = LaterOf<typeof webPages, (typeof ofWebPages)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Later {}
}
expose(later(webPages, ofWebPages));

// The inbox's Files view, for those who reach it from the menus.
panel({
  key: 'documents',
  label: 'Files',
  also: 'documents',
  icon: 'text',
  tables: ['document', 'folder', 'email', 'email_send'],
  open(place, again) {
    // The account that is open there stays so for whoever comes back; pressed once more, the menu leads to all files.
    if (place.querySelector('#inboxFiles')?.childElementCount) return again ? on._inboxFilesOpenCo('') : on._inboxLoadFiles();
    place.innerHTML = '<section id="inboxFiles" aria-label="Files"></section>';
    return on._inboxFilesOpenCo('');
  },
  refresh: () => on._inboxLoadFiles(),
});

settingsCard({ tab: 'data', sub: 'storage', label: 'Documents folder', icon: 'folder', open: (place) => on._vaultCardOpen(place) });
