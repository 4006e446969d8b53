import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { hasTextConsent } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { mergeValues } from '#mail/templates/server/door.ts';
import { _applyEmailVarMap, tokenPattern } from '#mail/templates/shared/merge-variables.ts';
import type { emptyTokens } from '../shared/enrolment.ts';
import { hasStatus } from '../shared/scheduled-email.ts';

const token = new RegExp(tokenPattern, 'g');
/** Who has no name is greeted without one; the others are filled as a mail leaves. */
const filledLater = /^(?:first\W*name|signature|ai_insights|prev_subject)$/i;
/** Enough to tell what is missing. */
const mostAsked = 500;

const getsTexts = (contact: Contact): boolean => Boolean(contact.mobile || contact.phone) && !contact.textOptOut && hasTextConsent(contact);

/** How many of these people a sequence has written to already. What follows an event goes to nobody twice by itself. */
async function hadBefore({ store }: App, sequenceId: string, contactIds: readonly string[]): Promise<number> {
  if (store.get('sequence', sequenceId)?.postEvent) return 0;
  let had = 0;
  for (const contactId of contactIds) {
    await pause();
    const rows = await store.find('scheduled_email', { contactId });
    if (rows.some((row) => row.sequenceId === sequenceId && hasStatus(row, ['sent']))) had += 1;
  }
  return had;
}

/** What would leave a hole in a sequence's mails to some people, how many its texts pass over, and who had it before. */
export async function emptyTokensFor(
  app: App,
  sequenceId: string,
  contactIds: readonly string[],
): Promise<NonNullable<typeof emptyTokens.answer>> {
  const { store } = app;
  const steps = store.get('sequence', sequenceId)?.steps ?? [];
  const words = steps.map(({ followupId = '', channel, textBody = '' }) => {
    const template = channel ? null : store.get('followup', followupId);
    return channel ? textBody : `${template?.subject ?? ''} ${template?.body || template?.htmlBody || ''}`;
  });
  const text = words.join(' ');
  const found = [...text.matchAll(token)].flatMap(([written, name = '']) => (filledLater.test(name) ? [] : written));
  const lacking = new Map([...new Set(found)].map((written) => [written, 0]));
  const hasTexts = steps.some(({ channel }) => channel === 'text');
  const asked = contactIds.slice(0, mostAsked);
  let untexted = 0;
  for (const id of lacking.size || hasTexts ? asked : []) {
    await pause();
    const contact = store.get('contact', id);
    if (!contact) continue;
    if (hasTexts && !getsTexts(contact)) untexted += 1;
    if (!lacking.size) continue;
    const { vars, markup = [] } = await app.use(mergeValues)({ contact, companyId: contact.companyId ?? '', text });
    for (const [written, people] of lacking)
      if (!_applyEmailVarMap(written, vars, '', { into: 'html', markup }).trim()) lacking.set(written, people + 1);
  }
  const tokens = [...lacking].flatMap(([written, people]) => (people ? [{ token: written.replaceAll('&nbsp;', ' '), people }] : []));
  return { ok: true, people: asked.length, tokens, untexted, again: await hadBefore(app, sequenceId, asked) };
}
