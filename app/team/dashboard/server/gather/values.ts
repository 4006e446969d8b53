// How the stored values of a record are read.
import type { Window } from '../../shared/windows.ts';

export const ms = (time: unknown): number => Date.parse(String(time ?? '')) || 0;
export const within = ({ since, until }: Window, at: number): boolean => at >= since && at <= until;
export const text = (value: unknown): string => (typeof value === 'string' ? value : '');
