/** A mail gateway opens every link of a message seconds after it arrives. Here its visits are told from a person's. */
import { _trackOpenSuspect, _trackParseTs, type TrackedOpens } from './open-suspect.ts';
import type { EmailTrack } from './track.ts';

const SCAN_WINDOW_MS = 10_000;
export const BURST_MS = 3000;
export const PEER_MS = 5000;

export interface ClickVerdict {
  suspect: boolean;
  why: string;
}

export const domainOf = ({ toKey = '' }: EmailTrack): string => toKey.toLowerCase().split('@')[1] ?? '';
export const firstClickOf = ({ firstClickAt, lastClickAt }: EmailTrack): number => _trackParseTs(firstClickAt || lastClickAt);
const seconds = (ms: number): number => Math.max(1, Math.round(ms / 1000));

/** Whether a click came so soon after the send that only a machine can have made it. */
export function isTooSoon({ sentAt }: Pick<EmailTrack, 'sentAt'>, clickedAt: number): boolean {
  const afterSend = clickedAt - _trackParseTs(sentAt);
  return afterSend >= 0 && afterSend < SCAN_WINDOW_MS;
}

function colleagueGap(row: EmailTrack, peers: readonly EmailTrack[]): number | undefined {
  const isColleague = (other: EmailTrack): boolean =>
    other.id !== row.id &&
    Number(other.clickCount) > 0 &&
    domainOf(other) === domainOf(row) &&
    other.toKey?.toLowerCase() !== row.toKey?.toLowerCase() &&
    (!other.lastUa || !row.lastUa || other.lastUa === row.lastUa);
  const gaps = domainOf(row) ? peers.filter(isColleague).map((other) => Math.abs(firstClickOf(other) - firstClickOf(row))) : [];
  return gaps.find((gap) => gap <= PEER_MS);
}

function whySuspect(row: EmailTrack, peers: readonly EmailTrack[]): string {
  const [clicks, links] = [Number(row.clickCount), row.clickedLinks?.length ?? 0];
  if (!(clicks > 0)) return '';
  if (isTooSoon(row, firstClickOf(row)))
    return `clicked ${Math.round((firstClickOf(row) - _trackParseTs(row.sentAt)) / 1000)} s after the send`;
  const span = _trackParseTs(row.lastClickAt || row.firstClickAt) - firstClickOf(row);
  if ((links >= 2 || clicks >= 3) && span >= 0 && span < BURST_MS)
    return `${links >= 2 ? `${links} links` : `${clicks} clicks`} within ${seconds(span)} s`;
  const gap = colleagueGap(row, peers);
  return gap === undefined ? '' : `a colleague at ${domainOf(row)} clicked within ${seconds(gap)} s, same browser`;
}

export function classifyRow(row: EmailTrack, peers: readonly EmailTrack[] = []): ClickVerdict {
  const why = whySuspect(row, peers);
  return { suspect: why !== '', why };
}

/** The opens that count as a person's. A scanner that opened the links loaded the pixel too. */
export function genuineOpens(row: (TrackedOpens & Pick<EmailTrack, 'clickSuspect'>) | null | undefined, immediateMs?: number): number {
  return !row || row.clickSuspect || _trackOpenSuspect(row, immediateMs) ? 0 : Math.max(0, Number(row.openCount) || 0);
}
