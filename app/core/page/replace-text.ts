import type { Refused } from '#core/shared/route.ts';
import { showConfirm } from './questions.ts';

/** What the long texts that were changed in a form said as it was drawn; nothing where none was. `attribute` names their fields. */
export function textsBefore(form: ParentNode, attribute: string = 'name'): { [name: string]: string } | undefined {
  const boxes = [...form.querySelectorAll<HTMLTextAreaElement>(`textarea[${attribute}]`)].filter((box) => box.value !== box.defaultValue);
  return boxes.length ? Object.fromEntries(boxes.map((box) => [box.getAttribute(attribute)!, box.defaultValue])) : undefined;
}

/**
 * Saves a text over `before`, which it said as the user began to write. Where it was changed elsewhere meanwhile, they read
 * what it says now, and may still put theirs in its place.
 */
export async function replaceText<Before, Answer extends { ok: true } | Refused>(
  before: Before,
  save: (before?: Before) => Promise<Answer>,
): Promise<Answer> {
  const answer = await save(before);
  const refused: { ok: true } | Refused = answer;
  if (refused.ok || !('now' in refused)) return answer;
  const theirs = String(refused.now).slice(0, 600) || 'It is empty now.';
  return (await showConfirm(refused.error, [theirs, 'Put yours in its place?'], 'Replace it')) ? save() : answer;
}
