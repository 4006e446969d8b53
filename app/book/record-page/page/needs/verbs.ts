/** What the rows of Needs doing do. */
import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { _zvCardRefresh } from '#core/page/card-refresh.ts';
import { call, on, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { showToast, tellWhile, type ToastOptions } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { qvlTrouble, runOnAccount } from '#ai/agents/shared/runs.ts';
import { documentText } from '#book/documents/shared/document.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { draftReply, settleReply } from '#day/briefs/shared/reply-triage.ts';
import { settleActivity } from '#day/calendar/shared/activity-routes.ts';
import { dismissNeed, documentRead } from '../../shared/needs.ts';
import { shown } from './shown.ts';

const sayFailed = (title: string, msg: string): void => void showToast({ kind: 'error', title, msg });

export async function _zvNeedsRefresh(): Promise<void> {
  if (document.querySelector('.panel.active .card[data-edkey="needs_doing"]')) await _zvCardRefresh(['needs_doing']);
}

/** The proposal that is open under its row, if any. */
function boxUnder(pid: string): Element | undefined {
  const next = document.querySelector(`[data-needpid="${CSS.escape(pid)}"]`)?.nextElementSibling;
  return next?.hasAttribute('data-needbox') ? next : undefined;
}

function proposalBox(pid: string): Html | '' {
  const proposal = shown.agents?.pending.find(({ id }) => id === pid);
  return proposal ? html`<div data-needbox="1">${on._qvlItemHtml(proposal, shown.agents?.dry ?? false)}</div>` : '';
}

/** What is being read stays open when the card is drawn anew. */
export const openBox = (pid = ''): Html | '' => (boxUnder(pid) ? proposalBox(pid) : '');

/** Opens or closes a proposal under its row. */
export function _zvNeedsAgentOpen(pid: string): void {
  const [row, open, box] = [document.querySelector(`[data-needpid="${CSS.escape(pid)}"]`), boxUnder(pid), proposalBox(pid)];
  if (open) return open.remove();
  if (!row || !box) return void on._qvlOpenItem(pid);
  row.insertAdjacentHTML('afterend', box.text);
  row.scrollIntoView({ block: 'nearest' });
}

export async function _zvNeedsDraftReply(id: string, button?: HTMLButtonElement): Promise<void> {
  const done = atWork(button, 'Writing…');
  const review = on._briefPreviewLater();
  const notice: ToastOptions = { kind: 'info', title: 'Writing the reply…', msg: 'It answers each thing they asked; it opens here' };
  const answer = await tellWhile(notice, ask(draftReply, { action: 'draft', id }));
  done();
  if (!answer.ok) return sayFailed('No draft', answer.error);
  await review(answer.draftId);
}

export async function _zvNeedsReplyDone(id: string, button?: HTMLButtonElement): Promise<void> {
  const done = atWork(button, 'Done');
  const answer = await ask(settleReply, { action: 'done', id });
  done();
  if (!answer.ok) return sayFailed('Could not clear it', answer.error);
  on._replySayDone(id, { title: 'Cleared', msg: 'The email itself is untouched.' }, _zvNeedsRefresh);
  await _zvNeedsRefresh();
}

export async function _zvNeedsTaskDone(activityId: string, button?: HTMLButtonElement): Promise<void> {
  const done = atWork(button, 'Done');
  const answer = await ask(settleActivity, { action: 'complete', activityId });
  done();
  if (!answer.ok) return sayFailed('Could not complete it', answer.error);
  on._actSayDone(answer.activity);
  await _zvNeedsRefresh();
}

export function _zvNeedsOpenPrep(spec: string): void {
  // A title may hold the sign too, as in "Quill | Harlow".
  const [meetingId = '', ...rest] = spec.split('|');
  const when = rest.length > 1 ? rest.pop() : '';
  const title = rest.join('|');
  const page = on._entityDetailState;
  const about = page && { type: page.type, id: page.id, name: displayName(page.type, page.record) };
  void on._zvOpenMeetingPrep({ meetingId, title, when, ...about });
}

export let _zvNeedsLastCleared = '';

export async function _zvNeedsDismiss(button: HTMLElement): Promise<void> {
  const { needkey: key, needtitle: title = '' } = button.dataset;
  if (!key) return;
  const row = button.closest('[data-needrow]');
  row?.classList.add('needs-leaving');
  const answer = await ask(dismissNeed, { key, title });
  if (!answer.ok) {
    row?.classList.remove('needs-leaving');
    return sayFailed('Could not clear it', answer.error);
  }
  _zvNeedsLastCleared = key;
  const said = { kind: 'info', title: answer.until ? 'Put away for a week' : 'Cleared', msg: title } as const;
  offerUndo(said, () => _zvNeedsUndo(key), 'needsCleared');
  await _zvNeedsRefresh();
}

export async function _zvNeedsUndo(key: string = _zvNeedsLastCleared): Promise<void> {
  if (!key) return;
  if (key === _zvNeedsLastCleared) _zvNeedsLastCleared = '';
  const answer = await ask(dismissNeed, { key, undo: true });
  if (!answer.ok) sayFailed('Could not bring it back', answer.error);
  await _zvNeedsRefresh();
}

/** The document whose review is open. */
export let _zvNeedsDocPending: { docId: string; companyId: string; source: string; at: number } | null = null;
const reviewMs = 600_000;

export async function _zvNeedsDocDone(docId: string): Promise<void> {
  const answer = await ask(documentRead, { docId });
  if (!answer.ok) sayFailed('Could not mark the document as read', answer.error);
  await _zvNeedsRefresh();
}

export async function _zvNeedsEnrichDoc(docId: string): Promise<void> {
  const page = on._entityDetailState;
  if (!docId || !page) return;
  // Facts are kept on an account, also when the document lies with one of its people or deals.
  const companyId = (page.type !== 'company' && firstText(page.record, 'companyId', 'partnerId')) || page.id;
  const read = await ask(documentText, { docId });
  if (!read.ok && read.error === noServer) return sayFailed('Could not read the document', read.error);
  if (!read.ok || !read.text.trim())
    return void showToast({
      kind: 'warning',
      title: 'Nothing readable yet',
      msg: (read.ok ? read.why : read.error) || 'The document has no extracted text.',
    });
  const source = `document: ${read.name || 'file'}`;
  const outcome = await on._zvEnrichScan(read.text, companyId, source);
  _zvNeedsDocPending = outcome === 'review' ? { docId, companyId, source, at: Date.now() } : null;
  if (outcome !== 'nothing') return;
  await _zvNeedsDocDone(docId);
  void on._briefRefresh(companyId, false);
}

/** A document's row is retired once its own review was applied. */
export function followReviews(): void {
  wrap('_zvEnrichApplyGo', 'needs doing', (apply) => async () => {
    const pending = _zvNeedsDocPending?.source === on._zvEnrichState.source ? _zvNeedsDocPending : null;
    const isApplied = await apply();
    if (isApplied) _zvNeedsDocPending = null;
    if (isApplied && pending && Date.now() - pending.at < reviewMs) {
      await _zvNeedsDocDone(pending.docId);
      showToast({ kind: 'info', title: 'Folding the document into the brief…' });
      void on._briefRefresh(pending.companyId, false);
    }
    return isApplied;
  });
}

export async function _zvNeedsRunAgents(type: string, id: string, button?: HTMLButtonElement): Promise<void> {
  const done = atWork(button, 'Agents looking…');
  const name = displayName(type, on._entityDetailState?.record ?? {});
  document.getElementById('zvNeedsAgentLine')?.replaceChildren('Agents are reading this account’s mail, meetings and deals…');
  const answer = await ask(runOnAccount, { type, id });
  done();
  if (answer.ok) {
    const { proposals, halted, dry } = answer.qvl;
    const found = proposals ? 'Review them on the card.' : 'The agents found nothing to do on this account right now.';
    const msg =
      halted || qvlTrouble(answer.qvl) || (dry ? 'Agents are in dry run — what they would do is shown; turn them on to send.' : found);
    // That takes a minute, in which the user may have gone on to another account.
    const shownNow = on._navCur;
    const hasLeft = shownNow?.kind !== 'entity' || shownNow.id !== id;
    const [news, nothing] = hasLeft ? [`new for ${name}`, `Nothing new for ${name}`] : ['new for this account', 'Nothing new here'];
    showToast({
      kind: proposals ? 'success' : 'info',
      title: proposals ? `${proposals} ${news}` : nothing,
      msg,
      ...(hasLeft && proposals > 0 && { actionLabel: 'Open', onclickJs: call('_openEntityPage', type, id) }),
    });
  } else showToast({ kind: 'warning', title: 'Agents', msg: answer.error || 'Could not run' });
  await _zvNeedsRefresh();
}
