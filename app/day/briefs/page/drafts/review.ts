/** The window in which a draft of the AI's is read, changed and sent. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { isDoubleClick } from '#core/page/double-click.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, openDialog, openMenu, textArea } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { replaceText } from '#core/page/replace-text.ts';
import { showToast } from '#core/page/toast.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import {
  discardDraft,
  readBriefDraft,
  regenerateDraft,
  saveBriefDraft,
  scheduleDraft,
  sendDraft,
  type ReviewedDraft,
  type Variant,
} from '../../shared/send-draft.ts';
import { _briefData } from '../morning/state.ts';
import { handOver } from './eml.ts';

interface Typed {
  subject: string;
  body: string;
}
/** What was typed and is not saved yet, by draft: it outlasts the window. */
const typed = new Map<string, Typed>();
let open: ReviewedDraft | undefined;
/** For a draft with a styled body: the text that was taken out of it. While that stands unchanged, the styles stay. */
export let _briefDraftHtmlInfo: { id: string; extracted: string } | undefined;
export let _briefSchedOpts: { label: string; d: Date }[] = [];
export let _briefVarList: Variant[] = [];

const failed = (title: string, msg: string): void => void showToast({ kind: 'error', title, msg });
const input = (id: string): HTMLInputElement | null => document.querySelector<HTMLInputElement>(`#${id}`);
const written = (): Typed => ({ subject: input('briefDraftSubj')?.value ?? '', body: input('briefDraftBody')?.value ?? '' });

function fill({ subject, body }: Typed): void {
  const [line, text] = [input('briefDraftSubj'), input('briefDraftBody')];
  if (line) line.value = subject;
  if (text) text.value = body;
  _briefDraftTyped();
}

export function _briefDraftTyped(): void {
  if (open) typed.set(open.id, written());
}

/** Opens a draft for review. */
export async function _briefPreviewDraft(given: string | { id: string }): Promise<void> {
  const id = typeof given === 'string' ? given : given.id;
  const answer = await ask(readBriefDraft, { id });
  if (!answer.ok) return failed('Could not open the draft', answer.error);
  if (answer.draft.inComposer) return on._inboxOpenDraft(id);
  _briefDraftClose();
  open = answer.draft;
  _briefDraftHtmlInfo = open.extracted ? { id, extracted: open.bodyText } : undefined;
  const { subject, body } = typed.get(id) ?? { subject: open.subject, body: open.bodyText };
  const note = html`<div class="draft-again">${field({ label: 'What to change', more: { id: 'briefRegenNote', placeholder: 'Shorter, mention the trial…' } })}
    ${button({ label: '↻ Regenerate', press: call('_briefRegenDraft', id, element) })}${button({ label: '3 variants', icon: 'zap', press: call('_briefVariants', id, element) })}</div>`;
  openDialog({
    id: 'briefDraftModal',
    title: `To ${open.name ? `${open.name} · ${open.to}` : open.to || 'nobody yet'}`,
    width: 680,
    body: html`${field({ label: 'Subject', over: true, full: true, value: subject, input: call('_briefDraftTyped'), more: { id: 'briefDraftSubj' } })}
      ${textArea({ label: 'Text', over: true, full: true, rows: 12, value: body, input: call('_briefDraftTyped'), more: { id: 'briefDraftBody' } })}
      ${note}<div id="briefVariantsPane"></div>`,
    actions: [
      button({ label: 'Discard', kind: 'danger', press: call('_briefDiscardDraft', id, element) }),
      button({ label: 'Schedule', icon: 'clock', press: call('_briefSchedOpen', id, element) }),
      button({ label: 'Save', press: call('_briefDraftSave', id) }),
      button({ label: 'Save & send', icon: 'send', kind: 'primary', press: call('_briefDraftSaveSend', id, element) }),
    ],
  });
}

function place(): string {
  const stop = on._navCur;
  return `${shownPanel()} ${stop?.kind === 'entity' ? stop.id : ''}`;
}

/** For a draft that the AI is about to write: opens it once it is there, or tells of it where the user has gone on to another page. */
export function _briefPreviewLater(): (id: string) => Promise<void> {
  const from = place();
  return async (id) => {
    if (place() === from) return _briefPreviewDraft(id);
    const title = 'The draft is written';
    showToast({ kind: 'success', title, duration: 20_000, actionLabel: 'Review', onclickJs: call('_briefPreviewDraft', id) });
  };
}

export function _briefDraftClose(): void {
  document.querySelector<HTMLDialogElement>('#briefDraftModal')?.close();
}

