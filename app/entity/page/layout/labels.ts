import { SECTION_REGISTRY } from '#core/page/sections.ts';
import type { LayoutEntry } from '../../shared/layout.ts';

/** The sections in the order in which a person is offered them. */
export function catalogue(): { type: string; label: string; desc?: string }[] {
  return Object.values(SECTION_REGISTRY);
}

/** The usual title of a card. */
export function _sectionLabelScoped(type: string, entityScope = false): string {
  const section = SECTION_REGISTRY[type];
  return (entityScope && section?.labelEntity) || section?.label || type.replaceAll('_', ' ');
}

/** The title of a card as it stands on the page: the user's own, else the usual one. */
export function titleOf({ type, title, label, ccTitle }: LayoutEntry): string {
  if (title) return title;
  if (type === 'group') return label || 'Combined card';
  return type.startsWith('cc_') ? ccTitle || 'Custom card' : _sectionLabelScoped(type, true);
}
