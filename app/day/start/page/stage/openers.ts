import type { Understood } from '../../shared/ask.ts';
import type { ViewState } from '../../shared/view.ts';

/** Reads what a view shows; it opens whatever came of that. */
type Opener<Answer> = (answer: Answer, said: string) => Promise<ViewState>;
const openers = new Map<string, Opener<Understood>>();

/** Says how the answer `view` to a typed request is opened. */
export function onAnswer<View extends Understood['view']>(view: View, open: Opener<Extract<Understood, { view: View }>>): void {
  openers.set(view, open as unknown as Opener<Understood>);
}
export function answerOf(view: string): Opener<Understood> | undefined {
  return openers.get(view);
}
