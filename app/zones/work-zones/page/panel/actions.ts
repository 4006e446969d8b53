// What is done from the page of a Work Zone. Each change ends by reading the zone anew.
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog, row } from '#core/page/kit.ts';
import { _zvAskP, showConfirm } from '#core/page/questions.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { counted } from '#core/shared/counted.ts';
import { request } from '#core/shared/route.ts';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import { sendInvites } from '#zones/mails/shared/invite-routes.ts';
import * as routes from '../../shared/routes.ts';
import { notifyOf, readersOf } from '../../shared/rules.ts';
import { byId, tell, whyNothing } from '../tell.ts';
import { readerRef, reopen } from './panel.ts';
import { readerName, state } from './state.ts';

const mostFound = 8;

type Stage = [afterMs: number, message: string, percent: number];

/** Shows the progress of something that takes seconds; gives the answer, and says how it ended. */
async function inProgress<Answer extends { ok: boolean }>(
  [title, msg]: [string, string],
  stages: Stage[],
  work: () => Promise<Answer>,
  ended: (answer: Answer) => string,
): Promise<Answer> {
  const progress = on.zvProgress.open({ title, msg });
  on.zvProgress.stages(progress, stages);
  const answer = await work();
  progress[answer.ok ? 'done' : 'fail'](ended(answer));
  return answer;
}
const errorOf = (answer: object): string => (answer as { error?: string }).error || 'failed';

export async function _wzUpdate(): Promise<void> {
  const { open } = state;
  if (!open) return;
  const { id, pageTitle } = open.zone;
  const stages: Stage[] = [
    [900, 'Building the account sections…', 30],
    [2600, 'Writing the summaries…', 55],
    [5000, 'Sending the page up…', 80],
    [9000, 'Still sending — a big book takes a moment…', 90],
  ];
  let told = '';
  const title = `${open.live ? 'Updating' : 'Publishing'} ${pageTitle || 'the page'}`;
  const answer = await inProgress(
    [title, 'Reading the record…'],
    stages,
    () => ask(routes.publishWorkZone, { id }),
    (got) => {
      if (!got.ok) return `Could not publish: ${errorOf(got)}`;
      const { accounts = 0, blocks = 0, unchanged, building } = got;
      told = building
        ? `It is a big page (${accounts || 'many'} accounts) and is still being put together. It goes up on its own in a minute or two; nothing more to press.`
        : unchanged
          ? 'Nothing changed since the last build.'
          : `${counted(accounts, 'account')}, ${counted(blocks, 'block')}.`;
      return building ? `Still building — ${told}` : `The page is up — ${told}`;
    },
  );
  if (!answer.ok) return;
  if (answer.building) return tell('info', 'Still building', told);
  tell('success', 'The page is up', told);
  await reopen(id);
}

/** The zones whose invites are on their way: a second press must not send them twice. */
const inviting = new Set<string>();

export async function _wzInvite(): Promise<void> {
  const { open } = state;
  if (!open) return;
  const { zone, content, live } = open;
  const people = new Set([zone.email, ...readersOf(zone).map(({ email }) => email)]);
  const refs = Object.entries(content.viewers ?? {}).flatMap(([ref, { email = '' }]) => (people.has(email.toLowerCase()) ? ref : []));
  if (!refs.length || !zone.roomId || !live) {
    const who = people.size > 1 ? 'these people' : 'this person';
    const why = refs.length
      ? 'The invite needs the published page — publish first.'
      : `The published page does not list ${who} yet. Click Update now, then send again.`;
    return tell('info', 'Copy the link instead', why);
  }
  if (inviting.has(zone.id)) return;
  inviting.add(zone.id);
  const answer = await ask(sendInvites, { id: zone.roomId, refs, resend: true });
  inviting.delete(zone.id);
  if (!answer.ok)
    return tell('error', 'Invite not sent', answer.error || 'The app could not be reached. Copy the link and send it yourself.');
  const { sent, errors } = answer;
  const failures = errors.map(({ email, error }) => `${email}: ${error}`).join('; ');
  if (!sent) tell('error', 'Invite not sent', failures || whyNothing(answer));
  else if (errors.length) tell('warning', `${sent} sent, ${errors.length} not`, failures);
  else
    tell(
      'success',
      sent === 1 ? 'Invite sent' : `${sent} invites sent`,
      `To ${refs.map((ref) => content.viewers?.[ref]?.email).join(', ')}.`,
    );
}

