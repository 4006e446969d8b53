/** One measured path beside its floor in the same run, so that the ratio holds on any machine. */
export interface Figure {
  what: string;
  ours: string;
  floor?: string;
  /** What is compared with the target: a ratio, or the figure itself where nothing can be a floor. */
  value: number;
  target: { atMost: number } | { atLeast: number };
  unit?: string;
}

export interface Section {
  title: string;
  figures: Figure[];
}

export function isKept({ value, target }: Figure): boolean {
  return 'atMost' in target ? value <= target.atMost : value >= target.atLeast;
}

export function median(values: number[]): number {
  const middle = values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];
  if (middle === undefined) throw new Error('Nothing was measured.');
  return middle;
}

export function ms(value: number): string {
  return `${value.toFixed(value < 20 ? 1 : 0)} ms`;
}

export async function timed(work: () => unknown): Promise<number> {
  const since = performance.now();
  await work();
  return performance.now() - since;
}

/** Milliseconds that each of the two took, in turns, so that what else the machine does hits both alike. */
export async function inTurns(rounds: number, ours: () => unknown, floor: () => unknown): Promise<{ ours: number; floor: number }> {
  const times: [number, number][] = [];
  for (let round = 0; round <= rounds; round += 1) times.push([await timed(ours), await timed(floor)]);
  const [, ...warm] = times;
  return { ours: median(warm.map(([time]) => time)), floor: median(warm.map(([, time]) => time)) };
}
