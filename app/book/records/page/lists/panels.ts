import { on } from '#core/page/handlers.ts';
import type { IconKey } from '#core/page/icons/icon.ts';
import { _navIconKey } from '#core/page/icons/stored.ts';
import { panel, panelOf, removePanel, shownPanel } from '#core/page/panels.ts';
import { _edtDefByType, listLabel, readTypes } from '../types.ts';

interface ListPanel {
  key: string;
  type: string;
  icon: IconKey;
  /** What else people call these records. */
  also?: string;
}

const builtIn: ListPanel[] = [
  { key: 'companies', type: 'company', icon: 'building', also: 'accounts customers clients' },
  { key: 'allcontacts', type: 'contact', icon: 'users', also: 'people' },
  { key: 'opportunities', type: 'opportunity', icon: 'handshake', also: 'deals' },
  { key: 'custom:lead', type: 'lead', icon: 'leads' },
  { key: 'custom:partner', type: 'partner', icon: 'link' },
  { key: 'custom:product', type: 'product', icon: 'package' },
];

function addPanel({ key, type, icon, also }: ListPanel): void {
  panel({
    key,
    label: listLabel(type),
    also,
    icon,
    open: async (place) => {
      // Back and Forward track nothing, and say so only while they ask for the page.
      const isReturn = Boolean(on._navSuppress);
      return (await import('./open.ts')).openListPage(place, type, isReturn);
    },
    refresh: async () => (await import('./list.ts')).refreshList(type),
    tables: [type],
  });
}

const added = new Set<string>();

/** Gives every record type that users, packs or imports brought a page of its own, and takes away those of types that are gone. Tells whether any page is new. */
export async function syncTypePanels(): Promise<boolean> {
  await readTypes();
  let isNews = false;
  for (const type of added) {
    if (Object.hasOwn(_edtDefByType, type) || !added.delete(type)) continue;
    // Another window may have removed the type whose records this one shows.
    if (shownPanel() === `custom:${type}`) void on.goPanel('summary');
    removePanel(`custom:${type}`);
  }
  for (const [type, definition] of Object.entries(_edtDefByType)) {
    const key = `custom:${type}`;
    if (panelOf(key)) continue;
    addPanel({ key, type, icon: _navIconKey({ id: key, icon: definition?.icon }) });
    added.add(type);
    isNews = true;
  }
  return isNews;
}

export function addListPanels(): void {
  for (const one of builtIn) addPanel(one);
}

export function panelFor(type: string): string {
  return builtIn.find((one) => one.type === type)?.key ?? `custom:${type}`;
}

/** Opens the list of a record type; resolves when its rows are drawn. */
export async function goCustomEntity(type: string): Promise<void> {
  const key = panelFor(type);
  if (!panelOf(key)) await syncTypePanels();
  await on.goPanel(key);
}
