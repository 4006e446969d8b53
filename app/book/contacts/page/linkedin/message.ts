import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog, select, textArea } from '#core/page/kit.ts';
import { keep, kept } from '#core/page/kept.ts';
import { keepsTyped } from '#core/page/questions.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { normalizeLinkedinUrl } from '#book/records/shared/web-address.ts';
import { _ZV_LI_BRANCH_LBL, _zvLiFill, _zvLiVals, builtInTemplates, linkedInDraft, tones } from '../../shared/linkedin-message.ts';

interface MessageContext {
  /** The record's type and id. */
  et?: string;
  id: string;
  /** The kind of message. */
  branch?: string;
  /** The person's own page. */
  url: string;
}
declare module '#core/page/handlers.ts' {
  interface Handlers {
    _zvLiCtx: MessageContext | null;
  }
}
Object.assign(window, { _zvLiCtx: null });

const dialogId = 'linkedInMessage';
const storedUnder = 'zvLiTemplates';
/** What LinkedIn takes in a note that asks for a connection. */
const noteLimit = 300;
let about: AnyRecord | undefined;
/** The draft as the template or the clipboard has it; any other was worked on. */
let settled = '';
/** The drafts of other kinds that were worked on, for whoever looks at another kind and comes back. */
const written = new Map<string, string>();

const box = (id: string): HTMLTextAreaElement | null => document.querySelector<HTMLTextAreaElement>(`#${dialogId} #${id}`);
const branchNow = (): string => on._zvLiCtx?.branch ?? 'new';

function savedTemplates(): { [branch: string]: string } {
  try {
    const found: unknown = JSON.parse(kept(storedUnder) ?? '{}');
    return found && typeof found === 'object' && !Array.isArray(found) ? (found as { [branch: string]: string }) : {};
  } catch {
    return {};
  }
}

const templateOf = (branch: string): string => savedTemplates()[branch] ?? builtInTemplates[branch] ?? '';

/** Writes the draft anew from the template on screen. */
export function _zvLiReset(): void {
  const draft = box('liDraft');
  if (draft) settled = draft.value = _zvLiFill(box('liTemplate')?.value ?? templateOf(branchNow()), _zvLiVals(about ?? {}));
  _zvLiCount();
}

export function _zvLiCount(): void {
  const draft = box('liDraft');
  const counter = document.getElementById('liCount');
  if (!draft || !counter) return;
  const { length } = draft.value;
  const over = length > noteLimit;
  counter.textContent = over
    ? `${length} characters — over LinkedIn’s 300-character connect-note limit (fine for a direct message)`
    : `${length} characters · connect notes cap at 300`;
  counter.className = over ? 'hint soon' : 'hint';
}

/** Opens a message to a person, drafted from the template of its kind. */
export async function _zvLiOpen(et: string, id: string, branch = 'new'): Promise<void> {
  const open = on._entityDetailState;
  const answer = open?.id === id ? { ok: true as const, record: open.record } : await ask(oneRecord, { type: et as TableName, id });
  about = answer.ok ? answer.record : undefined;
  const url = normalizeLinkedinUrl(firstText(about ?? {}, 'linkedinProfile', 'linkedIn', 'linkedin', 'linkedinUrl', 'linkedin_url'));
  const context = { et, id, branch, url };
  on._zvLiCtx = context;
  written.clear();
  const choices = Object.entries(_ZV_LI_BRANCH_LBL).map(([key, label]) => ({ value: key, label }));
  const opened = openDialog({
    id: dialogId,
    title: 'Message on LinkedIn',
    width: 560,
    body: html`${select({ label: 'Kind', value: branch, choices, change: call('_zvLiBranch', value) })}
      ${textArea({ label: 'Message', bare: true, rows: 6, input: call('_zvLiCount'), more: { id: 'liDraft', autofocus: true } })}<p id="liCount" class="hint"></p>
      <div class="acts"><span class="muted">Have the AI make it</span>${tones.map((tone) => button({ label: tone, small: true, press: call('_zvLiTone', tone, element) }))}</div>
      <details class="li-template"><summary>Template</summary>
        ${textArea({ label: 'Template', bare: true, rows: 4, value: templateOf(branch), more: { id: 'liTemplate' } })}
        <p class="hint">{first}, {last}, {name}, {company} and {title} come from the record; {first|there} has a fallback. [What stands in brackets] is left out when a value in it is missing.</p>
        ${button({ label: 'Save the template', small: true, press: call('_zvLiSaveTpl') })}</details>`,
    actions: [
      button({ label: 'Copy', icon: 'copy', ...(!url && { kind: 'primary' }), press: call('_zvLiCopy', false) }),
      url && button({ label: 'Copy and open LinkedIn', kind: 'primary', press: call('_zvLiCopy', true) }),
    ].filter((one) => one !== ''),
    closed() {
      if (on._zvLiCtx === context) on._zvLiCtx = null;
    },
  });
  keepsTyped(opened, () => written.size > 0 || box('liDraft')?.value !== settled);
  _zvLiReset();
}

