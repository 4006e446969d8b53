/** A year as people write it: "26" is 2026, and "85" is 1985. */
export const fullYear = (year: string): number => Number(year) + (year.length > 2 ? 0 : Number(year) < 50 ? 2000 : 1900);
