/** One measured path beside its floor in the same run, so that the ratio holds on any machine. */
export interface Figure {
  what: string;
  ours: string;
  floor: string;
  /** What is compared with the limit: a ratio, or the figure itself where nothing can be a floor. */
  value: number;
  limit: { atMost: number } | { atLeast: number };
  unit?: string;
}

export function holds({ value, limit }: Figure): boolean {
  return 'atMost' in limit ? value <= limit.atMost : value >= limit.atLeast;
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}

/** Milliseconds that each of the two took, in turns, so that what else the machine does hits both alike. */
export async function inTurns(rounds: number, ours: () => unknown, floor: () => unknown): Promise<{ ours: number; floor: number }> {
  const timed = async (work: () => unknown): Promise<number> => {
    const since = performance.now();
    await work();
    return performance.now() - since;
  };
  const times: [number, number][] = [];
  for (let round = 0; round <= rounds; round += 1) times.push([await timed(ours), await timed(floor)]);
  const [, ...warm] = times;
  return { ours: median(warm.map(([time]) => time)), floor: median(warm.map(([, time]) => time)) };
}

export function tableOf(figures: Figure[]): string {
  const heads = ['', 'ours', 'floor', 'figure', 'limit', ''];
  const rows = figures.map((figure) => {
    const { what, ours, floor, value, limit, unit = '×' } = figure;
    const [word, bound] = 'atMost' in limit ? ['at most', limit.atMost] : ['at least', limit.atLeast];
    return [what, ours, floor, `${value.toFixed(unit === '×' ? 2 : 0)} ${unit}`, `${word} ${bound} ${unit}`, holds(figure) ? 'holds' : 'BROKEN'];
  });
  const widths = heads.map((head, column) => Math.max(head.length, ...rows.map((row) => row[column]?.length ?? 0)));
  return [heads, ...rows].map((row) => row.map((cell, at) => (at ? cell.padStart(widths[at] ?? 0) : cell.padEnd(widths[0] ?? 0))).join('   ')).join('\n');
}
