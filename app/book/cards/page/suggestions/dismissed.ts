import { on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';

const storedUnder = (type: string, id: string): string => `zvNaDismiss:${type}:${id}`;

/** The keys of the suggestions that the user doesn't want to see on a record. */
export function dismissed(type: string, id: string): string[] {
  try {
    const keys: unknown = JSON.parse(kept(storedUnder(type, id)) ?? '[]');
    return Array.isArray(keys) ? keys.map(String) : [];
  } catch {
    return [];
  }
}

export async function _zvNaDismiss(type: string, id: string, key: string): Promise<void> {
  keep(storedUnder(type, id), JSON.stringify([...new Set([...dismissed(type, id), key])]));
  await on._zvSuggestRefreshAll();
}

/** Draws the suggestions anew wherever they show. */
export async function _zvSuggestRefreshAll(): Promise<void> {
  const shown = ['next_actions', 'needs_doing'].filter((type) => document.querySelector(`.card[data-edkey="${type}"]`));
  if (shown.length) await on._zvCardRefresh(shown);
}
