/** What a mail asks the user to do, read by the AI once and kept on the mail. */
import { ai } from '#ai/models/server/door.ts';
import { answerList, answerObject } from '#ai/models/shared/answer-object.ts';
import type { App } from '#core/server/app.ts';
import { within } from '#core/server/jobs.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { findMail, mailReading } from '#mail/mailbox/server/door.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import { calendarAnswer, ownWords, type MailAsks } from '../shared/intent.ts';
import type { AskReader } from './door.ts';

const most = 6;
/** What models list where there is nothing to do. */
const nothing = /^(?:none|n\/a|nothing\b.*|no (?:\w+ )?(?:asks?|actions?|requests?|tasks?)\b.*)?$/i;
const system = `You read one email a customer sent to a seller and list what the seller now has to do. Return strict JSON only: {"kind":"request"|"question"|"fyi"|"thanks"|"calendar"|"other","asks":[string]}
asks: each separate thing they asked the seller to do or answer, as a short imperative to-do under 12 words, in their order, naming the specific thing (e.g. "Send the Magento pricing matrix", "Propose times for a call next week", "Confirm SOC 2 status"). fyi, thanks and calendar have no asks. Never invent an ask. No prose.`;

async function read({ use }: App, mail: AnyMail): Promise<MailAsks | null> {
  const { subject = '' } = mail;
  if (calendarAnswer.test(subject)) return { asks: [], kind: 'calendar' };
  const words = ownWords(use(mailReading).wordsOf(mail)).replace(/\s+/g, ' ').slice(0, 2000);
  const said = await use(ai)._aiGen({
    task: 'extract',
    system,
    prompt: `SUBJECT: ${subject}\nEMAIL:\n${words}`,
    kind: 'json',
    tier: 'light',
    maxTokens: 300,
  });
  const found = said.ok ? answerObject(said.text) : null;
  const listed = found ? found['asks'] : said.ok && answerList(said.text);
  if (!found && !listed) return null;
  const asks = [listed].flat().flatMap((ask) => {
    const words = text(ask) || firstText(Object(ask), 'ask', 'text', 'task');
    return nothing.test(words) ? [] : words.replace(/^(?:[-*•]|\d+[.)])\s+/, '');
  });
  return { asks: asks.slice(0, most), kind: String(found?.['kind'] || 'other').toLowerCase() };
}

export function makeAskReader(app: App): AskReader {
  const { store } = app;
  const beingRead = new Set<string>();

  async function _mailAsksOne(id: string): Promise<MailAsks | null> {
    const stored = findMail(store, id);
    if (!stored) return null;
    const { table, mail } = stored;
    if (mail.asksAt && Array.isArray(mail.asks)) return { asks: mail.asks, kind: mail.asksKind ?? '' };
    const found = await read(app, mail);
    const asksAt = new Date(app.now()).toISOString();
    if (found) await store.patch(table, id, { asks: found.asks, asksKind: found.kind, asksAt }, { actor: 'system' }).catch(() => {});
    return found;
  }

  return {
    _mailAsksOne,
    async _triageAsksFor(ids, limitMs = 9000) {
      const found = new Map<string, MailAsks>();
      const readAll = async (): Promise<void> => {
        for (const id of ids.slice(0, most)) {
          if (beingRead.has(id)) continue;
          beingRead.add(id);
          const asks = await _mailAsksOne(id).catch(() => null);
          beingRead.delete(id);
          if (asks) found.set(id, asks);
        }
      };
      await within(limitMs, readAll());
      return Object.fromEntries(found);
    },
  };
}
