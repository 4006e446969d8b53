/** What readers suggest: colleagues, whom the owner adds, and deals of their own. */
import type { Activity } from '#book/notes/shared/activity.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { phrase } from '#core/shared/phrase.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { WorkRequest } from '#zones/hub/shared/work.ts';
import { isAddress, personKey } from '../rules.ts';

/** A suggestion as the record keeps it. */
export interface ReaderRequest {
  id: string;
  kind: WorkRequest['kind'];
  /** The form's own. */
  key: string;
  /** The account; empty when it names none. */
  cid: string;
  account: string;
  note: string;
  by: string;
  at: string;
  /** A colleague waits, was added, or was passed over; a deal is the reader's own. */
  status: WorkRequest['status'];
  settledAt?: string;
  name?: string;
  email?: string;
  title?: string;
  taskId?: string;
  deal?: string;
  stage?: string;
  amount?: number;
  closeDate?: string;
}
declare module '#zones/hub/shared/work-zone.ts' {
  interface WorkZone {
    requests?: ReaderRequest[];
  }
}
declare module '#book/notes/shared/activity.ts' {
  interface Activity {
    /** The suggestion of a reader that a task asks about. */
    request?: Pick<ReaderRequest, 'id' | 'kind'>;
  }
}

/** How many the record keeps. */
export const MAX = 200;
const shownMost = 40;
const mostMoney = 1e12;
const settledShownMs = 14 * 86_400_000;

const KINDS: { readonly [formTitle: string]: ReaderRequest['kind'] | 'remove' } = {
  wz_teammate: 'teammate',
  wz_deal: 'deal',
  wz_deal_remove: 'remove',
};

function moneyOf(text: string): number {
  const amount = readAmount(text) ?? readAmount(text, ',') ?? Number(text.replace(/[^\d.]/g, ''));
  return Math.min(mostMoney, Math.max(0, Math.round(amount) || 0));
}

/** Nothing for an incomplete form, and for one that suggests nothing. */
export function ask(formTitle: string, fields: Readonly<Record<string, string>>, who: string, at: string): ReaderRequest | undefined {
  const kind = Object.hasOwn(KINDS, formTitle) ? KINDS[formTitle] : undefined;
  const text = (field: string, most: number): string => cut(fields[field]?.trim(), most);
  const common = { id: '', key: text('key', 64), cid: text('accountId', 48), note: text('note', 300), by: cut(who, 90), at: cut(at, 30) };
  if (kind === 'teammate') {
    const email = isAddress(personKey(fields['email'])) ? cut(personKey(fields['email']), 160) : '';
    const name = text('name', 90) || cut(email, 90);
    return name ? { ...common, kind, status: 'open', account: '', name, email, title: text('title', 90) } : undefined;
  }
  if (kind !== 'deal') return undefined;
  const [deal, account] = [text('deal', 120), text('accountName', 120)];
  if (!(deal || account) || !(common.cid || account)) return undefined;
  return {
    ...common,
    kind,
    status: 'own',
    account,
    deal: deal || 'New deal',
    stage: text('stage', 40),
    amount: moneyOf(fields['amount'] ?? ''),
    closeDate: _cfDayOf(text('closeDate', 10)),
  };
}

/** The task that asks the owner to add a colleague. */
export function taskFor(
  { kind, cid, by, name = '', title = '', email = '', note }: ReaderRequest,
  accountName: string,
  partnerName: string,
): { subject: string; notes: string } | undefined {
  if (kind !== 'teammate') return undefined;
  const [partner, account] = [cut(partnerName, 90), cut(accountName, 120)];
  const opening = `${email}${email && '\n'}${note}${note ? '\n\n' : '\n'}`;
  const asks = `${by} asks to add ${name}${phrase(' (', title, ')')}`;
  if (partner && !cid)
    return {
      subject: cut(`${asks} to the ${partner} page`, 240),
      notes: `${opening}From the ${partner} zone. Open the zone and press Add under People, or mark this done to pass.`,
    };
  return {
    subject: cut(`${asks} to the team${phrase(' on ', account)}`, 240),
    notes: `${opening}From ${by}’s Work Zone. Add them to the account’s team to share it with them, or mark this done to pass.`,
  };
}

export interface Facts {
  /** The names and addresses of those who are in. */
  team: readonly string[];
  /** The task was closed, or is gone. */
  taskDone: boolean;
}
export function settled({ kind, name = '', email = '' }: ReaderRequest, { team, taskDone }: Facts): 'done' | 'closed' | undefined {
  // A reader types the name as their keyboard has it: "Jose Perez" is José Pérez.
  const keyOf = (one: string): string => comparableName(personKey(one));
  const members = new Set(team.map(keyOf).filter(Boolean));
  if (kind === 'teammate' && (members.has(keyOf(email)) || members.has(keyOf(name)))) return 'done';
  return taskDone ? 'closed' : undefined;
}

export const isClosed = (task: Pick<Activity, 'status'> | null): boolean =>
  !task || ['done', 'completed', 'closed'].includes(task.status?.toLowerCase() ?? '');

/** What the page shows of them: no address, and no note. */
export function clean(list: WorkZone['requests'], nowMs: number): WorkRequest[] {
  return (list ?? [])
    .filter(({ status, settledAt = '' }) => status === 'open' || status === 'own' || nowMs - Date.parse(settledAt) < settledShownMs)
    .slice(-shownMost)
    .map(({ id, key, kind, cid, name, title, deal, account, stage, amount = 0, closeDate, by, at, status }) => ({
      id: cut(id || key, 64),
      ...(key && { key }),
      kind,
      cid,
      name,
      title,
      deal,
      account,
      stage,
      amount: Math.max(0, amount),
      closeDate,
      by,
      at,
      status,
    }));
}
