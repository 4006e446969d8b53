export type Tone = 'good' | 'warn' | 'bad';

export interface Tile {
  label: string;
  value: string;
  sub?: string;
  tone?: Tone;
  /** Shown while the pointer is over the tile. */
  tip?: string;
  /** Small text beside the value. */
  rate?: string;
}
export interface Stage {
  label: string;
  value: number;
}
export interface Bar {
  label: string;
  sub?: string;
  value: number;
  /** Instead of the value in figures. */
  text?: string;
  tip?: string;
  colour?: string;
}
export interface RateColumn {
  label: string;
  /** From 0 to 1. */
  rate: number;
  /** How many it rests on. */
  n: number;
}
export interface Line {
  label: string;
  values: readonly number[];
  /** Shares from 0 to 1, on a scale of their own. */
  isRate?: boolean;
}
