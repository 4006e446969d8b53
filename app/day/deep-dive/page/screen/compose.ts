/** The ways from the Deep Dive into the composer. */
import { mdToHtml } from '#ai/models/shared/markdown.ts';
import { on } from '#core/page/handlers.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { ComposeOptions } from '#mail/composer/shared/compose.ts';
import { _inboxTextToHtml } from '#mail/composer/shared/text.ts';
import { peopleHere } from './contacts.ts';
import { showAgain } from './place.ts';
import { _ddState } from '../state.ts';
import { _ddComposeExpand } from './columns.ts';
import { _ddEngineMsgs } from './conversation.ts';
import { accountHere } from './save.ts';
import { _ddWsBack } from './workspace.ts';

/** Adds to a mail what the Deep Dive knows: the account that it is filed under. */
export function _ddEngineOpts(options: ComposeOptions): ComposeOptions {
  return { companyId: accountHere(), source: 'deepdive', ...options };
}

/** Answers or forwards the open thread, beside it. */
async function answer(mode: 'reply' | 'replyall' | 'forward'): Promise<void> {
  const thread = _ddState.threads[_ddState.threadSel];
  const column = document.getElementById('ddCol5');
  if (!thread || !column) return;
  column.replaceChildren();
  _ddComposeExpand(true);
  const onSent = (): void => void showAgain('emails');
  await on._mailCompose(
    _ddEngineOpts({ mode, title: thread.title, msgs: _ddEngineMsgs(thread), mount: 'ddCol5', onSent, onClose: _ddWsBack }),
  );
}
export const _ddThreadReply = (): Promise<void> => answer('reply');
export const _ddThreadReplyAll = (): Promise<void> => answer('replyall');
export const _ddThreadForward = (): Promise<void> => answer('forward');

const mostRecipients = 8;

/** A new mail to the record's people, or to the chosen person. */
export async function _ddWriteEmailEngine(): Promise<void> {
  const { entityType, record = {} } = _ddState;
  const options = _ddEngineOpts({ mode: 'new' });
  const people = (await peopleHere()).flatMap((person) => firstText(person, 'email') || []);
  const own = entityType === 'company' ? '' : firstText(record, 'email');
  await on._mailCompose({ ...options, to: people.slice(0, mostRecipients).join(', ') || own });
}
export { _ddWriteEmailEngine as _ddCompose };

/** A new mail whose text is written already. */
export function _ddComposeWith(text: string, subject = ''): Promise<void> {
  return on._mailCompose(_ddEngineOpts({ mode: 'new', bodyHtml: _inboxTextToHtml(text), subject }));
}

/** A new mail with what an AI wrote, in Markdown and at times with a subject on top, or with the text of a note. */
export function _ddEmailText(id: string): Promise<void> {
  const run = Object.values(_ddState.aiRuns)
    .flat()
    .find((one) => one.id === id);
  if (!run) {
    const note = [..._ddState.notesAll, ..._ddState.items].findLast((one) => one.id === id);
    return _ddComposeWith(note ? firstText(note, 'text', 'content') : '');
  }
  const text = firstText(run, 'text', 'content');
  const [top = '', subject = ''] = /^\s*\**subject:\**\s*(.+?)\**\s*\n+/i.exec(text) ?? [];
  return on._mailCompose(_ddEngineOpts({ mode: 'new', bodyHtml: mdToHtml(text.slice(top.length)), subject }));
}

/** Brings mail files in, which are filed by who is on them. */
export function _ddImportEmail(): void {
  const picker = Object.assign(document.createElement('input'), { type: 'file', accept: '.eml,message/rfc822', multiple: true });
  picker.addEventListener('change', async () => {
    await on._emlImportFiles([...(picker.files ?? [])]);
    await showAgain('emails');
  });
  picker.click();
}
