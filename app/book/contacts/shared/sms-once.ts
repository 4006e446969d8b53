import { comparable } from '#book/records/shared/comparable.ts';

export interface TextRow {
  at?: string | number;
  text?: string | null;
  fromMe?: boolean | number;
}

const foldMs = 120_000;

/** A text that was stored twice, as an iMessage and as an SMS or for two numbers of one person, is logged once. The rows come in the order of time. */
export function once<Row extends TextRow>(rows: readonly (Row | null | undefined)[] | null | undefined): Row[] {
  const lastKept = new Map<string, number>();
  const isRepeat = ({ at = '', text, fromMe }: Row): boolean => {
    const words = comparable(text);
    const [key, time] = [`${fromMe ? 'me' : 'them'}:${words}`, new Date(at).getTime()];
    if (words && Math.abs(time - (lastKept.get(key) ?? NaN)) <= foldMs) return true;
    lastKept.set(key, time);
    return false;
  };
  return Array.isArray(rows) ? rows.filter((row): row is Row => Boolean(row) && !isRepeat(row)) : [];
}
