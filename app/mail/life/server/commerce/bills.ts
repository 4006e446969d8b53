/** Bills: a reminder tells of the same one, and a payment settles it. */
import type { App } from '#core/server/app.ts';
import { newId } from '#core/shared/records.ts';
import { _cmAmountNear, _cmPlainText } from '#mail/filing/shared/money-in-mail.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';
import type { BillInMail } from '../../shared/bill-in-mail.ts';
import { bySystem, joined, type Source } from './source.ts';

/** How far apart the mails about one bill may be, where not both name its day. */
const reminderMs = 20 * 86_400_000;

/** A reminder tells of the same bill: nothing that it names is another, and its sum or its day is the same. */
export function writeBill(app: App, source: Source, payee: string, bill: BillInMail): Promise<unknown> {
  const { store } = app;
  const rows = store.findLite('mail_bill', ['domain', 'due', 'amount', 'asked', 'emailId', 'at', 'seenAt']);
  const isNear = (row: (typeof rows)[number]): boolean =>
    Date.parse(source.at) > Date.parse(String(row.at)) - reminderMs && Date.parse(source.at) < Date.parse(String(row.seenAt)) + reminderMs;
  const isSame = (row: (typeof rows)[number]): boolean => {
    const [sum, known] = [bill, row].map(({ amount, asked }) => amount || asked);
    const [due, amount] = [bill.due && row.due ? row.due === bill.due : undefined, sum && known ? sum === known : undefined];
    return row.domain === source.domain && due !== false && amount !== false && (due || (amount === true && isNear(row)));
  };
  const same = rows.find((row) => row.emailId === source.emailId) ?? rows.find(isSame);
  const former = same && store.get('mail_bill', same.id);
  const record = {
    ...former,
    ...joined(former, source),
    amount: bill.amount ?? former?.amount ?? null,
    asked: bill.asked || former?.asked || '',
    due: bill.due || former?.due || '',
    payUrl: bill.payUrl || former?.payUrl || '',
  };
  return store.put('mail_bill', { ...record, id: former?.id ?? newId('Bill-'), payee, status: former?.status ?? 'open' }, bySystem);
}

/** How long after its first mail a bill may be paid. */
const payableMs = 60 * 86_400_000;

/** A payment settles the latest bill before it that it covers. */
export async function settleBill({ store }: App, { domain, at }: Source, mail: Email): Promise<void> {
  const text = _cmPlainText(mail);
  const paid = _cmAmountNear(text, [/payment (?:of|amount)/, /you paid/, /amount/, /total/]);
  const before = store
    .findLite('mail_bill', ['domain', 'amount', 'asked', 'at', 'status'])
    .filter((bill) => bill.domain === domain && String(bill.at) < at && Date.parse(at) - Date.parse(String(bill.at)) < payableMs)
    .toSorted((a, b) => String(b.at).localeCompare(String(a.at)));
  const isNamed = ({ amount, asked }: (typeof before)[number]): boolean =>
    amount ? amount === paid : Boolean(asked) && text.includes(String(asked));
  const bill = before.find(isNamed) ?? before.find(({ amount }) => !amount || !paid || Number(amount) <= paid);
  if (bill?.status === 'open') await store.patch('mail_bill', bill.id, { status: 'paid' }, { actor: 'system' });
}
