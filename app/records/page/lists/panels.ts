import type { IconKey } from '#core/page/icons/icon.ts';
import { _navIconKey } from '#core/page/icons/stored.ts';
import { panel, panelOf, removePanel } from '#core/page/panels.ts';
import { _edtDefByType, listLabel, readTypes } from '../types.ts';

interface ListPanel {
  key: string;
  type: string;
  icon: IconKey;
}

const builtIn: ListPanel[] = [
  { key: 'companies', type: 'company', icon: 'building' },
  { key: 'allcontacts', type: 'contact', icon: 'users' },
  { key: 'opportunities', type: 'opportunity', icon: 'handshake' },
  { key: 'custom:lead', type: 'lead', icon: 'leads' },
  { key: 'custom:partner', type: 'partner', icon: 'link' },
  { key: 'custom:product', type: 'product', icon: 'package' },
];

function addPanel({ key, type, icon }: ListPanel): void {
  const open = async (place: HTMLElement): Promise<void> => (await import('./open.ts')).openListPage(place, type);
  const refresh = async (): Promise<void> => (await import('./list.ts')).loadList(type);
  panel({ key, label: listLabel(type), icon, open, refresh, tables: [type] });
}

const added = new Set<string>();

/** Gives every record type that users, packs or imports brought a page of its own, and takes away those of types that are gone. */
export async function syncTypePanels(): Promise<void> {
  await readTypes();
  for (const type of added) if (!Object.hasOwn(_edtDefByType, type) && added.delete(type)) removePanel(`custom:${type}`);
  for (const [type, definition] of Object.entries(_edtDefByType)) {
    const key = `custom:${type}`;
    if (panelOf(key)) continue;
    addPanel({ key, type, icon: _navIconKey({ id: key, icon: definition?.icon }) });
    added.add(type);
  }
}

export function addListPanels(): void {
  for (const one of builtIn) addPanel(one);
}

export function panelFor(type: string): string {
  return builtIn.find((one) => one.type === type)?.key ?? `custom:${type}`;
}