export function _wzLink(): void {
  const { open } = state;
  const ref = open && readerRef(open);
  if (open) void on._roomCopyLink(ref ? personalLink(open.url, ref) : open.url);
}

export async function _wzRemove(cid: string): Promise<void> {
  const { open } = state;
  if (!open) return;
  const { id, name } = open.zone;
  const account = open.accounts.find((one) => one.cid === cid)?.name;
  const question = `Take ${account ?? 'this account'} off ${name ? `${name}’s` : 'their'} page?`;
  if (!(await showConfirm(question, ['It will not come back on its own while they stay off its team.'], 'Take it off'))) return;
  const answer = await inProgress(
    [`Taking ${account ?? 'the account'} off`, 'Updating the record…'],
    [
      [900, 'Rebuilding the page…', 40],
      [3500, 'Sending the page up…', 80],
    ],
    () => ask(routes.removeFromWorkZone, { id, accountId: cid }),
    (got) => (got.ok ? 'Taken off.' : `Could not remove: ${errorOf(got)}`),
  );
  if (answer.ok) tell('success', 'Taken off');
  await reopen(id);
}

const searching = typedSearch(
  220,
  (q) => ask(routes.findAccounts, { q }),
  (answer, text) => {
    const place = byId('wzFound');
    if (!place) return;
    const onPage = new Set(state.open?.accounts.map(({ cid }) => cid));
    const found = answer.ok ? answer.companies.filter(({ id }) => !onPage.has(id)).slice(0, mostFound) : [];
    const rows = found.map(({ id, name, domain }) =>
      row({ title: name, detail: domain, actions: button({ label: '+ Add', small: true, kind: 'line', press: call('_wzAdd', id) }) }),
    );
    const none = answer.ok && answer.companies.length ? `What matches “${text}” is on the page already.` : `No account matches “${text}”.`;
    place.innerHTML = (
      answer.ok ? html`${rows.length ? rows : html`<p class="hint">${none}</p>`}` : html`<p class="hint" role="alert">${answer.error}</p>`
    ).text;
  },
);

export function _wzFind(typed: string): void {
  const text = typed.trim();
  if (text.length >= 2) return searching.search(text);
  searching.cancel();
  byId('wzFound')?.replaceChildren();
}

export async function _wzAdd(cid: string): Promise<void> {
  const { open } = state;
  if (!open) return;
  const { id, email, name, title, role, partnerId, partnerName } = open.zone;
  const whom = partnerId ? (partnerName ?? 'them') : readerName(open);
  const question = `What would you tell ${whom} about this account?`;
  const hint = 'Optional: leave it empty and press OK to add the account with no note. Cancel adds nothing.';
  const typed = await _zvAskP(question, '', { hint: open.live ? hint : `${hint} The page goes up with it.` });
  if (typed === null) return;
  tell('info', 'Adding the account…');
  const answer = await ask(routes.shareWorkZone, { accountId: cid, person: { email, name, title, role }, tell: typed.trim() });
  if (!answer.ok) return tell('error', 'Could not add', answer.error || 'failed');
  const mailed =
    notifyOf(open.zone) === 'off'
      ? 'Email updates are off, so nobody is emailed.'
      : partnerId
        ? 'Everyone on the page who has been sent the link gets the new-account email, each by name.'
        : `${readerName(open)} gets the new-account email.`;
  tell('success', 'Added', `The page is rebuilt. ${mailed}`);
  const search = byId<HTMLInputElement>('wzFind');
  if (search) search.value = '';
  _wzFind('');
  await reopen(id);
}

const modes: { [mode: string]: [string, string?] } = {
  off: ['No update emails'],
  daily: ['One email a day, when something changed'],
  updates: ['An email when something changes', 'Never more than one every four hours.'],
};

export async function _wzNotify(mode: string): Promise<void> {
  const { open } = state;
  if (!open) return;
  const answer = await ask(routes.notifyReader, { id: open.zone.id, notify: mode });
  if (!answer.ok) {
    const chooser = document.querySelector<HTMLSelectElement>('#wzPage [data-wz="settings"] select');
    if (chooser) chooser.value = notifyOf(open.zone);
    return tell('error', 'Could not change that', answer.error);
  }
  open.zone.notify = answer.notify;
  tell('success', ...(modes[answer.notify] ?? modes['updates']!));
}

