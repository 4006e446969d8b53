import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { isHiddenForType } from '../core/extra-fields.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** What was hidden (1) and shown (0) in the open form, to be saved with it. */
    _edtHideDirty: { [field: string]: 0 | 1 } | null;
  }
}
Object.assign(window, { _edtHideDirty: null });

/**
 * Changes which fields the cards of a type leave out. Gives a sentence when that failed; what can't be read is never
 * written over, for it holds the lists of the other types too.
 */
export async function _cardHide(type: string, change: (hidden: string[]) => string[]): Promise<string | undefined> {
  const config = await ask(readConfig, {});
  if ('ok' in config) return config.error;
  const lists = config.hiddenCardFields ?? {};
  const hidden = change([...(lists[type] ?? [])]);
  const answer = await ask(writeConfig, { hiddenCardFields: { ...lists, [type]: hidden } });
  if (!answer.ok) return answer.error;
  on._hiddenCardFields = { ...lists, ...on._hiddenCardFields, [type]: hidden };
  return undefined;
}

/** Whether a field will be hidden once the form is saved. */
export function willHide(type: string, key: string): boolean {
  const pending = on._edtHideDirty?.[key];
  return pending === undefined ? isHiddenForType(type, key) : pending === 1;
}

export const eyeLooks = {
  hidden: { sign: '⊘', tip: 'Hidden on this card — click to show' },
  shown: { sign: '◉', tip: 'Visible — click to hide' },
} as const;

/** Hides a field on the cards of its type, or shows it again; written when the form is saved. */
export function _edtHideToggle(type: string, key: string, eye: HTMLElement): void {
  const hide = !willHide(type, key);
  on._edtHideDirty = { ...on._edtHideDirty, [key]: hide ? 1 : 0 };
  const { sign, tip } = eyeLooks[hide ? 'hidden' : 'shown'];
  Object.assign(eye, { textContent: sign, title: tip, ariaLabel: tip });
  eye.classList.toggle('late', hide);
}

/** Writes the hides of the form; others that were made meanwhile stay. */
export async function _edtHideCommit(type: string): Promise<void> {
  const pending = Object.entries(on._edtHideDirty ?? {});
  on._edtHideDirty = null;
  if (!pending.length) return;
  const failed = await _cardHide(type, (hidden) => {
    const stay = hidden.filter((key) => !pending.some(([changed]) => changed === key));
    return [...stay, ...pending.filter(([, hide]) => hide).map(([key]) => key)];
  });
  if (failed) on.showToast({ kind: 'error', title: 'The hidden fields were not changed', msg: failed });
}
