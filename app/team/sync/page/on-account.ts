// The team's page of an account: who works on it, whom they met there, and what they did.
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, chip, empty, row, sectionHead, tryAgain } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import type { HistoryRow } from '#book/notes/shared/row.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { adoptContact, saveSyncSettings, subscribe, syncStatus, teamOnAccount, type Teammate, type TeamNews } from '../shared/routes.ts';
import { _rsBootStatus, _rsIsPaired } from './chips.ts';

const text = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value) : '');
const joined = (...parts: unknown[]): string => parts.map(text).filter(Boolean).join(' · ');

function followPill({ installId, label, isOwnTeam, isFollowed }: Teammate): Html {
  if (isOwnTeam) return html`<span class="chip on" title="On your team — their updates always reach you.">${label} · your team</span>`;
  return chip({
    label: `${label} · ${isFollowed ? 'following' : 'follow'}`,
    on: isFollowed,
    press: call('_rsFollowToggle', installId, !isFollowed, element),
    more: {
      'data-name': label,
      title: isFollowed
        ? 'Following — their updates land here and in your records. Click to stop.'
        : 'Not following — only what they share with you by name arrives, as an offer. Click to follow.',
    },
  });
}

function subscribePill({ installId, email, label, isSubscribed }: Teammate): Html {
  const more = { 'data-on': isSubscribed ? '1' : '', 'data-name': label };
  return chip({
    label: `${label} ${isSubscribed ? '✓' : '+'}`,
    on: isSubscribed,
    press: call('_tsSubToggle', installId, email, element),
    more,
  });
}

function contactRow({ eid, entityRef, payload, who, mine }: TeamNews): Html {
  const name = entityRef.name || entityRef.email || '?';
  const adopt = button({
    label: 'Adopt',
    small: true,
    press: call('_tsAdoptContact', eid, element),
    more: { title: 'Add to your CRM — fill-only, never overwrites' },
  });
  return row({
    title: joined(name, payload['title']),
    detail: joined(entityRef.email, payload['phone'] || payload['mobile']),
    figure: who,
    actions: mine ? html`<span class="sm muted">yours</span>` : adopt,
  });
}

function told({ kind, entityRef: { name, email }, payload }: TeamNews): string {
  const { from, to, stage, status, title, body } = payload;
  const amount = readAmount(payload['amount']);
  switch (kind) {
    case 'note':
      return text(body) || text(payload['aiEvaluation']);
    case 'contact_new':
      return `Added contact ${name || email}${title ? ` — ${text(title)}` : ''}`;
    case 'opp_new':
      return `New opportunity ${name}${stage ? ` — ${text(stage)}` : ''}${amount ? ` · ${fullMoney(amount)}` : ''}`;
    case 'stage_change':
      return `${name || 'Deal'} moved ${text(from) || '?'} → ${text(to) || '?'}`;
    case 'stop_signal':
      return `${name || email || 'Contact'} stopped — ${text(status)}`;
    case 'note_retract':
      return 'retracted a note';
    default:
      return text(payload['subject']) || name || '';
  }
}

function newsRow(news: TeamNews): Html {
  const { kind, who, t } = news;
  const [what, said] = [kind.replaceAll('_', ' '), told(news)];
  return row({
    title: kind === 'note_retract' ? html`<i class="muted">${said}</i>` : said || what,
    detail: said ? `${what} · ${who}` : who,
    figure: nearDay(new Date(t)),
  });
}

/** A colleague with two computers is one person. */
const oneEach = (teammates: readonly Teammate[]): Teammate[] =>
  Array.from(Map.groupBy(teammates, ({ email, installId }) => email || installId).values(), ([first]) => first!);

/** Fills the page that the record page keeps for it. */
export async function _tsCorpHubFill(mount: HTMLElement): Promise<void> {
  const { etype: type = '', eid: id = '' } = mount.dataset;
  const answer = await ask(teamOnAccount, { type, id });
  if (!answer.ok)
    return void (mount.innerHTML = empty({ text: answer.error, action: tryAgain(call('_tsCorpHubFill', element)), alert: true }).text);
  const { paired, news } = answer;
  const teammates = oneEach(answer.teammates);
  if (!paired)
    return void (mount.innerHTML = empty({
      text: 'Your team’s work on this account shows here once you have joined your organization in the settings.',
    }).text);
  const contacts = news.filter(({ kind }) => kind === 'contact_new');
  mount.innerHTML =
    html`${teammates.length > 0 && html`${sectionHead({ title: 'Whose updates you get' })}<div class="rs-pills">${teammates.map(followPill)}</div>`}
    ${contacts.length > 0 && html`${sectionHead({ title: 'The team’s contacts', count: contacts.length })}${lateRows(contacts, contactRow)}`}
    ${sectionHead({ title: 'Team activity', count: news.length })}
    ${news.length ? lateRows(news, newsRow) : empty({ text: 'Nobody on your team has worked on this account yet.' })}
    ${teammates.length > 0 && html`${sectionHead({ title: 'Whose notes stand among yours' })}<div class="rs-pills">${teammates.map(subscribePill)}</div>`}`.text;
}

