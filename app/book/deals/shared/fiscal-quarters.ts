/** The fiscal quarter of a moment. Every boundary is a local midnight, and a day that its month lacks runs on into the next. */

export interface FiscalStart {
  month: number;
  day: number;
}

export interface FiscalQuarter {
  /** The year it is named for: that in which the fiscal year ends, or begins when that is in January. */
  fy: number;
  q: number;
  /** `2025-Q2` */
  key: string;
  /** `Q2 2025` when the year begins on 1 January, else `Q2 FY25`. */
  label: string;
  /** Its first and its last millisecond. */
  start: number;
  end: number;
}

/** What can't be a month or a day becomes 1. */
export function start(given?: { month?: unknown; day?: unknown } | null): FiscalStart {
  const within = (value: unknown, most: number): number => {
    const whole = Math.floor(Number(value));
    return whole >= 1 && whole <= most ? whole : 1;
  };
  return { month: within(given?.month, 12), day: within(given?.day, 31) };
}

/** The calendar year in which the fiscal year of a moment began. */
function begunIn(moment: Date, { month, day }: FiscalStart): number {
  const year = moment.getFullYear();
  return moment < new Date(year, month - 1, day) ? year - 1 : year;
}

/** When each month of a moment's fiscal year begins, and, last, when the next year does. */
export function months(moment: Date, from?: Partial<FiscalStart> | null): Date[] {
  const first = start(from);
  const year = begunIn(moment, first);
  return Array.from({ length: 13 }, (_, at) => new Date(year, first.month - 1 + at, first.day));
}

export function of(moment: Date | number | string, from?: Partial<FiscalStart> | null): FiscalQuarter {
  const { month, day } = start(from);
  const time = new Date(moment).getTime();
  const beginning = (year: number, quarter: number): number => new Date(year, month - 1 + quarter * 3, day).getTime();

  const year = begunIn(new Date(time), { month, day });
  const index = [3, 2, 1].find((quarter) => beginning(year, quarter) <= time) ?? 0;
  const [fy, q] = [month === 1 ? year : year + 1, index + 1];
  const named = month === 1 && day === 1 ? String(fy) : `FY${String(fy).slice(-2)}`;
  return { fy, q, key: `${fy}-Q${q}`, label: `Q${q} ${named}`, start: beginning(year, index), end: beginning(year, index + 1) - 1 };
}

export function before(quarter: Pick<FiscalQuarter, 'start'>, from?: Partial<FiscalStart> | null): FiscalQuarter {
  return of(quarter.start - 12 * 3_600_000, from);
}
