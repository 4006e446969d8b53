/** What each metric of a scorecard is worth in points. */
export const SCORE_WEIGHTS = {
  revenueQTD: 0.01,
  dealsWon: 100,
  dealsNew: 10,
  dealsAdvanced: 10,
  meetingsHeld: 15,
  callsMade: 5,
  callsBooked: 8,
  leadsConverted: 15,
  contactsAdded: 2,
  notesLogged: 2,
  emailsSent: 1,
} as const;
export type ScoreMetric = keyof typeof SCORE_WEIGHTS;

export interface Scorecard {
  name: string;
  email: string;
  /** A small picture as a data URL, or empty. */
  avatar: string;
  points: number;
  /** The scored metrics, and `revenueYTD` and `minutesInApp`, which bring no points. */
  metrics: Record<string, number>;
}

export function pointsOf(metrics: Readonly<Record<string, number>>): number {
  return Math.round(Object.entries(SCORE_WEIGHTS).reduce((sum, [key, weight]) => sum + (metrics[key] ?? 0) * weight, 0));
}

export interface Leaderboard {
  /** Those that have metrics, most points first. */
  cards: Scorecard[];
  totals: Record<ScoreMetric, number>;
  totalPoints: number;
}

export function _teamLeaderboard({ scoreboard = {} }: { scoreboard?: Readonly<Record<string, Partial<Scorecard>>> }): Leaderboard {
  const scored = Object.values(scoreboard).filter((card): card is Scorecard => Boolean(card?.metrics));
  const cards = scored.toSorted((a, b) => (b.points || 0) - (a.points || 0));
  const total = (key: string): number => cards.reduce((sum, { metrics }) => sum + (Number(metrics[key]) || 0), 0);
  const totals = Object.fromEntries(Object.keys(SCORE_WEIGHTS).map((key) => [key, total(key)])) as Leaderboard['totals'];
  return { cards, totals, totalPoints: cards.reduce((sum, { points }) => sum + (points || 0), 0) };
}
