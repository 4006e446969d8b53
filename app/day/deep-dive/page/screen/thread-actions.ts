/** The last column beside an open thread: who is on it, what can be done with it, and the account's drafts. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, iconButton, row, partHead } from '#core/page/kit.ts';
import { wasTouched } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { discardDraft } from '#day/briefs/shared/send-draft.ts';
import { autoDrafts } from '#mail/composer/shared/routes.ts';
import { showAgain } from './place.ts';
import { _ddState, type DeepDiveThread } from '../state.ts';
import { suggestInvite } from './invite.ts';
import { accountHere } from './save.ts';
import { threadTaskHtml } from './tasks.ts';

export interface PersonOnThread {
  email: string;
  name: string;
}

/** Adds the people of a header line to a list; who is there already only gains a name. */
export function _ddExtractAddrs(line: unknown, people: PersonOnThread[], seen: Record<string, PersonOnThread>): void {
  for (const { email: written, name } of _emailHeaderAddrs(line)) {
    const email = written.toLowerCase();
    const known = Object.hasOwn(seen, email) ? seen[email] : undefined;
    if (known) known.name ||= name;
    else people.push((seen[email] = { email, name }));
  }
}

/** Everybody on a thread, each once, in the order in which they appear. */
export function _ddThreadPeople({ msgs }: DeepDiveThread): PersonOnThread[] {
  const [people, seen]: [PersonOnThread[], Record<string, PersonOnThread>] = [[], {}];
  for (const { from, to, cc, contactEmail, segments = [] } of msgs)
    for (const line of [from, to, cc, contactEmail, ...segments.map(({ email }) => email)]) _ddExtractAddrs(line, people, seen);
  for (const { contactEmail = '', contactName = '' } of msgs) {
    const person = people.find(({ email }) => email === contactEmail.toLowerCase());
    if (person) person.name ||= contactName;
  }
  return people;
}

export function _ddThreadPeopleHtml(people: readonly PersonOnThread[]): Html {
  const own = on._zvMeSet();
  const one = ({ email, name }: PersonOnThread): Html => {
    const known = on._zvPeopleInfo[email];
    const title = known?.name || name || email;
    return row({
      mark: avatar({ name: title, size: 28, picture: known?.photo }),
      title: own[email] ? 'You' : title,
      detail: known?.title || email,
      ...(known?.contactId && { press: call('_openEntityPage', 'contact', known.contactId) }),
    });
  };
  return html`${partHead({ title: 'People', count: people.length })}${people.map(one)}`;
}

export function _ddThreadActions(thread: DeepDiveThread): Html {
  const context = { hash: '', msgId: '', companyId: accountHere(), enrollNoHash: true };
  const others = on._zvRailActionsHtml(context, (action, press) =>
    on._zvRailBtn(action, action.key === 'enroll' ? call('_ddEnrollSeq') : press),
  );
  const invite =
    suggestInvite('emails') && on._zvRailBtn({ label: 'Create invite (suggested)', icon: 'calendar' }, call('_ddCreateInviteFromRec'));
  return html`${_ddThreadPeopleHtml(_ddThreadPeople(thread))}
    ${partHead({ title: 'Actions' })}
    ${on._zvRailBtn({ label: 'Reply', icon: 'reply' }, call('_ddThreadReply'))}
    ${on._zvRailBtn({ label: 'Reply all', icon: 'replyall' }, call('_ddThreadReplyAll'))}
    ${on._zvRailBtn({ label: 'Forward', icon: 'forward' }, call('_ddThreadForward'))}${others}${invite}
    ${partHead({ title: 'Tasks' })}<div id="ddThreadTask">${on._zvRailBtn({ label: 'Create task', icon: 'plus' }, call('_ddCreateTask'))}</div>`;
}

/** Opens the task form where its button stood, beside the thread that it is about. */
export function _ddCreateTask(): void {
  const place = document.getElementById('ddThreadTask');
  if (!place) return;
  wasTouched(place.closest('.dd-col'));
  place.innerHTML = threadTaskHtml(_ddState.threads[_ddState.threadSel]?.title ?? '').text;
  place.querySelector<HTMLElement>('#ddCtSubj')?.focus();
}

interface Draft {
  id: string;
  subject?: string;
  to?: string;
  companyId?: string;
  status?: string;
}
let drafts: Draft[] = [];

export async function loadDrafts(): Promise<void> {
  const answer = await ask(autoDrafts, {});
  drafts = answer.ok ? answer.drafts : [];
}

/** The account's mails that wait to be sent. */
export function draftsHtml(): Html {
  const account = accountHere();
  const own = drafts.filter(({ companyId }) => account && companyId === account);
  const one = ({ id, subject, to }: Draft): Html =>
    row({
      title: subject || '(no subject)',
      detail: `To ${to ?? ''}`,
      press: call('_inboxOpenDraft', id),
      actions: iconButton({ label: 'Discard this draft', icon: 'trash', small: true, press: call('_ddDiscardDraft', id) }),
    });
  return own.length ? html`${partHead({ title: 'Drafts', count: own.length })}${own.map(one)}` : html``;
}

export async function _ddDiscardDraft(id: string): Promise<void> {
  if (!(await on.showConfirm('Discard this draft?', ['It will disappear from drafts and will never send.'], 'Discard'))) return;
  const answer = await ask(discardDraft, { id });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Discard failed', msg: answer.error || 'discard failed' });
  const { cancelledFollowups: others } = answer;
  showToast({
    kind: 'success',
    title: 'Draft discarded',
    ...(others > 0 && { msg: `${counted(others, 'chained follow-up')} cancelled too` }),
  });
  await showAgain('emails');
}
