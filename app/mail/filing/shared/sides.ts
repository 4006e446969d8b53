import type { Side } from '#mail/mailbox/shared/mailbox-side.ts';

// The two sides of the wall, work and life. The first screen needs these few rules, so they stand apart from the rest of it.

export const isSide = (mode: unknown): mode is Side => mode === 'work' || mode === 'life';

const walled = new Set(['company', 'contact', 'opportunity', 'lead']);
/** Whether the lists of a type are parted: records of the others show on both sides. */
export const isWalled = (type: string): boolean => walled.has(type);

/** Whether something on a side shows in a mode; a mode that is no side has no wall. */
export function showsIn(side: Side | '', mode: string | undefined): boolean {
  return !side || !isSide(mode) || side === mode;
}
