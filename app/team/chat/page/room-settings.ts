// What the manager of a Sales Room sets: its goals, quotas and rewards.
import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, openDialog, select, sectionHead, textArea } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { wholeAmount } from '#book/records/shared/field-format.ts';
import { startMonths } from '#team/dashboard/shared/windows.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { metricLabels, saveGoals, saveRoomSettings, type Reward, type RoomSettings } from '../shared/sales-room.ts';
import { _chatKeep, _warRoomData, _wrPageData } from './state.ts';

const overlay = 'wrGoalsOverlay';

/** Of the Sales Room on its own page, or of the one among the chats. */
export function _wrSettingsOpen(wanted: string): void {
  const room = [_wrPageData, _warRoomData].find((board) => board?.room.id === wanted)?.room;
  if (!room) return;
  const { goals = {}, quotaQ = {}, quotaA = {}, rewards = [], collaborators = [] } = room;
  const goal = ([key, { icon, label }]: [string, { icon: string; label: string }]): Html =>
    field({ label: `${icon} ${label}`, type: 'number', value: goals[key], more: { class: 'num wrGoalInp', 'data-k': key, min: 0 } });
  const quota = ({ email: address, name }: (typeof collaborators)[number]): Html => {
    const email = plainAddress(address);
    const own = (key: string, label: string, value?: number): Html =>
      field({ label, value, more: { class: 'num wrQuotaInp', 'data-k': key, 'data-email': email, inputmode: 'decimal' } });
    return html`${own('Q', `${name || email}, this quarter`, quotaQ[email])}${own('A', 'This year', quotaA[email])}`;
  };
  const dialog = openDialog({
    id: overlay,
    title: 'Sales Room settings',
    width: 560,
    body: html`${field({ label: 'Name', value: room.title, more: { id: 'wrSetTitle' } })}
      ${field({ label: 'The first is the', value: room.winnerLabel, more: { id: 'wrSetWin' } })}
      ${field({ label: 'The last', value: room.loserLabel, more: { id: 'wrSetLose' } })}
      ${select({ label: 'Fiscal year begins in', value: String(room.fiscalStartMonth ?? 1), choices: startMonths, more: { id: 'wrSetMonth' } })}
      ${sectionHead({ title: 'Team goals' })}${Object.entries(metricLabels).map(goal)}
      ${sectionHead({ title: 'Revenue quotas' })}${collaborators.map(quota)}
      ${sectionHead({ title: 'Rewards' })}
      ${textArea({ label: 'Points and reward', rows: 4, more: { id: 'wrSetRewards', placeholder: '500 Lunch on the team' }, hint: 'One a line, the points first.' })}`,
    actions: button({ label: 'Save goals', kind: 'primary', press: call('_wrGoalsSave', element) }),
  });
  const box = document.getElementById('wrSetRewards') as HTMLTextAreaElement;
  box.defaultValue = rewards.map(({ threshold, reward }) => `${threshold} ${reward}`).join('\n');
  [roomId, shown] = [room.id, formOf(quotas(), rewards)];
  keepsTyped(dialog);
}

/** `1 000` and `1'000` are a thousand; in `500 100 € voucher` the reward begins with a figure of its own. */
const points = String.raw`\d{1,3}(?:\s000|['’\u00a0\u202f]\d{3})+|[\d.,]+`;
const rewardLine = new RegExp(String.raw`^\s*(${points})(?![\d.,])\s*(?:pts|points)?\s*[:–-]?\s*(?!(?:pts|points)\s*$)(\S.*)$`, 'i');

/** Each line is a number of points and what it earns; nothing when a line says neither. */
export function rewardsIn(text: string): Reward[] | undefined {
  const lines = text.split('\n').filter((line) => line.trim());
  const rewards = lines.flatMap((line) => {
    const [, written = '', reward = ''] = rewardLine.exec(line) ?? [];
    const threshold = wholeAmount(written);
    return threshold === undefined ? [] : [{ threshold, reward: reward.trim() }];
  });
  return rewards.length === lines.length ? rewards : undefined;
}

type Quotas = Record<'Q' | 'A', Record<string, number>>;

/** Nothing when an amount can't be read. */
function quotas(): Quotas | undefined {
  const given: Quotas = { Q: {}, A: {} };
  for (const { value, dataset } of document.querySelectorAll<HTMLInputElement>('.wrQuotaInp')) {
    const amount = value.trim() ? wholeAmount(value) : 0;
    if (amount === undefined || amount < 0) return undefined;
    if (amount) given[dataset['k'] as 'Q'][dataset['email'] ?? ''] = amount;
  }
  return given;
}

/** Whole numbers above 0; everything else is no goal. */
export function goalsIn(inputs: Iterable<HTMLInputElement>): Record<string, number> {
  const goals = Array.from(inputs, ({ value, dataset }) => [dataset['k'] ?? '', Math.max(0, Math.floor(Number(value) || 0))] as const);
  return Object.fromEntries(goals.filter(([, target]) => target > 0));
}

const formOf = (set: Quotas | undefined, rewards: Reward[]): RoomSettings & { goals: Record<string, number> } => ({
  title: typed('wrSetTitle') || 'Sales Room',
  winnerLabel: typed('wrSetWin'),
  loserLabel: typed('wrSetLose'),
  fiscalStartMonth: Number(typed('wrSetMonth')),
  ...(set && { quotaQ: set.Q, quotaA: set.A }),
  rewards,
  goals: goalsIn(document.querySelectorAll<HTMLInputElement>('.wrGoalInp')),
});
/** The room whose settings stand open, and what they said: the page may show another room by now. */
let roomId = '';
let shown: ReturnType<typeof formOf> | undefined;

export async function _wrGoalsSave(pressed: HTMLButtonElement): Promise<void> {
  const [rewards, set] = [rewardsIn((document.getElementById('wrSetRewards') as HTMLTextAreaElement).value), quotas()];
  const refuse = (title: string): void => void on.showToast({ kind: 'error', title });
  if (!rewards) return refuse('Begin each reward with its points, such as “500 Lunch on the team”');
  if (!set) return refuse('A quota can’t be read as an amount');
  Object.assign(pressed, { disabled: true, textContent: 'Saving…' });
  // The rest may have been changed in another window meanwhile.
  const { goals, ...settings } = changedSince(shown, formOf(set, rewards));
  const saved = await ask(saveRoomSettings, { roomId, ...settings });
  const answer = saved.ok && goals ? await ask(saveGoals, { roomId, goals }) : saved;
  Object.assign(pressed, { disabled: false, textContent: 'Save goals' });
  if (!answer.ok) return refuse(answer.error || 'Could not save');
  document.querySelector<HTMLDialogElement>(`dialog#${overlay}`)?.close();
  if (shownPanel() === 'chat') return on._warRoomOpenInPane(roomId);
  // Another window may have opened another room meanwhile.
  _chatKeep.pending(roomId);
  await on.loadWarRoomPage();
}
