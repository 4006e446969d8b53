/** Sends through the Messages app. The words, the number and the account reach its script as arguments, never as part of it. */
import type { App } from '#core/server/app.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { _phoneNormalize, lastTen } from '../shared/phone.ts';
import { handlesOf, messagesDb, numberOf } from './messages-db.ts';

const services = ['sms', 'rcs', 'imessage'] as const;
type TextService = (typeof services)[number];

/** After a time-out the text may have left: nobody must send it again without looking. */
export type Delivery = 'sent' | 'refused' | 'unsure';

/** The service of the last conversation with a number. */
export async function _imsgHistoryService(app: App, number: string): Promise<TextService | ''> {
  const db = app.use(messagesDb);
  if (lastTen(number).length < 7 || !(await db._smsDbProbe())) return '';
  const handles = await handlesOf(db, (one) => one === numberOf(number));
  const statement = `SELECT service FROM message WHERE handle_id IN (${handles}) AND service IS NOT NULL ORDER BY date DESC LIMIT 1`;
  const [last] = (await db.query<{ service: string }>(statement, 8000)) ?? [];
  return services.find((service) => last?.service.toLowerCase().includes(service)) ?? '';
}

const firstOf = (service: string): string => `(first account whose service type is ${service})`;

export function _imsgAcctClause({ chatNotifyAccount }: { chatNotifyAccount?: string | undefined }): string {
  return chatNotifyAccount ? '(account id accountId)' : firstOf('iMessage');
}

function accountsFor(service: TextService, own: string): string[] {
  const [sms, rcs] = [firstOf('SMS'), firstOf('RCS')];
  return { sms: [sms, rcs, own], rcs: [rcs, sms, own], imessage: [...new Set([own, firstOf('iMessage')]), sms, rcs] }[service];
}

export async function deliver(app: App, number: string, what: { text: string } | { path: string }, wanted = 'auto'): Promise<Delivery> {
  const [programs, config] = [app.use(systemPrograms), app.loadConfig()];
  const target = _phoneNormalize(number)?.e164 ?? number.trim();
  const [content, asSent, patienceMs] =
    'text' in what ? [what.text, 'item 1 of argv', 15_000] : [what.path, 'POSIX file (item 1 of argv)', 20_000];
  if (programs.platform !== 'darwin' || !target || !content.trim()) return 'refused';
  const service = services.find((one) => one === wanted.toLowerCase()) ?? ((await _imsgHistoryService(app, target)) || 'imessage');
  for (const account of accountsFor(service, _imsgAcctClause(config))) {
    const script = `on run argv
      set payload to ${asSent}
      set {theirNumber, accountId} to {item 2 of argv, item 3 of argv}
      tell application "Messages" to send payload to participant theirNumber of ${account}
    end run`;
    const ran = await programs.script(script, [content, target, config.chatNotifyAccount ?? ''], { patienceMs });
    if (ran.ok) return 'sent';
    if (ran.why === 'timeout') return 'unsure';
  }
  return 'refused';
}

export const unsure = 'Messages did not answer in time, and may have sent it. Look there before you send it again.';
export const onlyOnMac = 'Texting goes through the Messages app, which is a Mac.';
