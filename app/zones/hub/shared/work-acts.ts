// What a reader of a Work Zone did, in words: its forms bear keys and ids that nobody should read.
import { phrase } from '#core/shared/phrase.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { Act } from './acts.ts';
import { cut } from './cut.ts';
import { listedNames, pastedText } from './work-forms.ts';
import { STATE_WORDS } from './work.ts';

type Fields = Readonly<Record<string, string>>;

const dotted = (...parts: (string | undefined)[]): string => parts.filter(Boolean).join(' · ');
const stateOf = ({ state = '' }: Fields): string =>
  Object.hasOwn(STATE_WORDS, state) ? STATE_WORDS[state as keyof typeof STATE_WORDS] : '';

/** By the form's title: what they did, and what it was about. */
const told: { readonly [title: string]: readonly [did: string, line: (fields: Fields) => string] } = {
  wz_todo: ['added a to-do', ({ text = '' }) => text],
  wz_todo_done: ['ticked off a to-do', () => ''],
  wz_todo_undo: ['reopened a to-do', () => ''],
  wz_accept: ['took a task', () => ''],
  wz_decline: ['passed on a task', () => ''],
  wz_note: ['wrote a note', ({ text = '' }) => text],
  wz_reach: ['reached out', ({ to = '', channel = '' }) => dotted(to, channel)],
  wz_log: ['logged a conversation', ({ who = '', text = '' }) => dotted(who, text)],
  wz_propose: [
    'proposes a change',
    ({ deal, stage, closeDate, note }) => dotted(deal, stage && `stage → ${stage}`, closeDate && `close ${nearDay(closeDate)}`, note),
  ],
  wz_contact: ['added a contact', ({ name, title, email }) => dotted(name, title, email)],
  wz_archive: ['archived an account', () => ''],
  wz_restore: ['brought an account back', () => ''],
  wz_transcript: ['asks for a transcript', ({ title = '' }) => title],
  wz_teammate: ['suggests a colleague', ({ name, title, email, note }) => dotted(name, title, email, note)],
  wz_deal: [
    'added a deal of their own',
    ({ deal, accountName, stage, amount, closeDate, note }) =>
      dotted(deal, accountName, stage, amount && fullMoney(Number(amount)), closeDate && `close ${nearDay(closeDate)}`, note),
  ],
  wz_deal_remove: ['took off a deal of their own', () => ''],
  wz_target: ['moved a target', stateOf],
  wz_bulk: ['moved several targets', (fields) => dotted(stateOf(fields), fields['text'])],
  wz_paste: ['pasted a text', (fields) => cut(pastedText({ ...fields }), 300)],
  wz_target_list: [
    'sent a list of accounts',
    (fields) =>
      listedNames({ ...fields })
        .slice(0, 5)
        .join(', '),
  ],
  wz_plan: ['edited a demo plan', () => ''],
  wz_win: ['added a win together', ({ customer = '', title }) => dotted(customer, title)],
  wz_event: ['added an event', ({ name = '', date }) => dotted(name, date)],
  wz_about: ['wrote about their company', () => ''],
  wz_share: ['shared something on an account', ({ text = '' }) => text],
  wz_entry_remove: ['took something off', () => ''],
};

/** What waits for the owner; the rest is filed and done. */
const asking = new Set(['wz_note', 'wz_propose', 'wz_transcript', 'wz_teammate', 'wz_target_list', 'wz_share']);

/** Nothing for what is no form of a Work Zone. */
export function workWords(
  { kind, formTitle = '', fields = {} }: Act,
  account = '',
): { did: string; text: string; asks: boolean } | undefined {
  if (kind !== 'form' || !Object.hasOwn(told, formTitle)) return undefined;
  const [did, line] = told[formTitle]!;
  return { did: did + phrase(' on ', account), text: line(fields), asks: asking.has(formTitle) };
}
