/** "Needs you": what waits for the user, with the way to each. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, row, tryAgain } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { clearNeed, type NeedRow, type SetupDone, startNeeds } from '../../shared/needs.ts';
import { refreshBlocks, showsBlocks } from '../blocks/blocks.ts';
import { render } from '../stage/stage.ts';
import { ST } from '../stage/state.ts';
import { iconOf } from './pieces.ts';

export const freshMs = 60_000;
const mostShown = 6;

let rows: NeedRow[] | undefined;
let setup: SetupDone = {};
/** When the last read began, and when something was written that it may not know of. */
let [readAt, changedAt] = [0, 0];
let isReading = false;
/** The last read failed; what was known before stays. */
let hasFailed = false;
/** Raised by each Clear: a read that began before it may still list what was cleared. */
let generation = 0;
let signature = '';

export function drawHomeAgain(): void {
  if (ST.cur?.view === 'home' && showsBlocks()) refreshBlocks();
  else if (ST.cur?.view === 'home' || ST.cur?.view === 'extrec') render();
}

export async function loadNeeds(): Promise<void> {
  if (isReading || (readAt > changedAt && Date.now() - readAt < freshMs)) return;
  isReading = true;
  const [own, began] = [generation, Date.now()];
  const answer = await ask(startNeeds, { mode: on._zvUiMode() === 'life' ? 'life' : 'work' });
  isReading = false;
  if (own !== generation) {
    readAt = 0;
    return loadNeeds();
  }
  readAt = began;
  hasFailed = !answer.ok;
  if (answer.ok) ({ rows, setup } = answer);
  const now = JSON.stringify([rows, setup, hasFailed]);
  if (now !== signature) {
    signature = now;
    drawHomeAgain();
  }
  if (changedAt >= began) await loadNeeds();
}

/** What was read so far is old. */
export function outdateNeeds(): void {
  changedAt = Date.now();
}

function needRow({ title, sub, icon, urgent, clear }: NeedRow, at: number): Html {
  return row({
    mark: html`<span class="${urgent ? 'late' : 'muted'}">${iconOf(icon, 'bell')}</span>`,
    title: urgent ? html`<b class="cut">${title}</b>` : title,
    detail: sub,
    press: call('_zvsNeed', at),
    ...(clear && {
      actions: button({
        label: clear.label || 'Clear',
        small: true,
        press: call('_zvsNeedClear', at),
        more: { title: clear.title || 'Mark these handled' },
      }),
    }),
  });
}

function needsBody(): Html {
  if (rows?.length) return html`${rows.slice(0, mostShown).map(needRow)}`;
  if (hasFailed) return empty({ text: 'What waits for you could not be read.', action: tryAgain(call('_zvsNeedsRefresh')), alert: true });
  if (!rows) return empty({ text: 'Looking…' });
  return empty({ text: 'Nothing waiting on you. Replies, overdue tasks, hot people and addresses to fix show up here.' });
}

export function needs(): Html {
  return card({ title: 'Needs you', body: needsBody() });
}

export function _zvsNeed(at: number): unknown {
  const { kind, open } = rows?.[at] ?? {};
  if (kind === 'tasks') return on._zvsTasksChat();
  if (!open) return undefined;
  if ('prep' in open) return on._zvOpenMeetingPrep(open.prep);
  if ('after' in open) return on._zvOpenAfterMeeting(open.after);
  if ('brief' in open) return on._zvTeeUp(open.brief);
  if ('quote' in open) return on._quoteWizard(open.quote.roomId, open.quote.at);
  if ('rec' in open) return on._zvsRec(open.rec.type, open.rec.id);
  if ('dock' in open) {
    on._zvChatOpen();
    return on._zvDockPill(open.dock);
  }
  return on.goPanel(open.panel);
}

export async function _zvsNeedClear(at: number): Promise<void> {
  const need = rows?.[at];
  if (!need?.clear) return;
  generation++;
  const answer = await ask(clearNeed, { kind: need.clear.kind });
  if (!answer.ok) {
    showToast({ kind: 'error', title: 'Could not clear that', msg: answer.error || 'Nothing was cleared' });
    return;
  }
  generation++;
  rows = rows?.filter((one) => one !== need);
  readAt = 0;
  signature = '';
  const { people, tasks } = answer;
  showToast({
    kind: 'success',
    title: `Cleared ${counted(people, 'event address', 'event addresses')}`,
    ...(tasks > 0 && { msg: `${counted(tasks, 'follow-up')} marked done` }),
  });
  drawHomeAgain();
}

export async function _zvsNeedsRefresh(): Promise<void> {
  outdateNeeds();
  await loadNeeds();
}

export function _zvsSetupDone(id: string): boolean {
  return setup[id] === true;
}
