import { call, element, on, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton, openDialog, select } from '#core/page/kit.ts';
import { registerSection, SECTION_REGISTRY, type CardContext } from '#core/page/sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import { blocksOf, isCustomCard } from '../../shared/custom-card.ts';
import { _ccResolveBindings } from './bindings.ts';
import { editing, fieldsCard, type Around } from './blocks.ts';
import { _ccResolveComponents, tablesOf } from './components.ts';
import { completed } from './registry.ts';
import { textCard } from './text-card.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    customCards?: Around;
  }
}

/** The layout that was last read for each record type. */
const layouts = new Map<string, LayoutEntry[]>();
const nothing: Around = { _ccBoundRecords: {}, _ccComponentData: {} };

/** All cards of a page share one reading of what stands around its record. */
let reading: { record: AnyRecord; layout: LayoutEntry[]; around: Promise<Around> } | undefined;

function aroundOf({ type, record }: CardContext): Promise<Around> {
  const layout = layouts.get(type) ?? [];
  if (reading?.record === record && reading.layout === layout) return reading.around;
  const around = Promise.all([_ccResolveBindings(type, record, layout), _ccResolveComponents(type, record, layout)]).then(
    ([_ccBoundRecords, _ccComponentData]) => ({ _ccBoundRecords, _ccComponentData }),
  );
  const own = { record, layout, around };
  reading = own;
  // Cards that load later read anew.
  void around.finally(() => setTimeout(() => reading === own && (reading = undefined), 500));
  return around;
}

/** What was read before a change may be old, also where it is still on its way. */
wrap('_zvDataApply', 'custom cards', (before) => (changed) => {
  reading = undefined;
  return before(changed);
});

/** A card as the open page has it, whose layout may be that of another view. */
function entryOf(type: string, cardId: string): LayoutEntry | undefined {
  const open = on._entityDetailState;
  const isCard = (entry: LayoutEntry): boolean => entry.type === cardId;
  return (open?.type === type && open.layout?.find(isCard)) || layouts.get(type)?.find(isCard);
}

function render(cardId: string, { type, record, customCards = nothing }: CardContext): Html | '' {
  const entry = entryOf(type, cardId);
  if (!entry) return '';
  if (entry.ccKind !== 'blocks') return textCard(cardId, type, record);
  const isEdited = editing.has(`${record.id} ${cardId}`);
  return fieldsCard(blocksOf(entry), { cardId, type, record, around: customCards, isEdited });
}

function register({ type: cardId, ccTitle }: LayoutEntry): void {
  if (SECTION_REGISTRY[cardId]) return;
  registerSection({
    type: cardId,
    label: ccTitle || 'Custom card',
    // The layout editor has its own way to make one.
    fits: [],
    get tables() {
      const entry = entryOf(on._entityDetailState?.type ?? '', cardId);
      return entry ? blocksOf(entry).flatMap(tablesOf) : [];
    },
    loadEntity: async (context) => ({ customCards: await aroundOf(context) }),
    renderEntity: (context) => render(cardId, context),
    headerActions({ type, id }) {
      const isText = entryOf(type, cardId)?.ccKind !== 'blocks';
      const press = isText ? call('_ccEditOpen', element, cardId, type, id) : call('_ccCardEdit', cardId);
      return iconButton({ label: isText ? 'Edit' : 'Change the fields of this card', icon: 'pencil', small: true, press });
    },
  });
}

/** Opens or closes the lines of a fields card to changes. */
export function _ccCardEdit(cardId: string): void {
  const key = `${on._entityDetailState?.id} ${cardId}`;
  if (!editing.delete(key)) editing.add(key);
  void on._zvCardRefresh([cardId]);
}

wrap('loadEntityLayout', 'custom cards', (before) => async (type, scope) => {
  const layout = await completed(await before(type, scope));
  layout.filter(isCustomCard).forEach(register);
  layouts.set(type, layout);
  return layout;
});

/** Asks for a new card's title and kind, and puts it on the page that the layout editor shows. */
export function _lmAddCustomCard(): void {
  document.querySelector<HTMLDialogElement>('#ccNewModal')?.close();
  const kinds = [
    { value: 'blocks', label: 'Fields card (add typed fields)' },
    { value: 'text', label: 'Text note' },
  ];
  const dialog = openDialog({
    id: 'ccNewModal',
    title: 'New custom card',
    width: 420,
    body: html`${field({ label: 'Title', more: { id: 'ccNewTitle', placeholder: 'Card title (e.g. Pricing notes)', autofocus: true } })}
      ${select({ label: 'Kind', value: 'blocks', choices: kinds, more: { id: 'ccNewKind' } })}`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element), more: { id: 'ccNewCancel' } }),
      button({ label: 'Create', kind: 'primary', more: { id: 'ccNewCreate', type: 'submit', value: 'ok' } }),
    ],
    closed(how) {
      const [title, kind] = ['ccNewTitle', 'ccNewKind'].map((id) => dialog.querySelector<HTMLInputElement>(`#${id}`)?.value.trim());
      if (how === 'ok') addCard(title || 'Custom card', kind !== 'text');
    },
  });
}

function addCard(ccTitle: string, isFields: boolean): void {
  const state = on._layoutMgrState;
  if (!state) return;
  const random = [...crypto.getRandomValues(new Uint8Array(7))].map((byte) => (byte % 36).toString(36)).join('');
  const own = isFields ? { ccKind: 'blocks' as const, ccBlocks: [], h: 3 } : { ccKind: 'text' as const, h: 2 };
  const entry: LayoutEntry = { type: `cc_${random}`, ccTitle, enabled: true, w: 6, page: state.activePage, ...own };
  register(entry);
  state.layout.push(entry);
  on._layoutMgrRender();
  on._lmAutoSave();
}
