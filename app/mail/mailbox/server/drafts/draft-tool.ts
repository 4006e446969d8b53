import { join } from 'node:path';
import { ToolRefusal, type AiTool } from '#ai/tools/server/door.ts';
import { aText, inputOf } from '#ai/tools/shared/tool.ts';
import { leftBlank, mailIn, ownWords, withBreaks } from '#ai/models/shared/own-words.ts';
import { _sanitizeHtmlAllow } from '#core/server/html-sanitize.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import { typedAddresses } from '#core/shared/typed-recipients.ts';
import { phrase } from '#core/shared/phrase.ts';
import { newId } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { plainAddress } from '../../shared/account-query.ts';
import { signatureHtml } from '../../shared/signature.ts';
import { fullName, normalName, peopleCalled, write, type Person } from './chat-draft.ts';

/** Within the data folder. */
const folder = 'out/ai_drafts';

/** The contacts whose address or name stands in what the model said of the recipients. */
async function peopleIn(store: Store, said: string): Promise<(Person & { id: string })[]> {
  const words = new Set(normalName(said).split(' '));
  const addresses = new Set(said.toLowerCase().split(/[\s,;]+/));
  const found: (Person & { id: string })[] = [];
  await eachInSteps(await store.findLiteSoon('contact', ['email', 'firstName', 'lastName', 'name']), (person) => {
    const isNamed = normalName(fullName(person))
      .split(' ')
      .some((word) => word && words.has(word));
    if (person.email && (isNamed || addresses.has(plainAddress(person.email)))) found.push(person);
  });
  return found;
}

/** Why a draft has no recipient. */
function whyNobody(name: string, contacts: readonly Person[]): string {
  const namesakes = peopleCalled(name, contacts).map((person) => `${fullName(person)} (${plainAddress(person.email)})`);
  if (namesakes.length < 2) return `none is known${phrase(' for ', name)}`;
  return `several people go by that name. Ask the user which is meant: ${namesakes.slice(0, 8).join(', ')}`;
}

/** The draft is a file for the mail program, and waits among the inbox's drafts as well. Nothing is sent. */
export const draftTool: AiTool = {
  name: 'draft_email',
  description:
    'Draft one email and save it as a draft ready to open in the mail program. One call per email: when asked for several emails, call this once for each of them. Use when the user asks to draft, write, create or generate an email.',
  input_schema: inputOf(
    {
      subject: aText('The subject.'),
      body: aText(
        'The email body in plain text. Start with the greeting, leave a blank line between paragraphs, and end with a sign-off line such as "Best regards," with nothing after it: the sender name and signature are added automatically, so never write a name, a title or a placeholder in brackets. Write any web address in full (https://...).',
      ),
      contact_email: aText(
        'Recipient email address, only when it is known from a record or from what the user said. Never make one up: leave it empty and give contact_name.',
      ),
      contact_name: aText(
        'Recipient full name. Used for the greeting and, when contact_email is empty, to find their address among the contacts.',
      ),
      cc: aText('Optional. Addresses to copy, separated by commas; only real, known addresses.'),
    },
    'subject',
    'body',
  ),
  async run(input, { app, actions, entityType, entityId }) {
    const given = (name: string): string => firstText(input, name);
    // Models also give `to`, with an address or a name.
    const [to, cc] = [firstText(input, 'to', 'recipient'), given('cc')];
    const toEmail = given('contact_email') || firstText(input, 'email') || (to.includes('@') ? to : '');
    const toName = given('contact_name') || (to.includes('@') ? '' : to);
    const written = mailIn(ownWords(withBreaks(given('body'))));
    const [subject, body] = [given('subject') || written.subject, written.body];
    if (!body) throw new ToolRefusal('The email has no body. Call draft_email again with one.');
    if (typedAddresses(toEmail).length > 1)
      throw new ToolRefusal('Nothing was drafted: a draft has one recipient. Call draft_email once for each, or give the others in cc.');
    const contacts = await peopleIn(app.store, `${toName} ${toEmail} ${cc}`);
    const draft = await write({
      subject,
      body,
      toEmail,
      toName,
      cc,
      contacts,
      sigHtml: signatureHtml(app.loadConfig()),
      now: new Date(app.now()),
      fallbackName: entityId,
      outDir: join(app.dataDir, folder),
    });
    const contactEmail = plainAddress(draft.toEmail);
    await app.store.put('email_send', {
      id: newId('snd_', 8),
      status: 'draft',
      kind: 'auto_draft',
      source: 'chat',
      to: draft.toEmail,
      cc: draft.cc.join(', '),
      contactEmail,
      contactId: contacts.find(({ email }) => plainAddress(email) === contactEmail)?.id ?? '',
      companyId: entityType === 'company' ? entityId : '',
      subject,
      body: draft.text,
      bodyHtml: _sanitizeHtmlAllow(draft.html),
      emlPath: `${folder}/${draft.fileName}`,
    });
    // Models also say that they have written to somebody.
    actions.push({ type: 'place', at: { page: 'inbox' }, label: `Draft${phrase(' to ', draft.toEmail)}, not sent` });
    const recipient = draft.toEmail ? `to ${draft.toEmail}` : `without an address, for ${whyNobody(toName, contacts)}`;
    const open = leftBlank(draft.text).join(', ');
    const copies = cc && ` Copies go to ${draft.cc.join(', ') || 'nobody, for no address is known'}.`;
    return `✓ Drafted "${subject}" ${recipient}.${copies}${phrase(' Tell the user that it still has to be filled in: ', open, '.')} It waits under Drafts in the inbox, and as the file ${draft.fileName}; nothing was sent.`;
  },
};
