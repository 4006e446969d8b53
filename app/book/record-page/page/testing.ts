import { expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { showPanel } from '#core/page/panels.ts';
import { registerSection, type Section } from '#core/page/sections.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import type { LayoutEntry } from '../shared/layout.ts';

/** What the record page calls of other features. */
const others = {
  _aiSetMode: () => {},
  _ccRegistrySyncFromLayout: () => {},
  _builtinEntityDef: () => null,
  _crResearchBtn: () => '',
  _edtDef: () => undefined,
  _edtDefByType: {},
  _entityContactObjs: {},
  _fmChoicesOf: () => undefined,
  _fmLabelInput: () => ({}),
  _fmFields: {},
  _fmKindOf: (type: string, field: string) => on._edtDef(type)?.fieldTypes?.[field],
  _fmDeleted: {},
  _hiddenMetaFields: new Set(),
  _mailCompose: async () => {},
  _navGoBack: () => true,
  _navLocLabel: () => 'Companies',
  _navStack: [],
  _navTrack: () => {},
  _shareResolveRooms: async () => [],
  _zvContactPicture: () => undefined,
  _zvExportChip: () => {},
  _zvUiMode: () => 'work',
  switchPanel: showPanel,
  trackRecentView: () => {},
  _pruneRecentlyViewed: () => {},
};

export interface Board extends Served {
  /** The layout as the server has it. */
  stored(): LayoutEntry[];
}

let served: Served | undefined;
let layout: LayoutEntry[] = [];

/** A card that says its own name; `given` changes it. */
export function section(type: string, given: Partial<Section> = {}): void {
  registerSection({ type, label: type, renderEntity: () => html`<p>${type}</p>`, ...given });
}

/** Opens the page of a record whose type has this layout. What the configuration holds is read once. */
export async function openBoard(entries: LayoutEntry[], type = 'boat', config: object = {}): Promise<Board> {
  layout = entries;
  openFrame();
  if (!served) {
    served = serve({
      'GET /api/entity-layout': () => ({ ok: true, layout: structuredClone(layout) }),
      'POST /api/entity-layout': (sent: { layout: LayoutEntry[] }) => ((layout = sent.layout), { ok: true }),
      '/api/entity-signals': { ok: true, address: false },
      '/api/entity-types': { ok: true, types: {} },
      '/api/config': config,
      '/api/company-customer': { ok: false, error: 'none' },
    });
    expose(others);
    await import('./second-half.ts');
  }
  served.asked.length = 0;
  await on._openEntityPage(type, 'b-1', { id: 'b-1', name: 'Nautilus' });
  return { ...served, stored: () => layout };
}

/** What the page shows, card by card. */
export function cards(): string[] {
  return [...document.querySelectorAll<HTMLElement>('.card[data-edkey]')].map(
    (card) => card.querySelector('[data-cardbody]')?.textContent.trim() ?? '',
  );
}