/** Whether the draft is stored as it stands in the window. What could not be saved stays there. */
async function save(id: string): Promise<boolean> {
  const { subject, body } = written();
  const isUntouched = _briefDraftHtmlInfo?.id === id && _briefDraftHtmlInfo.extracted === body;
  const opened = open?.id === id ? { subject: open.subject, body: open.bodyText } : undefined;
  const answer = await replaceText(opened, (before) =>
    // Whoever puts their words in the place of others sends all of them.
    ask(saveBriefDraft, { id, subject, ...(!(isUntouched && before) && { body }), before }),
  );
  if (!answer.ok) failed('Save failed', answer.error);
  else typed.delete(id);
  if (answer.ok && open?.id === id) open = { ...open, subject, bodyText: body };
  return answer.ok;
}

export async function _briefDraftSave(id: string): Promise<void> {
  if (await save(id)) showToast({ kind: 'success', title: 'Draft saved' });
}

const armedMs = 10_000;
const armed = new WeakMap<HTMLElement, () => void>();

/** A send takes two presses: true for the second, within ten seconds of the first. */
export function isSecondPress(press: HTMLButtonElement): boolean {
  const rest = armed.get(press);
  if (rest) {
    if (isDoubleClick()) return false;
    rest();
    return true;
  }
  const [content, look] = [[...press.childNodes], press.className];
  press.textContent = 'Click again to send';
  press.className = 'btn primary danger';
  const back = (): void => {
    clearTimeout(timer);
    armed.delete(press);
    press.replaceChildren(...content);
    press.className = look;
  };
  const timer = setTimeout(back, armedMs);
  armed.set(press, back);
  return false;
}

/** The pages that list drafts, as far as they are there. */
async function redraw(): Promise<void> {
  if (document.getElementById('autoDraftList')) void on.loadAutoDrafts({ quietly: true });
  if (_briefData) await on._briefRenderPage();
  if (on._triageData) await on._triageRenderPage();
  if (on._wrapData) await on._wrapRenderPage();
}

async function send(id: string, press: HTMLButtonElement): Promise<boolean> {
  const rest = atWork(press, 'Sending…');
  try {
    const answer = await ask(sendDraft, { id });
    if (!answer.ok) throw new Error(answer.error);
    if (answer.eml) await handOver(id, answer);
    else showToast({ kind: 'success', title: answer.already ? 'Already sent' : 'Sent' });
    return true;
  } catch (failure) {
    failed('Send failed', failure instanceof Error ? failure.message : String(failure));
    return false;
  } finally {
    rest();
  }
}

export async function _briefSendDraft(id: string, press: HTMLButtonElement): Promise<void> {
  if (typed.has(id)) {
    showToast({ kind: 'info', title: 'Your changes are not saved yet', msg: 'Here they are. “Save & send” sends the draft with them.' });
    return _briefPreviewDraft(id);
  }
  if (isSecondPress(press) && (await send(id, press))) await redraw();
}

/** Sends what stands in the window; a save that is refused sends nothing. */
export async function _briefDraftSaveSend(id: string, press: HTMLButtonElement): Promise<void> {
  if (!isSecondPress(press) || !(await save(id)) || !(await send(id, press))) return;
  _briefDraftClose();
  await redraw();
}

export async function _briefDiscardDraft(id: string, control: HTMLButtonElement): Promise<void> {
  if (!(await on.showConfirm('Dismiss this draft?', ['It will disappear and never send.'], 'Dismiss'))) return;
  const rest = atWork(control, '…');
  const answer = await ask(discardDraft, { id });
  rest();
  if (!answer.ok) return failed('Could not dismiss', answer.error);
  typed.delete(id);
  const { cancelledFollowups: count } = answer;
  showToast({ kind: 'success', title: 'Draft dismissed', ...(count && { msg: `${count} chained follow-up(s) cancelled too` }) });
  if (open?.id === id) _briefDraftClose();
  await redraw();
}

const isStillOpen = (id: string): boolean => open?.id === id && document.querySelector('#briefDraftModal') !== null;

export async function _briefRegenDraft(id: string, press: HTMLButtonElement): Promise<void> {
  const rest = atWork(press, 'Writing…');
  const before = written();
  const answer = await ask(regenerateDraft, { id, note: input('briefRegenNote')?.value ?? '', ...before });
  rest();
  if (!answer.ok || !answer.draft) return failed('Could not regenerate', answer.ok ? 'The AI wrote nothing.' : answer.error);
  if (!isStillOpen(id)) return;
  const now = written();
  if (now.subject !== before.subject || now.body !== before.body) {
    // What was typed while the AI wrote is nowhere else.
    offer([{ label: 'The new draft', ...answer.draft }]);
    return void showToast({
      kind: 'info',
      title: 'The new draft stands below',
      msg: '“Use this” puts it in place of what you wrote meanwhile.',
    });
  }
  fill(answer.draft);
  const note = input('briefRegenNote');
  if (note) note.value = '';
  showToast({ kind: 'success', title: 'Regenerated' });
}

