import type { Block } from './blocks.ts';
import { zoneBudget, type ZonePayload } from './payload.ts';

export interface Share {
  label: string;
  /** The length of its JSON text. */
  bytes: number;
}

const kilobytes = (size: number): number => Math.round(size / 1024);
/** Only what takes more than this is worth naming. */
const heavy = zoneBudget / 20;

function sizeOf(value: unknown): number {
  try {
    return JSON.stringify(value)?.length ?? 0;
  } catch {
    return 0;
  }
}

function shareOf(block: Block): Share {
  const pictures = (block.rows ?? []).flatMap((row) => [row?.image, row?.pages].flat()).reduce((sum, text) => sum + (text?.length ?? 0), 0);
  const markup = block.html?.length ?? 0;
  const detail = pictures
    ? ` (${kilobytes(pictures)} KB of that is images/slides)`
    : markup
      ? ` (${kilobytes(markup)} KB of that is imported markup)`
      : '';
  return { label: `${block.title || block.kind || 'block'} [${block.kind}]${detail}`, bytes: sizeOf(block) };
}

/** What fills a payload, the largest first. */
export function _roomPayloadBreakdown(payload: ZonePayload): Share[] {
  return Object.entries(payload)
    .flatMap(([key, value]) => (key === 'blocks' && Array.isArray(value) ? value.map(shareOf) : { label: key, bytes: sizeOf(value) }))
    .sort((a, b) => b.bytes - a.bytes);
}

/** The sentence that refuses a payload over the budget; empty for one within it. */
export function overBudget(payload: ZonePayload): string {
  const size = sizeOf(payload);
  if (size <= zoneBudget) return '';
  const named = _roomPayloadBreakdown(payload)
    .filter(({ bytes }) => bytes > heavy)
    .map(({ label, bytes }) => `${label}: ${kilobytes(bytes)} KB`);
  const advice = named.length ? `Remove or shrink what takes the room: ${named.join('; ')}.` : 'Remove some of its blocks.';
  return `This zone is ${kilobytes(size)} KB, and ${kilobytes(zoneBudget)} KB is the most that it may be. ${advice}`;
}
