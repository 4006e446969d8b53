import { answerObject } from '#ai/models/shared/answer-object.ts';
import { _flatItem, itemTexts } from '#book/notes/shared/evaluation.ts';
import { namesNobody } from '../../shared/competition.ts';
import type { Extracted } from '../../shared/rating-routes.ts';
import type { ChoiceField } from '../../shared/summary-fields.ts';

const longestText = 1500;
const longestReason = 220;
const textKeys = ['risks', 'objections', 'nextSteps', 'competition', 'decisionProcess'];

function asText(value: unknown): string {
  if (!Array.isArray(value)) return _flatItem(value);
  return itemTexts(value)
    .map((item) => `- ${item.replace(/^[-*•]\s*/, '')}`)
    .join('\n');
}

/** An AI fills the place for competitors also where none was named, or repeats what the account's brief says. */
export function cleanCompetition(text: string): string {
  const plain = text.replaceAll('\r', '').trim();
  const rows = plain.split(/\n|\.\s*-\s+(?=[A-Z])/).map((row) => row.trim());
  const named = rows
    .map((row) => row.replace(/^[-*•]\s*/, ''))
    .filter((row) => {
      const said = row.replace(/\s*\([^)]*\)\s*\.?$/, '').replace(/[.\s]+$/, '');
      return said && !namesNobody(said) && !/\([^)]*\baccount brief\b[^)]*\)\.?$/i.test(row);
    });
  if (!named.length) return '';
  return rows.length === 1 && !/^[-*•]/.test(plain) ? (named[0] ?? '') : named.map((row) => `- ${row}`).join('\n');
}

/** Reads an AI's answer as a deal summary; null for one that holds none. */
export function parse(text: string, fields: readonly ChoiceField[]): Extracted | null {
  const found = answerObject(text);
  if (!found || Array.isArray(found)) return null;
  const why: { [key: string]: string } = {};
  const reasons = (found['why'] ?? {}) as { [key: string]: unknown };
  const read: { [key: string]: string } = Object.fromEntries(textKeys.map((key) => [key, asText(found[key]).trim().slice(0, longestText)]));
  read['competition'] = cleanCompetition(read['competition'] ?? '');
  for (const { key, options } of fields) {
    const option =
      options.find(
        (one) =>
          one.toLowerCase() ===
          String(found[key] ?? '')
            .trim()
            .toLowerCase(),
      ) ?? '';
    read[key] = option;
    const reason = String(reasons[key] ?? '').trim();
    if (option && reason) why[key] = reason.slice(0, longestReason);
  }
  const asOf = String(found['asOf'] ?? '');
  return { ...read, why, asOf: /^\d{4}-\d{2}-\d{2}$/.test(asOf) ? asOf : '' };
}
