// The one zone that the builder holds.
import { on } from '#core/page/handlers.ts';
import type { Block, BlockRow } from '#zones/hub/shared/blocks.ts';
import { _rbId } from '../shared/blocks.ts';
import type { Prefill, ZoneKey } from '../shared/routes.ts';

export interface RoomState {
  /** The record that the zone is about, of whatever type. */
  companyId: string;
  entityType: string;
  variant: string;
  roomId: string;
  pf: Prefill;
  /** The page that Back leads to. */
  origin: string;
  opps: { id: string; name: string; stage: string }[];
  mount?: string;
  inline?: boolean;
  live?: boolean;
}

export let _roomState: RoomState;
/** Raw: with hidden blocks, and with readers who have left the zone. */
export let _roomBlocks: Block[] = [];
export let _rbOpenId: string = '';

export function holdZone(state: RoomState): void {
  _roomState = state;
}

/** Drafts that are stored may hold blocks without an id, which nothing could change. */
export function holdBlocks(blocks: Block[]): void {
  _roomBlocks = blocks.map((block) => (block.id ? block : { ...block, id: _rbId() }));
}

export function openEditor(id: string): void {
  _rbOpenId = id;
}

/** Documents whose pages are still being drawn: a publish waits for them. */
export const drawing: Map<BlockRow, Promise<unknown>> = new Map();

export function _rbFind(id: string): Block | undefined {
  return _roomBlocks.find((block) => block.id === id);
}

/** Changes a block that is still there, and draws the canvas again. */
export function editBlock(id: string, edit: (block: Block) => unknown): void {
  const block = _rbFind(id);
  if (!block) return;
  edit(block);
  on._rbRender();
}

export function zoneKey(): ZoneKey {
  const { entityType, companyId: entityId, variant, pf } = _roomState;
  return { entityType, entityId, variant, ...(pf.room && { roomId: pf.room.id }) };
}

/** The user's logo on the page; a new one starts with that of the settings. */
export function ownLogo({ room, sharedBy }: Prefill): string {
  return (room ? room.content?.logoMine : sharedBy?.logo) ?? '';
}

export function byId<Found extends HTMLElement = HTMLInputElement>(id: string): Found | null {
  return document.querySelector<Found>(`#${CSS.escape(id)}`);
}

export function boxes(selector: string): HTMLInputElement[] {
  return [...document.querySelectorAll<HTMLInputElement>(`#rbLeft ${selector}`)];
}

export function cardOf(id: string = ''): HTMLElement | null {
  return document.querySelector(`.rb-block[data-id="${CSS.escape(id)}"]`);
}

export function tell(kind: 'success' | 'info' | 'warn' | 'error', title: string, msg?: string): void {
  on.showToast({ kind, title, msg });
}

/** Writes one of the builder's status lines. */
export function writeLine(id: string, text: string, tone: '' | 'ok' | 'late' = ''): void {
  const line = byId<HTMLElement>(id);
  if (line) Object.assign(line, { textContent: text, className: `sm ${tone || 'muted'}` });
}

export function chooseFile(accept: string, take: (file: File) => unknown): void {
  const chooser = Object.assign(document.createElement('input'), { type: 'file', accept });
  chooser.addEventListener('change', () => chooser.files?.[0] && take(chooser.files[0]));
  chooser.click();
}
