import { asksBeforeLeaving } from '#core/page/leaving.ts';

/** What was typed in the pricing card of a record and is not saved yet, by question: whoever leaves the record finds it when they come back. */
const unsaved = new Map<string, Map<string, string>>();
asksBeforeLeaving(() => unsaved.size > 0);

type Line = HTMLInputElement | HTMLTextAreaElement;
const linesOf = (id: string, root: ParentNode = document): Line[] => [
  ...root.querySelectorAll<Line>(`.pmOppVal[data-of="${CSS.escape(id)}"], #${CSS.escape(`pmProdTa_${id}`)}`),
];

export function _pmTyped(id: string): void {
  const typed = linesOf(id).filter(({ value, defaultValue }) => value !== defaultValue);
  if (typed.length) unsaved.set(id, new Map(typed.map(({ dataset, value }) => [dataset['k'] ?? '', value])));
  else unsaved.delete(id);
}

/** Puts back into a card that was just drawn what was typed there. */
export function resumeTyped(id: string, root: ParentNode): void {
  const typed = unsaved.get(id);
  if (!typed) return;
  for (const line of linesOf(id, root)) line.value = typed.get(line.dataset['k'] ?? '') ?? line.value;
  const said = root.querySelector(`#${CSS.escape(`pmOppMsg_${id}`)}, #${CSS.escape(`pmProdMsg_${id}`)}`);
  if (said) said.textContent = 'Your change is not saved yet.';
}
