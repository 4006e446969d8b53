/** What every screen of this line of work asks first, and what they have in common. */
import { on } from '#core/page/handlers.ts';
import { isCarried } from '#book/records/shared/carried.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { packCards } from '../shared/pack-cards.ts';

export { packCards as _RE_PACK_CARDS };

/** Whether homes are sold here: the record types of buyers' pages and searches are installed. */
export const _reZonesOn = (): boolean => on._edtDef('buyer_zone') !== undefined;
export const _reNeedOn = (): boolean => on._edtDef('buyer_need') !== undefined;

/** What of the pack is on, also where the page has only just begun and knows no record type yet. */
export async function _rePackOn(): Promise<{ zones: boolean; needs: boolean }> {
  if (Object.keys(on._edtDefByType).length) return { zones: _reZonesOn(), needs: _reNeedOn() };
  const { types = {} } = await on._zvNaSharedCtx();
  return { zones: Object.hasOwn(types, 'buyer_zone'), needs: Object.hasOwn(types, 'buyer_need') };
}

/** Whether records of a type are homes that an agent carries. */
export function _reIsCarriedDef(definition: TypeDefinition | null | undefined): boolean {
  return definition ? isCarried(definition) : false;
}
/** The same by the type's name; a bare property is none. */
export function _reIsCarried(type: string): boolean {
  return _reIsCarriedDef(on._edtDef(type) ?? (on._customEntityType === type ? on._customEntityDef : undefined));
}

type Band = readonly [label: string, ink: string, ground: string, bar: string];
/** How well a home fits a search, in words and colours. */
export const _LBFIT: Readonly<Record<'high' | 'mid' | 'low', Band>> = {
  high: ['Strong fit', 'var(--green)', 'var(--green-dim)', 'var(--green)'],
  mid: ['Good fit', 'var(--accent)', 'var(--accent-dim)', 'var(--accent)'],
  low: ['Weak fit', 'var(--muted)', 'var(--surface2)', 'var(--dim)'],
};

/** Says that something failed, and why: an error, or the sentence itself. */
export function _bzFail(title: string, error: unknown): void {
  const msg = error instanceof Error ? error.message : String(error ?? '');
  on.showToast({ kind: 'error', title, msg: msg || undefined });
}

/** Draws the open record page again from what is stored now. */
export async function _reRerenderPage(): Promise<void> {
  if (on._entityDetailState) await on._entityReloadRecord();
}
