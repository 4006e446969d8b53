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
  /** The last millisecond of the quarter and of the year that the numbers are of; none on cards of older installs. */
  quarterEnd?: number;
  yearEnd?: number;
}

export function pointsOf(metrics: Readonly<Record<string, number>>): number {
  return Math.round(Object.entries(SCORE_WEIGHTS).reduce((sum, [key, weight]) => sum + (metrics[key] ?? 0) * weight, 0));
}

/** `awaited`: nothing was heard of them since the quarter began. */
export type Standing = Scorecard & { awaited?: true };

export interface Leaderboard {
  /** Those that have metrics, most points first. */
  cards: Standing[];
  totals: Record<ScoreMetric, number>;
  totalPoints: number;
}

/** A card of a quarter that has ended keeps what still counts: the year's revenue while the year lasts, and the time in the app. */
function standing(card: Scorecard, now: number): Standing {
  const { quarterEnd = Infinity, yearEnd = 0 } = card;
  if (now <= quarterEnd) return card;
  const { revenueYTD = 0, minutesInApp = 0 } = card.metrics;
  return { ...card, awaited: true, points: 0, metrics: { revenueYTD: now <= yearEnd ? revenueYTD : 0, minutesInApp } };
}

export function _teamLeaderboard(
  { scoreboard = {} }: { scoreboard?: Readonly<Record<string, Partial<Scorecard>>> },
  now: number = Date.now(),
): Leaderboard {
  const scored = Object.values(scoreboard)
    .filter((card): card is Scorecard => Boolean(card?.metrics))
    .map((card) => standing(card, now));
  const cards = scored.toSorted((a, b) => (b.points || 0) - (a.points || 0));
  const total = (key: string): number => cards.reduce((sum, { metrics }) => sum + (Number(metrics[key]) || 0), 0);
  const totals = Object.fromEntries(Object.keys(SCORE_WEIGHTS).map((key) => [key, total(key)])) as Leaderboard['totals'];
  return { cards, totals, totalPoints: cards.reduce((sum, { points }) => sum + (points || 0), 0) };
}
