// A small panel for a text that an AI wrote about an account: read it, edit it, or have it written again.
import { html, type Call, type Html } from '#core/page/html.ts';
import { button, openDialog, textArea } from '#core/page/kit.ts';
import { closeOrAsk, keepsTyped, showConfirm } from '#core/page/questions.ts';
import type { Refused } from '#core/shared/route.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import type { WrittenView } from '../../shared/written.ts';
import { byId } from '../tell.ts';

type Action = 'save' | 'write' | 'clear';
interface Shown<View> {
  companyId: string;
  view?: View;
  text: string;
  dirty: boolean;
  busy: '' | Action;
  err: string;
}
export interface TextPanelOptions<View extends WrittenView> {
  dialogId: string;
  textId: string;
  saveId: string;
  title: string;
  rows: number;
  /** What would be cut off once saved can't be typed. */
  most?: number;
  hint(view: View): string;
  /** What writing it again replaces. */
  question: string;
  unread: string;
  presses: { save: Call; write: Call; clear?: Call; typed: Call };
  read(companyId: string): Promise<View | Refused>;
  act: { [Key in Action]?: (companyId: string, text: string) => Promise<View | Refused> };
  /** After a good answer. */
  done(action: Action): unknown;
}
export interface TextPanel {
  open(companyId: string): Promise<void>;
  close(): void;
  typed(): void;
  run(action: Action): Promise<void>;
}

const when = localFormat(undefined, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });

export function makeTextPanel<View extends WrittenView>(options: TextPanelOptions<View>): TextPanel {
  const { dialogId, textId, saveId, title, rows, most, hint, question, unread, presses, read, act, done } = options;
  let shown: Shown<View> | undefined;
  const box = (): HTMLTextAreaElement | null => byId<HTMLTextAreaElement>(textId);

  function origin({ source, at, by }: View): string {
    if (!at) return '';
    const time = when.format(new Date(at));
    return source === 'edited' ? `Edited${by ? ` by ${by}` : ''} · ${time}` : `Written by AI · ${time}`;
  }

  function draw(): void {
    const place = byId(`${dialogId}Body`);
    if (!place || !shown) return;
    const { view, text, dirty, busy, err } = shown;
    const words: Record<Action, string> = { save: 'Saving…', write: 'Writing…', clear: 'Clearing…' };
    const label = (action: Action, usual: string): string => (busy === action ? words[action] : usual);
    const write =
      view &&
      button({
        label: label('write', view.at ? 'Write it again' : 'Write it'),
        icon: 'sparkle',
        press: presses.write,
        disabled: busy !== '' || !view.aiReady,
      });
    const clear = presses.clear && view?.text && button({ label: label('clear', 'Clear'), press: presses.clear, disabled: busy !== '' });
    const save = button({
      label: label('save', 'Save'),
      kind: 'primary',
      press: presses.save,
      disabled: busy !== '' || !dirty,
      more: { id: saveId },
    });
    const parts: (Html | '')[] = [
      view ? html`<p class="sm muted">${[view.account, origin(view)].filter(Boolean).join(' · ')}</p>` : '',
      textArea({
        label: title,
        bare: true,
        rows,
        value: text,
        disabled: !view || busy !== '',
        input: presses.typed,
        more: { id: textId, maxlength: most },
      }),
      err ? html`<p class="late" role="alert">${err}</p>` : '',
      view
        ? html`<p class="hint">${view.aiReady ? hint(view) : 'No AI is set up, so it can only be typed. Choose one under Settings → Integrations → AI.'}</p>`
        : '',
      html`<div class="wz-foot">${write}${clear}<span class="grow"></span>${save}</div>`,
    ];
    place.innerHTML = html`${parts}`.text;
  }

  /** A reader, or another window, may have written since the panel was opened. */
  async function mayReplace({ companyId, view, dirty }: Shown<View>, action: Action): Promise<boolean> {
    const now = await read(companyId);
    const newer = now.ok && now.text && now.at !== view?.at ? now : undefined;
    if (action === 'write') return !(dirty || (newer ?? view)?.source === 'edited') || showConfirm(question, [], 'Write it again');
    if (!newer) return true;
    return showConfirm(`${newer.by || 'Somebody'} changed this text meanwhile.`, ['What you save takes its place.'], 'Replace it');
  }

  return {
    async open(companyId) {
      byId<HTMLDialogElement>(dialogId)?.close();
      const mine: Shown<View> = { companyId, text: '', dirty: false, busy: '', err: '' };
      shown = mine;
      const dialog = openDialog({
        id: dialogId,
        title,
        width: 640,
        body: html`<div id="${dialogId}Body"></div>`,
        closed: () => {
          if (shown === mine) shown = undefined;
        },
      });
      keepsTyped(dialog, () => mine.dirty);
      draw();
      const answer = await read(companyId);
      if (shown !== mine) return;
      if (answer.ok) Object.assign(mine, { view: answer, text: answer.text });
      else mine.err = answer.error || unread;
      draw();
      box()?.focus();
    },
    close: () => {
      const dialog = byId<HTMLDialogElement>(dialogId);
      if (dialog) void closeOrAsk(dialog, shown?.dirty === true);
    },
    typed() {
      if (!shown) return;
      shown.text = box()?.value ?? '';
      shown.dirty = true;
      byId(saveId)?.removeAttribute('disabled');
    },
    async run(action) {
      const mine = shown;
      const work = act[action];
      if (!mine?.view || mine.busy || !work) return;
      mine.text = box()?.value ?? mine.text;
      Object.assign(mine, { busy: action, err: '' });
      if (!(await mayReplace(mine, action))) {
        mine.busy = '';
        return;
      }
      draw();
      const answer = await work(mine.companyId, mine.text);
      mine.busy = '';
      if (answer.ok) Object.assign(mine, { view: answer, text: answer.text, dirty: false });
      else mine.err = answer.error || 'That did not work.';
      if (shown === mine) draw();
      if (answer.ok) await done(action);
    },
  };
}
