import type { AssistantAnswer } from '#ai/models/shared/assistant.ts';
import type { SetupState } from './docs.ts';

/** How to go on with the setup, told without an AI. */
export function setupAnswer({ steps = [], done, total, next }: SetupState): Extract<AssistantAnswer, { ok: true }> {
  if (!next) return { ok: true, text: 'Everything is set up.', actions: [] };
  const { title: label, why, open, at } = next;
  const left = steps.filter((step) => !step.done);
  const text = [
    `**${label}** comes next. ${why}`,
    `${done} of ${total} steps are done. Still to come:`,
    left.map(({ title }, place) => `${place + 1}. ${title}`).join('\n'),
  ].join('\n\n');
  const way = open ? ({ type: 'walkthrough', key: open, label } as const) : at && ({ type: 'place', at, label } as const);
  return { ok: true, text, actions: way ? [way] : [], isSetup: true };
}
