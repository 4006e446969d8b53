/** The coloured flag of a message. */
import { ask } from '#core/page/ask.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { flaggedFolder } from '../../shared/bucket.ts';
import { flagColour, type InboxMessage } from '../../shared/message.ts';
import { flagMessages } from '../../shared/routes.ts';
import { inbox } from '../state.ts';
import { below, closePopover, openPopover } from './popover.ts';

/** Amber first: a flag that was set in another mail program has it. */
export const _ZV_FLAG_COLORS = ['var(--amber)', 'var(--red)', 'var(--green)', '#3b82f6', '#a855f7', '#ec4899'] as const;
const popId = 'zvFlagPop';
/** The messages that wait for a colour while the picker for many is open. */
let _zvBulkFlagIds: string[] | null = null;

export function _zvFlagSvg(color = '', size = 13): Html {
  const fill = color && flagColour.test(color) ? color : 'var(--dim)';
  return html`<svg width="${size}" height="${size}" viewBox="0 0 24 24" aria-hidden="true"><rect x="1" y="1" width="22" height="22" rx="6.5" style="fill:${fill}" /><path d="M7 7l5 6 5-6M12 13v5" fill="none" stroke="#fff" stroke-width="2.6" stroke-linecap="round" stroke-linejoin="round" /></svg>`;
}

export function flagControl({ id, flagColor = '' }: InboxMessage): Html {
  const title = flagColor ? 'Flagged — click to change or clear' : 'Flag this message';
  const own = {
    class: flagColor ? 'inb-flag set' : 'inb-flag',
    title,
    'aria-label': title,
    onclick: call('_inboxFlagPick', event, id, flagColor),
  };
  return html`<button type="button" tabindex="-1"${attributes(own)}>${_zvFlagSvg(flagColor, 12)}</button>`;
}

function openPicker(press: MouseEvent | undefined, choose: (color: string) => Call, clear: string, current = ''): void {
  const swatch = (color: string, at: number): Html => {
    const own = {
      title: 'Flag',
      'aria-label': `Flag in color ${at + 1}`,
      'aria-pressed': String(color === current),
      onclick: choose(color),
    };
    return html`<button type="button"${attributes(own)}>${_zvFlagSvg(color, 16)}</button>`;
  };
  const none = html`<button type="button" class="muted" title="${clear}" aria-label="${clear}" onclick="${choose('')}">✕</button>`;
  openPopover(popId, below(press, 300, 200), 'Flag', html`<div class="inb-swatches">${_ZV_FLAG_COLORS.map(swatch)}${none}</div>`);
}

export function _inboxFlagPick(press: MouseEvent | undefined, id: string, current: string): void {
  openPicker(press, (color) => call('_inboxFlagSet', id, color), 'Clear flag', current);
}

export function _inboxFlagPickBulk(press: MouseEvent | undefined, ids: readonly string[]): void {
  _zvBulkFlagIds = [...ids];
  openPicker(press, (color) => call('_inboxFlagSetBulk', color), 'Clear flags');
}

/** Gives the number of messages that took the colour; 0 for a failure, which is shown. */
async function save(messageIds: string[], color: string): Promise<number> {
  const answer = await ask(flagMessages, { messageIds, color });
  if (answer.ok) return answer.updated || messageIds.length;
  showToast({ kind: 'error', title: 'The flag was not saved', msg: answer.error });
  return 0;
}

const listed = (id: string): InboxMessage | undefined => [...inbox._inboxFlatMsgs, ...inbox._inboxThreadMsgs].find((one) => one.id === id);

/** Shows a flag on the row of a message; true where there is one. */
function paint(id: string, flagColor: string): boolean {
  const message = listed(id);
  const row = document.getElementById(`inbmc_${id}`) ?? document.getElementById(`inbrow_${id}`);
  const control = row?.querySelector('.inb-flag');
  if (message && control) control.outerHTML = flagControl({ ...message, flagColor }).text;
  row?.classList.toggle('gone', !flagColor && on._inboxFolderSel() === flaggedFolder && row.matches('#inboxFlat *'));
  return Boolean(message && control);
}
/** For whoever flags a message elsewhere than in the lists, which follow with their next load. */
export const _zvFlagNow: { paint: typeof paint } = { paint };

/** The rows show the new flag at once, and the old one again when the server refuses. */
async function flag(ids: readonly string[], color: string): Promise<number> {
  for (const id of ids) paint(id, color);
  const count = await save([...ids], color);
  if (!count) for (const id of ids) paint(id, listed(id)?.flagColor ?? '');
  return count;
}

export async function _inboxFlagSet(id: string, color: string): Promise<void> {
  closePopover(popId);
  if (await flag([id], color)) await on.loadInboxPage();
}

export async function _inboxFlagSetBulk(color: string): Promise<void> {
  closePopover(popId);
  const ids = _zvBulkFlagIds;
  _zvBulkFlagIds = null;
  const count = ids?.length && (await flag(ids, color));
  if (!count) return;
  showToast({ kind: 'success', title: color ? 'Flagged' : 'Flags cleared', msg: `${count} message(s)` });
  await on._inboxBulkRefresh();
}
