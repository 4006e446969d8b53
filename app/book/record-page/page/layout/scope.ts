import { on } from '#core/page/handlers.ts';
import type { LayoutScope } from '../../shared/layout.ts';

/** Asks for the record's own page whatever the window's mode. */
export const baseScope = '\0';

/** Whose layout is meant; nothing named means the mode that the window is in. */
export function _zvLayoutScope(scope?: string): LayoutScope {
  if (scope === 'room' || scope === 'life') return scope;
  return scope !== baseScope && on._zvUiMode() === 'life' ? 'life' : '';
}
