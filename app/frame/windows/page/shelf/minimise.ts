import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/icons/icon.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { removePageChips } from '../page-chips.ts';
import { _zvDockAdd } from './shelf.ts';

const typeIcons: Record<string, IconKey> = { company: 'building', contact: 'user', opportunity: 'dollar' };

function logoOf({ companyLogo: own, companyId, id }: Partial<AnyRecord>): string {
  if (typeof own === 'string' && /^(data:image\/|http)/.test(own)) return own;
  const owner = companyId || id;
  return owner ? request(companyLogo, { id: String(owner), fetch: 1 }).path : '';
}

/** The mark of a record on the shelf: a company's logo, else the icon of its type. */
export function _zvDockIconFor(type: string, record: Partial<AnyRecord>): Html {
  const source = type === 'company' ? logoOf(record) : '';
  if (!source) return icon(typeIcons[type] ?? 'text', 13);
  return html`<img src="${source}" width="16" height="16" alt="" onerror="${call('_zvDockLogoFailed', element)}" />`;
}

export function _zvDockLogoFailed(image: HTMLImageElement): void {
  image.outerHTML = icon('building', 13).text;
}

/** Puts a page of the app on the shelf. */
export function _zvPanelMinimize(panel: string): void {
  _zvDockAdd(`panel-${panel}`, 'grid', on._navLocLabel({ kind: 'panel', panel }), () => on.goPanel(panel));
  removePageChips();
  void on.goPanel('summary');
}

/** Puts the record page that is open on the shelf. */
export function _zvPageMinimize(): void {
  const state = on._entityDetailState;
  if (!state) return;
  const { type, id, record } = state;
  const label = displayName(type, record) || `${type} ${id}`;
  _zvDockAdd(`page-${type}-${id}`, _zvDockIconFor(type, record), label, () => on._openEntityPage(type, id), { split: { type, id } });
  removePageChips();
  const preview = document.getElementById('entityDetailOverlay');
  if (preview) preview.remove();
  else if (!on._navGoBack()) void on.goPanel('companies');
}