export async function _wzSlack(): Promise<void> {
  const before = await ask(routes.slackLink, {});
  if (!before.ok) return tell('error', 'Work Zone', before.error);
  const hint = 'In Slack: click your picture, Profile, the ⋯ menu, Copy link to profile. Leave empty to remove it.';
  const typed = await _zvAskP('Your Slack profile link.', before.url, { hint });
  if (typed === null) return;
  const answer = await ask(routes.saveSlackLink, { url: typed.trim() });
  if (!answer.ok) return tell('error', 'Not saved', answer.error);
  const next = 'It shows on your pages after the next update. Press Update now to do it straight away.';
  tell('success', answer.url ? 'Slack link saved' : 'Slack link removed', next);
}

export async function _wzUnpublish(): Promise<void> {
  const { open } = state;
  if (!open) return;
  const { id, pageTitle, name } = open.zone;
  const line = `The link stops working for ${name || 'them'} until you publish again.`;
  if (!(await showConfirm(`Unpublish ${pageTitle || 'this page'}?`, [line], 'Unpublish'))) return;
  const answer = await inProgress(
    [`Taking down ${pageTitle || 'the page'}`, 'Telling the page to stop…'],
    [
      [1200, 'Waiting for the cloud…', 50],
      [4000, 'Almost there…', 85],
    ],
    () => ask(routes.unpublishWorkZone, { id }),
    (got) => (got.ok ? 'The page is down. The same link revives when you publish again.' : `Could not unpublish: ${errorOf(got)}`),
  );
  if (answer.ok) tell('success', 'Unpublished');
  await reopen(id);
}

/** Shows a file that the reader left, as far as a browser can. */
export function _wzDropShow(h: string, cid: string): void {
  const { open } = state;
  const drop = open?.zone.drops?.find((one) => one.h === h && one.cid === cid);
  if (!open || !drop) return;
  const { path } = request(routes.droppedFile, { id: open.zone.id, h });
  const isShown = /\.(?:pdf|png|jpe?g|webp|txt|csv|docx)$/i.test(drop.name);
  const look = /\.(?:png|jpe?g|webp)$/i.test(drop.name)
    ? html`<img class="wz-drop" src="${path}" alt="${drop.name}" />`
    : html`<iframe class="wz-drop" src="${path}" title="${drop.name}"></iframe>`;
  openDialog({
    id: 'wzDrop',
    title: drop.name,
    width: 860,
    body: isShown ? look : html`<p>Save it to the account to open it: a browser can’t show this kind of file.</p>`,
    actions: [
      // In the frame the focus would keep Escape from the dialog.
      button({ label: 'Close', press: call('_dialogClose', element), more: { autofocus: true } }),
      ...(drop.saved ? [] : [button({ label: 'Save to the account', kind: 'primary', press: call('_wzDropSave', h, drop.cid, element) })]),
    ],
  });
}

export async function _wzDropSave(h: string, cid: string, pressed: HTMLButtonElement): Promise<void> {
  const { open } = state;
  if (!open) return;
  byId<HTMLDialogElement>('wzDrop')?.close();
  if (!cid) {
    const question = 'Which account should this file go on?';
    const typed = await _zvAskP(question, '', { hint: 'Paste the account id, or add the account to the page first.' });
    return typed?.trim() ? _wzDropSave(h, typed.trim(), pressed) : undefined;
  }
  Object.assign(pressed, { disabled: true, textContent: 'Saving…' });
  const answer = await inProgress(
    ['Saving the file', 'Fetching it from the page…'],
    [[1500, 'Filing it on the account…', 60]],
    () => ask(routes.saveDrop, { id: open.zone.id, h, accountId: cid }),
    (got) => (got.ok ? `Filed: ${got.filename}` : `Could not save: ${errorOf(got)}`),
  );
  Object.assign(pressed, { disabled: false, textContent: 'Save to the account' });
  if (!answer.ok) return;
  tell('success', 'Saved to the account', answer.filename);
  await reopen(open.zone.id);
}
