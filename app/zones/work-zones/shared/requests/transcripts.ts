/** A page tells that a call has a transcript, and its readers ask the one who holds the call for it. */
import { phrase } from '#core/shared/phrase.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';

export interface TranscriptAsk {
  key: string;
  cid: string;
  callId: string;
  title: string;
  by: string;
  email: string;
  at: string;
}
declare module '#zones/hub/shared/work-zone.ts' {
  interface WorkZone {
    txAsks?: TranscriptAsk[];
  }
}

export const FORM = 'wz_transcript';
const MAX_KEPT = 200;

export const has = ({ transcript }: { transcript?: string }): boolean => Boolean(transcript?.trim());

const inLine = (value: string | undefined, most: number): string => cut(value?.replace(/\s+/g, ' ').trim(), most);

interface Form {
  fields: Readonly<Record<string, string>>;
  by: string;
  email: string;
  at: string;
}
/** Files a request on the record that is given, and tells the task for it; nothing for one that was made before. */
export function take(
  wz: Pick<WorkZone, 'txAsks'>,
  { fields, by, email: from, at }: Form,
): { cid: string; subject: string; notes: string; at: string } | undefined {
  const [cid, callId] = [inLine(fields['accountId'], 48), inLine(fields['callId'], 48)];
  const [key, email] = [inLine(fields['key'], 64) || cut(at, 30), cut(from.trim().toLowerCase(), 120)];
  const { txAsks = [] } = wz;
  if (!cid || !callId || txAsks.some((ask) => ask.key === key || (ask.callId === callId && ask.email === email))) return undefined;
  const [title, asker] = [inLine(fields['title'], 160) || 'a call', inLine(by, 90) || email || 'A reader'];
  wz.txAsks = [...txAsks, { key, cid, callId, title, by: asker, email, at }].slice(-MAX_KEPT);
  const where = phrase(' to ', email);
  return {
    cid,
    subject: `${asker} asked for the full transcript of ${title}`,
    notes: `Asked from their zone page. Open the call in zovira and send the transcript${where}. The page carries the summary only.`,
    at,
  };
}
