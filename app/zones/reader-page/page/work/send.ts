// What every part of a Work Zone shares: its keys, its formats, and the way its forms leave.
import { shortMoney } from '#book/records/shared/short-money.ts';
import { someReader } from '#zones/hub/shared/work-forms.ts';
import type { Sender, Work, WorkAccount } from '#zones/hub/shared/work.ts';
import { act } from '../base/act.ts';
import { boxOf } from '../base/controls.ts';
import { monthAndDay, timeOfDay } from '../base/dates.ts';
import { tell } from '../base/dialogs.ts';
import { sendAct } from '../base/live.ts';
import { asLink, button, type Content } from '../base/markup.ts';
import { redraw, whoAmI, zone } from '../base/state.ts';

export const heldWork = (): Work => zone.PAYLOAD?.work ?? {};
export const accountOf = (cid?: string): WorkAccount | undefined => heldWork().accounts?.find((account) => account.cid === cid);
export const readerName = (): string => whoAmI() || someReader;

export const wzTabKey = (cid: string): string => `acct-${cid}`;
export const wzRepKey = ({ email, name }: Sender): string => `rep-${(email || name || '').trim().toLowerCase()}`;

/** An account's name, which leads to its page where it has one. */
export function accountLink(cid: string | undefined, name: string | undefined): Content {
  return cid && accountOf(cid) ? button(name, act('wzGo', wzTabKey(cid)), asLink) : name;
}

/** No line ends within it. */
export function wzFmtD(text: string = '', withTime: boolean = false): string {
  const day = monthAndDay(text);
  return (day && withTime && text.length > 10 ? `${day}, ${timeOfDay(text)}` : day).replaceAll(' ', '\u00a0');
}

export const wzMoney = (amount?: number): string => shortMoney(Number(amount) || 0);
/** A page without amounts carries them as 0. */
export const moneyIfAny = (amount?: number): string => (amount ? wzMoney(amount) : '');

export function wzKey(prefix: string): string {
  return prefix + Date.now().toString(36) + Math.random().toString(36).slice(2, 6).padEnd(4, '0');
}

/** Whether the service took the form; where it didn't, the reader has been told why. */
export async function wzSend(formTitle: string, fields: Record<string, string>): Promise<boolean> {
  const answer = await sendAct({ kind: 'form', formTitle, fields, name: readerName() }, 'Could not save — try again.');
  if (!answer.ok) tell(answer.error);
  return answer.ok;
}

/** Shows at once what is on its way, and gives what takes it off the page again where it did not arrive. A preview keeps it. */
export function showMeanwhile<Item>(list: Item[], item: Item, put: 'push' | 'unshift' = 'push'): () => void {
  list[put](item);
  return () => {
    const at = list.indexOf(item);
    if (zone.PREVIEW || at < 0) return;
    list.splice(at, 1);
    redraw();
  };
}

/** Sends a form whose `text` leaves its box at once, and comes back to it where the send fails; whether it was taken. */
export async function sendText(
  form: HTMLFormElement,
  formTitle: string,
  fields: Record<string, string> & { text: string },
): Promise<boolean> {
  const box = boxOf(form, 'text');
  box.value = '';
  const isTaken = await wzSend(formTitle, fields);
  if (!isTaken) box.value = [fields.text, box.value].filter(Boolean).join(box.type === 'textarea' ? '\n' : ' ');
  return isTaken;
}
