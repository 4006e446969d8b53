import { on } from '#core/page/handlers.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import { _clThemeBuild } from '../themes.ts';
import { redraw, redrawPreview } from './screen.ts';

export type Setting = 'accent' | 'density' | 'groupStyle' | 'band' | 'headMap';

/** Changes how the whole card looks. */
export function _clSet(setting: Setting, value: string): void {
  const design = on._clS?.L;
  if (!design) return;
  Object.assign(design, { [setting]: value });
  redraw();
}

/** Begins anew from a theme; what was said of the head stays. */
export function _clTheme(theme: string): void {
  const designing = on._clS;
  if (!designing) return;
  const { accent, band, headMap, sub, hero }: CardDesign = designing.L;
  // A built-in type has stats of its own, some of them counted, until the user chooses others.
  const head = { accent, band, headMap, ...(sub && { sub }), ...(designing.core && { hero }) };
  designing.L = { ..._clThemeBuild(theme, designing.fields, designing.fieldTypes), ...head };
  redraw();
}

/** Names a group while it is typed. */
export function _clGroupName(at: number, label: string): void {
  const group = on._clS?.L.groups[at];
  if (group) group.label = label.trim();
  redrawPreview();
}

/** Adds a group at the end, moves one, or takes one away; its fields are then drawn after the groups. */
export function _clGroupAct(act: 'add' | 'up' | 'remove', at = 0): void {
  const groups = on._clS?.L.groups;
  if (!groups) return;
  if (act === 'add') groups.push({ label: 'New group', fields: [] });
  else if (act === 'remove') groups.splice(at, 1);
  else groups.splice(at - 1, 0, ...groups.splice(at, 1));
  redraw();
  if (act === 'add') document.querySelector<HTMLInputElement>('.cl-group:last-of-type input')?.select();
}