function variantCard({ label, subject, body }: Variant, at: number): Html {
  return html`<section class="card variant"><header><h2>${label || `Variant ${at + 1}`}</h2><span class="muted cut grow">${subject || '(no subject)'}</span>
    ${button({ label: 'Use this', small: true, press: call('_briefVariantUse', at) })}</header><p class="brief-detail">${body}</p></section>`;
}

function offer(variants: Variant[]): void {
  _briefVarList = variants;
  const pane = document.getElementById('briefVariantsPane');
  if (pane) pane.innerHTML = html`${variants.map(variantCard)}`.text;
}

export async function _briefVariants(id: string, press: HTMLButtonElement): Promise<void> {
  const rest = atWork(press, 'Writing 3…');
  const say = (content: Html): void => {
    const pane = document.getElementById('briefVariantsPane');
    if (pane && open?.id === id) pane.innerHTML = content.text;
  };
  say(html`<p class="muted">Writing three takes…</p>`);
  const answer = await ask(regenerateDraft, { id, note: input('briefRegenNote')?.value ?? '', variants: 3, ...written() });
  rest();
  if (!answer.ok || !answer.variants?.length) {
    say(html``);
    return failed('Variants failed', answer.ok ? 'no variants returned' : answer.error);
  }
  if (!isStillOpen(id)) return;
  offer(answer.variants);
}

export function _briefVariantUse(index: number): void {
  const variant = _briefVarList[index];
  if (!variant) return;
  fill(variant);
  document.getElementById('briefVariantsPane')?.replaceChildren();
  showToast({ kind: 'success', title: 'Variant applied', msg: 'Review, then Save & send or Schedule.' });
}

const moment = localFormat(undefined, { weekday: 'short', month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });

/** Good times to be read: later today, and the coming mornings. */
function sendTimes(now: Date): { label: string; d: Date }[] {
  const at = (days: number, hour: number, minute = 0): Date =>
    new Date(now.getFullYear(), now.getMonth(), now.getDate() + days, hour, minute);
  const monday = 8 - (now.getDay() || 7);
  const times = [
    { label: 'This afternoon', d: at(0, 14, 30) },
    { label: 'Tomorrow morning', d: at(1, 8, 30) },
    { label: 'Tomorrow afternoon', d: at(1, 14, 30) },
    { label: 'Monday morning', d: at(monday, 8, 30) },
  ];
  return times.filter(({ d }, index) => d > now && !times.slice(0, index).some((one) => one.d.getTime() === d.getTime()));
}

export function _briefSchedOpen(id: string, control: HTMLElement): void {
  on._briefSnoozeClose();
  _briefSchedOpts = sendTimes(new Date());
  const menu = openMenu(
    control,
    [
      { heading: 'Send later' },
      ..._briefSchedOpts.map(({ label, d }, at) => ({ label, hint: moment.format(d), run: () => _briefSchedSet(id, at) })),
      { label: 'Pick a time…', run: () => _briefSchedPick(id) },
    ],
    'Send later',
  );
  menu.id = '_briefSnzPop';
}

export function _briefSchedPick(id: string): void {
  openDialog({
    id: 'briefSchedModal',
    title: 'Send later',
    width: 360,
    body: field({ label: 'Day and time', type: 'datetime-local', more: { id: 'briefSchedCustom' } }),
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Schedule', kind: 'primary', press: call('_briefSchedSet', id, -1) }),
    ],
  });
}

/** Schedules the draft as it stands in the window: at an offered time, or with -1 at the one that was typed. */
export async function _briefSchedSet(id: string, choice: number): Promise<void> {
  const when = choice >= 0 ? _briefSchedOpts[choice]?.d : new Date(input('briefSchedCustom')?.value ?? '');
  if (!when || Number.isNaN(when.getTime())) return void showToast({ kind: 'error', title: 'Pick a time' });
  on._briefSnoozeClose();
  document.querySelector<HTMLDialogElement>('#briefSchedModal')?.close();
  if (!(await save(id))) return;
  const { subject, body } = written();
  const isUntouched = _briefDraftHtmlInfo?.id === id && _briefDraftHtmlInfo.extracted === body;
  const answer = await ask(scheduleDraft, { id, dueAt: when.toISOString(), subject, ...(!isUntouched && { body }) });
  if (!answer.ok) return failed('Schedule failed', answer.error);
  typed.delete(id);
  showToast({ kind: 'success', title: 'Scheduled', msg: `Sends ${moment.format(when)}` });
  _briefDraftClose();
  void on._refreshScheduledNavBadge();
  await redraw();
}
