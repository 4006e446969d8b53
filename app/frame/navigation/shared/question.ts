import { rawLines } from '#core/shared/raw-lines.ts';

const question = new RegExp(
  rawLines`
  ^(?:what|when|where|which|who|whose|whom|why|how|did|does|do|is|are|was|were|has|have|can|could|should|will)\s|\?$
`,
  'i',
);
/** What says nothing of what is asked about. */
const small = new RegExp(
  rawLines`
  ^(?:what|when|where|which|who|whose|whom|why|how|did|does|do|done|is|are|was|were|be|been|has|have|had|can|could|should|will|would|the|a|an|of|
  for|to|from|in|on|at|by|with|about|and|or|i|you|he|she|they|it|we|me|us|them|him|my|our|your|his|her|its|their|this|that|these|those|there|any|
  last|next|still|ever|yet|much|many|long|say|said|tell|told|write|wrote|written|talk|talked|speak|spoke|hear|heard|get|got|know|need|want)$
`,
  'i',
);

/** What a whole question is about: its telling words, then the names among them. Nothing for what is no question. */
export function askedAbout(typed: string): string[] {
  const text = typed.trim();
  const words = text.match(/[\p{L}\p{M}\p{N}](?:[^\s,;:?!"“”]*[\p{L}\p{M}\p{N}])?/gu) ?? [];
  if (words.length < 3 || !question.test(text)) return [];
  const telling = words.map((word) => (small.test(word) ? '' : word.replace(/['’]s$/, '')));
  const names = telling.map((word) => (/^\p{Lu}/u.test(word) ? word : '')).join(' ');
  return [...new Set([telling.filter(Boolean).join(' '), ...names.split(/ {2,}/).map((name) => name.trim())])].filter(Boolean);
}
