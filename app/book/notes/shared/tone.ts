import { textOf, type Note } from './note.ts';

/** "Late March", "issue the invoice", "would like" and a "risk assessment" say nothing of a mood, so such words stand in no list. */
const words = (list: string): ReadonlySet<string> => new Set(list.split(' '));
const good = words(
  'good great excellent happy pleased excited love loves loved likes liked positive interested keen impressed perfect agreed agrees approved won win signed thanks strong helpful progress ready eager enjoyed delighted thrilled renewed recommends smooth amazing awesome fantastic wonderful superb brilliant lovely fun useful 👍 ❤ 😍 🎉 🙌',
);
const bad = words(
  'bad poor unhappy angry upset frustrated frustrating disappointed concern concerns concerned worried worry problem problems issues complaint complained delay delayed lost lose cancel cancelled cancelling churn expensive rejected refused stuck broken fails failed failing unhelpful confused hesitant slow complaints boring terrible awful horrible worst useless disappointing waste annoying rude 👎 😡 😠 😞',
);
const turns = words("not no never without isn't wasn't don't doesn't didn't won't can't hardly");

/** How a text sounds, from -1 to 1; 0 for one that says nothing of it. */
export function _clientToneScore(text: string): number {
  const said =
    text
      .toLowerCase()
      .replaceAll('’', "'")
      .match(/[a-z']+|\p{Extended_Pictographic}/gu) ?? [];
  let [sum, found] = [0, 0];
  for (const [at, word] of said.entries()) {
    const sounds = good.has(word) ? 1 : bad.has(word) ? -1 : 0;
    if (!sounds) continue;
    found++;
    sum += said.slice(Math.max(0, at - 2), at).some((before) => turns.has(before)) ? -sounds : sounds;
  }
  return found ? sum / (found + 1) : 0;
}

export interface ToneInfo {
  label: 'Positive' | 'Negative' | 'Neutral';
  color: string;
  score: number;
  /** Set by hand. */
  manual: boolean;
}
const byHand = { positive: 1, negative: -1, neutral: 0 };

export function _noteToneInfo(note: Note): ToneInfo {
  const { toneOverride } = note;
  const manual = toneOverride !== undefined && Object.hasOwn(byHand, toneOverride);
  const score = manual ? byHand[toneOverride] : _clientToneScore(textOf(note));
  if (score > 0.05) return { label: 'Positive', color: '#10b981', score, manual };
  if (score < -0.05) return { label: 'Negative', color: '#ef4444', score, manual };
  return { label: 'Neutral', color: '#9ca3af', score, manual };
}
