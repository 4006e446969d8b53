import { on } from './handlers.ts';

/** Asks before something that can't be undone, or costs. Of several sentences, those after the question stand below it. */
export function agree(question: string, ok: string): Promise<boolean> {
  const [title = '', ...lines] = question.split(/(?<=\?)\s/);
  return on.showConfirm(title, lines, ok);
}
