import { ask } from '#core/page/ask.ts';
import { changedFields } from '#core/page/changed-fields.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { _oppReasonFields, type GivenReason, REASONS } from '../../shared/close-reason.ts';
import { updateDeal } from '../../shared/deal-routes.ts';
import { isClosing, isWon } from '../../shared/stages.ts';
import { openDeal } from './open-deal.ts';

interface ReasonOptions {
  /** The deal is closed already: no move follows. */
  editOnly?: boolean;
  prefill?: string;
  picked?: string;
}

/** Asks why a deal closed. Null when the user cancels, empty when they skip the question. */
export function _oppReasonAsk(
  stage: string,
  { editOnly, prefill = '', picked = '' }: ReasonOptions = {},
): Promise<GivenReason | '' | null> {
  const outcome = isWon({ stage }) ? 'won' : 'lost';
  const submit = (label: string, value: string, kind: 'primary' | 'quiet'): ReturnType<typeof button> =>
    button({ label, kind, more: { type: 'submit', value } });
  return new Promise((answer) => {
    const dialog = openDialog({
      id: 'oppReasonModal',
      title: `Why was this deal ${outcome}?`,
      width: 440,
      body: html`${!editOnly && html`<p class="muted">A deal that is ${stage} can’t be reopened.</p>`}
        ${select({ label: 'Reason', name: 'picked', value: picked, choices: [{ value: '', label: 'Choose…' }, ...REASONS] })}
        ${textArea({ label: 'In your words', name: 'words', value: prefill })}`,
      actions: html`${button({ label: 'Cancel', press: call('_dialogClose', element) })}${!editOnly && submit('Skip', 'skip', 'quiet')}
        ${submit(editOnly ? 'Save' : `Close as ${outcome}`, 'save', 'primary')}`,
      closed(how) {
        const typed = (name: string): string => dialog.querySelector<HTMLInputElement>(`[name=${name}]`)?.value.trim() ?? '';
        const reason = { picked: typed('picked'), words: typed('words') };
        if (!how) answer(null);
        else answer(how === 'save' && (reason.picked || reason.words) ? reason : '');
      },
    });
    keepsTyped(dialog, () => changedFields(dialog).has('words'));
  });
}

/** The stage of a closed deal is locked; its reason is not. */
export async function _oppReasonEdit(): Promise<void> {
  const deal = openDeal();
  if (!deal?.stage || !isClosing(deal.stage)) return;
  const [words, picked] = [deal.wonReason || deal.lostReason || '', deal.closeReason ?? ''];
  let given = { words: words === picked ? '' : words, picked };
  // A refused save asks again, with what was typed.
  for (;;) {
    const reason = await _oppReasonAsk(deal.stage, { editOnly: true, prefill: given.words, picked: given.picked });
    if (!reason) return;
    given = reason;
    const updates = { closeReason: '', ..._oppReasonFields(deal.stage, reason) };
    const answer = await ask(updateDeal, { action: 'update', oppId: deal.id, updates });
    if (answer.ok) return on.loadEntity('opportunity', deal.id);
    showToast({ kind: 'error', title: 'Could not save the reason', msg: answer.error });
  }
}