/** A list that holds everyone is no list: whoever joins later is followed too. */
export async function _rsFollowToggle(installId: string, isWanted: boolean, pill: HTMLButtonElement): Promise<void> {
  pill.disabled = true;
  const status = await ask(syncStatus, {});
  const members = status.ok ? status.members : [];
  const all = members.map((member) => member.installId);
  const before = status.ok ? status.follows : null;
  const person = members.find((member) => member.installId === installId)?.email;
  const theirs = new Set([installId, ...members.flatMap(({ email, installId: id }) => (email && email === person ? id : []))]);
  const others = (before ?? all).filter((id) => !theirs.has(id));
  const list = isWanted ? before && [...others, ...theirs] : others;
  const isEveryone = !list || (all.length > 0 && all.every((id) => list.includes(id)));
  const saved = status.ok
    ? await ask(saveSyncSettings, { follows: isEveryone ? 'all' : list })
    : { ...status, error: 'team sync unavailable' };
  pill.disabled = false;
  if (!saved.ok) return void on.showToast({ kind: 'error', title: 'Follow', msg: saved.error || 'could not save' });
  pill.outerHTML = followPill({ installId, label: pill.dataset['name'] ?? '', isFollowed: isWanted, isOwnTeam: false } as Teammate).text;
  const [title, msg] = isWanted
    ? ['Following', 'Their updates land here and in your records from now on — and what you missed is read again.']
    : ['Not following', 'Only what they share with you by name arrives now, as an offer.'];
  on.showToast({ kind: 'success', title, msg });
  await _rsBootStatus();
}

export async function _tsAdoptContact(eid: string, pressed: HTMLButtonElement): Promise<void> {
  const answer = await ask(adoptContact, { eid });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'Adopt failed' });
  const { created, filled } = answer;
  pressed.textContent = created ? 'Added' : filled ? 'Filled in' : 'In your CRM';
  pressed.disabled = true;
  const title = created ? 'Contact added to your CRM' : 'Already in your CRM';
  on.showToast({ kind: 'success', title, ...(filled && { msg: 'Empty fields filled from the team record.' }) });
}

export async function _tsSubToggle(installId: string, email: string, pill: HTMLButtonElement): Promise<void> {
  const isOn = pill.dataset['on'] !== '1';
  const label = pill.dataset['name'] ?? '';
  const answer = await ask(subscribe, { installId, email, on: isOn });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'Subscribe failed' });
  pill.outerHTML = subscribePill({ installId, email, label, isSubscribed: isOn } as Teammate).text;
  const [title, msg] = isOn
    ? [`Subscribed to ${label}`, `${label}’s notes now stream into your Notes card.`]
    : [`Unsubscribed from ${label}`, `${label}’s notes stay on the Dizu Rov only.`];
  on.showToast({ kind: 'success', title, msg });
}

/** The notes of the teammates whom the user subscribed to, as the history of a record shows them. */
export async function _tsTeamNotes(type: string, id: string): Promise<HistoryRow[]> {
  if (!(await _rsIsPaired())) return [];
  const answer = await ask(teamOnAccount, { type, id });
  if (!answer.ok) return [];
  const chosen = new Set(answer.teammates.filter(({ isSubscribed }) => isSubscribed).map(({ installId }) => installId));
  return answer.news
    .filter(({ kind, installId, isOnFile }) => kind === 'note' && !isOnFile && chosen.has(installId))
    .map(({ eid, installId, who, t, payload: { body, ...read } }) => {
      return {
        ...read,
        id: eid,
        text: text(body),
        createdBy: who,
        createdByInstallId: installId,
        date: new Date(t).toISOString(),
        _isTheirs: true,
      };
    });
}