/** Changes to another kind of message, with its own template. */
export function _zvLiBranch(branch: string): void {
  const [template, draft] = [box('liTemplate'), box('liDraft')];
  if (!on._zvLiCtx || !template || !draft) return;
  if (draft.value !== settled) written.set(branchNow(), draft.value);
  on._zvLiCtx.branch = branch;
  template.value = templateOf(branch);
  _zvLiReset();
  draft.value = written.get(branch) ?? draft.value;
  written.delete(branch);
  _zvLiCount();
}

export function _zvLiSaveTpl(): void {
  const template = box('liTemplate');
  if (!template) return;
  const branch = branchNow();
  keep(storedUnder, JSON.stringify({ ...savedTemplates(), [branch]: template.value }));
  on._zvLiReset();
  on.showToast({
    kind: 'success',
    title: 'Template saved',
    msg: `Every future ${(_ZV_LI_BRANCH_LBL[branch] ?? branch).toLowerCase()} draft starts from this.`,
  });
}

/** Has an AI rewrite the draft as it stands; one that fails leaves it alone. */
export async function _zvLiTone(tone: string, pressed: HTMLButtonElement): Promise<void> {
  const draft = box('liDraft');
  if (!draft) return;
  const done = atWork(pressed, '…');
  const { et = 'contact', id = '', branch = 'new' } = on._zvLiCtx ?? {};
  const current = draft.value;
  const answer = await ask(linkedInDraft, { entityType: et, entityId: id, tone, current, branch });
  done();
  if (draft.value !== current)
    return void on.showToast({
      kind: 'info',
      title: 'Your changes were kept',
      msg: 'The rewrite was of the message before them. Press again for a new one.',
    });
  if (!answer.ok || !answer.text)
    return void on.showToast({
      kind: 'error',
      title: 'Rewrite failed',
      msg: ('error' in answer && answer.error) || 'No AI provider configured.',
    });
  draft.value = answer.text;
  _zvLiCount();
}

/** Copies the draft, and opens the person's page to paste it there. */
export async function _zvLiCopy(thenOpen: boolean): Promise<void> {
  const { url = '' } = on._zvLiCtx ?? {};
  const text = box('liDraft')?.value ?? '';
  if (await copyText(text)) {
    settled = text;
    on.showToast({
      kind: 'success',
      title: 'Copied to your clipboard',
      msg: 'Paste it into the connect note or message on LinkedIn — nothing else to do.',
    });
  } else {
    on.showToast({ kind: 'warning', title: 'Could not copy', msg: 'Clipboard refused — select the text and copy it by hand.' });
  }
  if (!thenOpen) return;
  document.querySelector<HTMLDialogElement>(`#${dialogId}`)?.close();
  if (url) window.open(url, '_blank', 'noopener');
}
