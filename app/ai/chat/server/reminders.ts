import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { messages } from '#outreach/texts/server/door.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import { conversations, setMark } from './conversations.ts';

/** Who reads a message within this time needs no reminder. */
export const remindAfterMs: number = 5 * 60_000;

/** Tells the user once of conversations that stay unread. The reminder names who wrote, and never what. */
export async function remindOfUnread(app: App): Promise<void> {
  const config = app.loadConfig();
  const { chatNotifyEmail, chatNotifyPhone, userEmail } = config;
  // Behind the App Lock there is nothing to send a mail with.
  const mailTo = chatNotifyEmail && !app.config.isLocked() ? userEmail : '';
  if (!mailTo && !chatNotifyPhone) return;
  const { threads } = await app.use(conversations).inbox();
  const due = threads
    .map((thread) => ({ ...thread, before: app.store.get('chat_mark', thread.roomId)?.remindedAt ?? '' }))
    .filter(({ unread, lastAt, before }) => unread && app.now() - Date.parse(lastAt) >= remindAfterMs && lastAt > before);
  if (!due.length) return;

  // Marked before it goes, so that it goes once.
  for (const { roomId, lastAt } of due) await setMark(app, roomId, { remindedAt: lastAt });
  const text = due.map(({ title, unread }) => `${counted(unread, 'unread message')} from ${title}`).join('\n');
  const told: boolean[] = [];
  if (mailTo) {
    const sent = await app
      .use(systemMail)
      ._sendSystemEmail(config, { purpose: 'service', to: mailTo, subject: 'New messages in zovira', text });
    told.push(sent.ok || sent.outcome === 'unknown');
    if (!sent.ok) app.log(`[chat] the reminder was not mailed: ${sent.error}`);
  }
  if (chatNotifyPhone) {
    const isTexted = await app.use(messages)._imsgSendText(chatNotifyPhone, `zovira: ${text}`, 'imessage');
    told.push(isTexted);
    if (!isTexted) app.log('[chat] the reminder was not texted');
  }
  // What reached nobody is tried again.
  if (!told.includes(true)) for (const { roomId, before } of due) await setMark(app, roomId, { remindedAt: before });
}
