/** A day that is still to come, as its buyers see it on their page. */
export interface ComingDay {
  id: string;
  /** `YYYY-MM-DD`. */
  date: string;
  range: string;
  rows: (
    | { kind: 'stop'; n: number; time: string; addr: string; town: string; price: string; facts: string; listingId: string }
    | { kind: 'break'; time: string; label: string; mins: number; breakKind: string }
  )[];
}
declare module '#zones/hub/shared/payload.ts' {
  interface ZonePayload {
    comingDays?: ComingDay[];
  }
}
