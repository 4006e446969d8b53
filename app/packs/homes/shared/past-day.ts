/** A day on which a household saw homes, with what its own people thought of them. */
export interface PastDay {
  /** Empty for showings that belong to no day. */
  id: string;
  date: string;
  name: string;
  /** The day in words. */
  summary: string;
  stops: {
    key: string;
    at: string;
    label: string;
    sub: string;
    said: { who: string; answers: [question: string, answer: string][]; note: string }[];
  }[];
}
declare module '#zones/hub/shared/payload.ts' {
  interface ZonePayload {
    pastDays?: PastDay[];
  }
}
