/** Kept with a connection that Google has ended. */
export interface GoogleLoss {
  at: string;
  /** How long the connection had lasted; null when nobody knows. */
  days: number | null;
  /** Google ends the connections of an app that is still being tested after seven days. */
  likelyTesting: boolean;
}

/** Whether Google refused because the connection has ended, and not for the moment. */
export function isLost(message: unknown): boolean {
  return /invalid_grant|expired or revoked|has been expired|token has been revoked/i.test(String(message));
}

export function lostInfo(connectedAt: string | undefined, now: number): GoogleLoss {
  const since = now - Date.parse(connectedAt ?? '');
  const days = since >= 0 ? Math.round(since / 8_640_000) / 10 : null;
  return { at: new Date(now).toISOString(), days, likelyTesting: days !== null && days >= 6.5 && days <= 8 };
}
