// Mails a page's readers what changed, when its schedule says so.
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { ownName } from '#core/shared/self.ts';
import { xmlText as e } from '#core/shared/xml-text.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import { wasDeleted } from '#zones/hub/server/door.ts';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import type { UpdateEntry, WorkZone } from '#zones/hub/shared/work-zone.ts';
import { boxed, mailButton, mailPage, muted, serviceLine, type Letter } from '#zones/mails/shared/markup.ts';
import { personKey, readersOf } from '../shared/rules.ts';
import { contextOf, dayText, dueMail, fold, forYou, longestTodo, tidy, type DueMail } from '../shared/updates.ts';
import type { WorkZones } from './door.ts';

const kind = 'work_zone_update';
const mostAccounts = 12;
const mostOfAccount = 8;

interface Changed {
  account: string;
  line: string;
  todos: string[];
  entries: UpdateEntry[];
}

function changedAccounts({ events }: DueMail, { content }: Zone): Changed[] {
  const context = contextOf(content?.work ?? {});
  const byAccount = Map.groupBy(fold(tidy(events)), ({ cid }) => cid);
  return [...byAccount].map(([cid, all]) => {
    const { line = '', todos = [] } = context.get(cid) ?? {};
    const entries = all.slice(0, mostOfAccount);
    // A new task is among what changed.
    const isTold = (todo: string): boolean =>
      entries.some(({ kind: what, text }) => what === 'todo' && cut(text, forYou.length + longestTodo) === forYou + todo);
    return { account: entries[0]?.account ?? '', line, todos: todos.filter((todo) => !isTold(todo)), entries };
  });
}

function subjectOf(changed: readonly Changed[], due: DueMail): string {
  const fresh = changed.filter(({ entries }) => entries.some((entry) => entry.kind === 'account_new')).map(({ account }) => account);
  if (due.now && fresh.length)
    return `New on your page: ${fresh.slice(0, 3).join(', ')}${fresh.length > 3 ? ` and ${fresh.length - 3} more` : ''}`;
  const [first] = changed;
  return changed.length === 1 && first ? `${first.account}: what changed` : `What changed on ${counted(changed.length, 'account')}`;
}

/** A meeting is told with its day, as on the page. */
const lineOf = ({ kind: what, text, on }: UpdateEntry): string => text + phrase(', ', what.startsWith('meeting') && dayText(on));

export function updateLetter({
  name,
  url,
  sender,
  due,
  changed,
}: {
  name: string;
  url: string;
  sender: string;
  due: DueMail;
  changed: Changed[];
}): Letter {
  const shown = changed.slice(0, mostAccounts);
  const more = changed.length > shown.length ? `And ${counted(changed.length - shown.length, 'more account')} on the page.` : '';
  const hello = `${name ? `${name}, here` : 'Here'} is what changed on the accounts you work with ${sender || 'us'}.`;
  const text = [
    hello,
    ...shown.flatMap(({ account, line, todos, entries }) => [
      '',
      `${account}${phrase(' — ', line)}`,
      ...entries.flatMap((entry) => [`  - ${lineOf(entry)}`, ...(entry.detail ?? []).slice(0, 3).map((detail) => `      ${detail}`)]),
      ...todos.map((todo) => `  - For you: ${todo}`),
    ]),
    ...(more ? ['', more] : []),
    '',
    `Open your Work Zone (this link is yours): ${url}`,
    '',
    `Reply to this email and it reaches ${sender || 'the sender'}.`,
    '',
    '--',
    serviceLine,
    '',
  ].join('\n');
  const boxes = shown.map(({ account, line, todos, entries }) => {
    const rows = [
      ...entries.map((entry) => {
        const detail = (entry.detail ?? []).map((one) => `<div style="font-size:13px;${muted}">${e(one)}</div>`).join('');
        return `<li style="margin:4px 0">${e(lineOf(entry))}${detail}</li>`;
      }),
      ...todos.map((todo) => `<li style="margin:4px 0"><b>For you:</b> ${e(todo)}</li>`),
    ];
    const standing = phrase(`<div style="font-size:13px;${muted}">`, e(line), '</div>');
    return `<div style="margin:0 0 12px;${boxed}"><b>${e(account)}</b>${standing}<ul style="margin:8px 0 0;padding-left:18px">${rows.join('')}</ul></div>`;
  });
  const html = mailPage(
    [
      `<p>${e(hello)}</p>`,
      ...boxes,
      phrase('<p>', e(more), '</p>'),
      `<p style="margin:20px 0">${mailButton('Open your Work Zone', url)}</p>`,
      `<p style="font-size:13px;${muted}">This link is yours. Reply to this email and it reaches ${e(sender || 'the sender')}.</p>`,
    ].join(''),
    kind,
  );
  return { subject: subjectOf(changed, due), text, html };
}

interface Recipient {
  ref: string;
  email: string;
  name: string;
}

/** The page's own reader, and of the others those who were sent the link. */
function recipientsOf({ store }: App, zone: WorkZone, { content, inviteLog = {} }: Zone): Recipient[] {
  const others = new Set(readersOf(zone).map(({ email }) => email));
  return Object.entries(content?.viewers ?? {}).flatMap(([ref, viewer]) => {
    const email = personKey(viewer.email);
    const isReader = email === zone.email || (others.has(email) && inviteLog[ref]?.at);
    return isReader && !wasDeleted(store, viewer) ? { ref, email, name: firstNameOf(viewer.name ?? '') } : [];
  });
}

export function makeNotify(app: App, { get, change }: Pick<WorkZones, 'get' | 'change'>): WorkZones['notify'] {
  return async ({ id }) => {
    const zone = get(id);
    const room = zone && app.store.get('prospect_room', zone.roomId ?? '');
    const due = zone && !zone.demo && !zone.unpublishedAt ? dueMail(zone, app.now(), app.store.restoredAt) : undefined;
    if (!zone || !room || !isLive(room) || !due) return { sent: false };

    const config = app.loadConfig();
    const changed = changedAccounts(due, room);
    const before = zone.updatesMailedAt;
    // Noted before it goes, so that it goes once; taken back when nobody got it.
    await change(zone, () => ({ updatesMailedAt: new Date(app.now()).toISOString() }));
    const errors: string[] = [];
    let sent = 0;
    for (const { ref, email, name } of recipientsOf(app, zone, room)) {
      const letter = updateLetter({ name, url: personalLink(room.url ?? '', ref), sender: ownName(config), due, changed });
      const mail = { ...letter, purpose: 'outreach' as const, to: email, fromName: ownName(config), kind };
      const answer = await app.use(systemMail)._sendSystemEmail(config, mail);
      // What may have gone is not sent again.
      if (answer.ok || answer.outcome === 'unknown') sent += 1;
      else if (answer.outcome !== 'held') errors.push(answer.error);
    }
    if (errors.length && !sent) {
      await change(zone, () => ({ updatesMailedAt: before }));
      throw new Error(errors[0]);
    }
    if (errors.length)
      app.log(`[work-zone] ${errors.length} of ${errors.length + sent} update emails for ${zone.email} were not sent: ${errors[0]}`);
    return { sent: sent > 0 };
  };
}
