import { on } from '#core/page/handlers.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Person, Summary } from '../shared/net-zone.ts';

/** The list as it was read last. */
export const _zvNz: { zones: Summary[] } = { zones: [] };

export function who({ name, email }: Pick<Person, 'name' | 'email'>): string {
  return name || email;
}

export function sayRefused(title: string, { error }: Refused): void {
  on.showToast({ kind: 'error', title, msg: error || 'Try again.' });
}

/** Keeps a button from a second press, under another word where one is given, until `work` is done. */
export async function whilePressed<Result>(pressed: Element | null | undefined, work: Promise<Result>, word?: string): Promise<Result> {
  if (!(pressed instanceof HTMLButtonElement)) return work;
  const before = [...pressed.childNodes];
  pressed.disabled = true;
  if (word) pressed.textContent = word;
  return work.finally(() => {
    pressed.disabled = false;
    pressed.replaceChildren(...before);
  });
}
