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
  if (!chatNotifyEmail && !chatNotifyPhone) return;
  const { threads } = await app.use(conversations).inbox();
  const due = threads.filter(
    ({ roomId, unread, lastAt }) =>
      unread && app.now() - Date.parse(lastAt) >= remindAfterMs && lastAt > (app.store.get('chat_mark', roomId)?.remindedAt ?? ''),
  );
  if (!due.length) return;
  for (const { roomId, lastAt } of due) await setMark(app, roomId, { remindedAt: lastAt });

  const text = due.map(({ title, unread }) => `${counted(unread, 'unread message')} from ${title}`).join('\n');
  if (chatNotifyEmail && userEmail) {
    const sent = await app.use(systemMail)._sendSystemEmail(config, { to: userEmail, subject: 'New messages in zovira', text });
    if (sent?.ok === false) app.log(`[chat] the reminder was not mailed: ${sent.error}`);
  }
  if (chatNotifyPhone && !(await app.use(messages)._imsgSendText(chatNotifyPhone, `zovira: ${text}`, 'imessage')))
    app.log('[chat] the reminder was not texted');
}
