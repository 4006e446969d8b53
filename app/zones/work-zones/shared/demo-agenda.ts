/** The agenda of a demonstration: the bullets that are about it, in what a model or a person wrote. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import type { AgendaEntry } from '#zones/hub/shared/payload.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { MAX_BODY } from './demo-plan.ts';

const mostItems = 20;
const isAboutDemo = new RegExp(
  rawLines`
    \b(?:
      show|demo\w*|walk|screen|live|click|open|present|play|compare|highlight|start|begin|end|close|ask|question|introduc\w*|
      let them|have them|prove|example|data|dashboard|report|feature|set ?up|workflow|integration|price|next step
    )\b
  `,
  'i',
);

/** Whatever stands under the steps of a demonstration is about it. */
const isStep = /^(?:open with|show|ask|close with)\b/i;

/** Of the account's customer zone that was published last. */
export function agendaFor(zones: readonly Partial<Zone>[], accountId: string): AgendaEntry[] {
  const own = zones.filter(
    (zone) => zone.entityId === accountId && isLive(zone) && !zone.teamZone && (zone.entityType || 'company') === 'company',
  );
  const [latest] = own.toSorted((a, b) => (b.publishedAt ?? '').localeCompare(a.publishedAt ?? ''));
  return firstOf(latest?.content?.agenda, Infinity)
    .filter(({ label }) => label)
    .slice(0, mostItems)
    .map(({ time, label, who }) => ({ time: cut(time, 20), label: cut(label, 160), who: cut(who, 60) }));
}

interface Part {
  lines: string[];
  hasHeading: boolean;
  isStep: boolean;
  bullets: number;
  dropped: number;
  others: number;
}
const newPart = (heading?: string): Part => ({
  lines: heading === undefined ? [] : [`### ${heading}`],
  hasHeading: heading !== undefined,
  isStep: isStep.test(heading ?? ''),
  bullets: 0,
  dropped: 0,
  others: 0,
});

/** A plan without the bullets that are not about the demonstration; a part that loses all of them goes whole. */
export function scrub(text: string): string {
  const plain = text
    .replace(/^```\w*/, '')
    .replace(/```$/, '')
    .replaceAll('\r', '')
    .trim();
  const parts: Part[] = [newPart()];
  for (const line of plain.split('\n').map((one) => one.trimEnd())) {
    const part = parts.at(-1)!;
    const heading = /^#{1,4} +(.*)/.exec(line)?.[1];
    const bullet = /^\s*(?:[-*•]|\d+[.)])\s+(.*)/.exec(line)?.[1];
    if (heading !== undefined) parts.push(newPart(heading.slice(0, 80)));
    else if (bullet === undefined) {
      part.lines.push(line);
      if (line) part.others += 1;
    } else if (part.isStep || isAboutDemo.test(bullet)) {
      part.lines.push(`- ${bullet}`);
      part.bullets += 1;
    } else part.dropped += 1;
  }
  const stays = ({ hasHeading, bullets, dropped, others }: Part): boolean => !hasHeading || bullets > 0 || (others > 0 && !dropped);
  return parts
    .filter(stays)
    .flatMap(({ lines }) => lines)
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
    .slice(0, MAX_BODY);
}

/** The bullets that follow a line with this label alone, until the first other line. */
export function bulletsUnder(text: string, label: string): string[] {
  const lines = text.split('\n').map((line) => line.trim());
  const start = lines.findIndex((line) => line.replace(/:$/, '').toLowerCase() === label.toLowerCase());
  const found: string[] = [];
  for (const line of start < 0 ? [] : lines.slice(start + 1)) {
    const bullet = /^[•*-] (.*)/.exec(line)?.[1];
    if (bullet !== undefined) found.push(bullet.trim().slice(0, 240));
    else if (line) break;
  }
  return found;
}
