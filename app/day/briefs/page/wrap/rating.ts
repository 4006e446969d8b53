/** One line on how the day went: another each day, and the same all day. */
import type { IconKey } from '#core/page/icons/icon.ts';
import type { EveningWrap } from '../../shared/morning-brief.ts';

export type Band = 'zero' | 'low' | 'mid' | 'high';
type Choice = readonly [icon: IconKey, title: string, line: string];

export const _WRAP_RATE: Readonly<Record<Band, readonly Choice[]>> = {
  zero: [
    ['moon', 'A quiet one', 'Nothing logged today. One call tomorrow morning sets the pace.'],
    ['leads', 'Rest day', 'Some days are for thinking. Pick tomorrow’s first move before you close.'],
  ],
  low: [
    ['next', 'Kept moving', 'A few things done. Tee up tomorrow and it adds up.'],
    ['layers', 'One brick at a time', 'Small steps count. Which one opens a conversation tomorrow?'],
    ['sun', 'A light day', 'You kept the thread. Pick it up where it leads tomorrow.'],
  ],
  mid: [
    ['dumbbell', 'Solid day', 'Good work went out. Let the answers come in.'],
    ['gear', 'In rhythm', 'Steady and useful. Tomorrow wants the same.'],
    ['target', 'On target', 'The right things moved. Close the laptop with a clear head.'],
  ],
  high: [
    ['fire', 'What a day', 'You moved a lot. Take the evening.'],
    ['rocket', 'Flying', 'Few days look like this one. Write down what worked.'],
    ['trophy', 'That was a big one', 'A lot got done today. Enjoy it.'],
  ],
};

export interface Rating {
  band: Band;
  icon: IconKey;
  title: string;
  line: string;
}

export function _wrapRating(
  day: Partial<Pick<EveningWrap, 'tasksDone' | 'emailsSent' | 'replies' | 'dealsMoved'>>,
  now: Date = new Date(),
): Rating {
  const { tasksDone = 0, emailsSent = 0, replies = 0, dealsMoved = [] } = day;
  const score = 2 * tasksDone + emailsSent + replies + 3 * dealsMoved.length;
  const band = score === 0 ? 'zero' : score >= 16 ? 'high' : score >= 7 ? 'mid' : 'low';
  const dayOfYear =
    Math.floor((Date.UTC(now.getFullYear(), now.getMonth(), now.getDate()) - Date.UTC(now.getFullYear(), 0, 1)) / 86_400_000) + 1;
  const choices = _WRAP_RATE[band];
  const [icon, title, line] = choices[dayOfYear % choices.length]!;
  return { band, icon, title, line };
}
