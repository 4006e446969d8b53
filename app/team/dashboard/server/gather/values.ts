// How the stored values of a record are read.
import { instantOf } from '#book/records/shared/calendar-day.ts';
import type { Window } from '../../shared/windows.ts';

/** A bare day begins with this computer's midnight. */
export function ms(time: unknown): number {
  const written = String(time ?? '');
  return instantOf(written) || Date.parse(written) || 0;
}
export const within = ({ since, until }: Window, at: number): boolean => at >= since && at <= until;
export const text = (value: unknown): string => (typeof value === 'string' ? value : '');
