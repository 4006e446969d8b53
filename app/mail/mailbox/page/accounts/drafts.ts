import { ask } from '#core/page/ask.ts';
import { say } from '#core/page/form-lines.ts';
import { call, element } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, checkbox, openDialog } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { outlookDraftRun, outlookDrafts, sendOutlookDrafts, type DraftRun } from '../../shared/outlook-drafts.ts';

const status = 'cfgOutlookDrafts';
const askEveryMs = 2000;
let nextLook: number | undefined;

function tell({ total, done, failed, held, errors, running }: DraftRun): void {
  const left = `${done} of ${counted(total, 'draft')} sent${failed ? `, ${failed} failed` : ''}${held ? `, ${held} held back` : ''}.`;
  say(
    status,
    [left, running && 'The others follow one by one.', ...errors].filter(Boolean).join(' '),
    failed || held ? 'late' : running ? 'soon' : 'ok',
  );
}

/** Says how far the drafts have come, for as long as they are leaving and the line is on the screen. */
export async function _outlookDraftsProgress(): Promise<void> {
  const answer = await ask(outlookDraftRun, {});
  clearTimeout(nextLook);
  if (!answer.ok || !answer.run || !document.getElementById(status)) return;
  tell(answer.run);
  if (answer.run.running) nextLook = window.setTimeout(() => void _outlookDraftsProgress(), askEveryMs);
}

async function send(ids: string[]): Promise<void> {
  const answer = await ask(sendOutlookDrafts, { ids });
  if (answer.ok) await _outlookDraftsProgress();
  else say(status, answer.error, 'late');
}

/** Lets the user pick among the drafts in Outlook. None is ticked at first: a draft may be half written. */
export async function _outlookDraftsPick(): Promise<void> {
  say(status, 'Reading the drafts…');
  const answer = await ask(outlookDrafts, {});
  if (!answer.ok) return say(status, answer.error, 'late');
  say(status, answer.drafts.length ? '' : 'There is no draft in Outlook.');
  if (!answer.drafts.length) return;
  const ticks = answer.drafts.map(({ id, subject, to }) =>
    checkbox({ label: `${subject} · ${to || 'no recipient'}`, name: 'draft', value: id }),
  );
  const dialog = openDialog({
    id: 'outlookDrafts',
    title: 'Send drafts from Outlook',
    width: 520,
    body: [html`<p class="hint">They leave one by one, about a minute apart, for as long as zovira runs.</p>`, ...ticks],
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Send', kind: 'primary', more: { type: 'submit', value: 'ok' } }),
    ],
    closed(how) {
      const ticked = [...dialog.querySelectorAll<HTMLInputElement>('[name=draft]:checked')];
      void (how === 'ok' ? send(ticked.map(({ value }) => value)) : _outlookDraftsProgress());
    },
  });
}
