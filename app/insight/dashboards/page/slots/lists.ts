import { ask } from '#core/page/ask.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { empty, iconButton, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { briefAction, morningBrief, type SuggestionPerson } from '#day/briefs/shared/morning-brief.ts';
import { latestMail, slotFeed, unreadMail, type SlotWidget } from '../../shared/slots.ts';
import { _zvChipIconize } from './chips.ts';
import { _dashSlots, indexes } from './map.ts';

const said = (text: string): Html => html`<p class="muted">${text}</p>`;
const most = (given: unknown, usual: number): number => Math.max(1, Math.round(Number(given)) || usual);

export async function fillFeed(index: number, { feedUrl, maxItems }: SlotWidget): Promise<void> {
  if (!feedUrl) return rewriteInto(`dashFeed${index}`, said('Edit this widget to give the address of its feed.'));
  const answer = await ask(slotFeed, { url: String(feedUrl), max: most(maxItems, 5) });
  const line = ({ title, link }: { title: string; link: string }): Html =>
    /^https?:\/\//i.test(link)
      ? html`<a class="slot-line cut" href="${link}" target="_blank" rel="noopener noreferrer" title="${title}">${title}</a>`
      : html`<span class="slot-line cut" title="${title}">${title}</span>`;
  rewriteInto(
    `dashFeed${index}`,
    answer.ok ? (answer.items.length ? html`${answer.items.map(line)}` : said('No items')) : said(`Error: ${answer.error}`),
  );
}

/** In whole minutes, hours or days, to the nearest. */
function age(iso: string): string {
  if (!iso) return '';
  const minutes = (Date.now() - Date.parse(iso)) / 60_000;
  if (minutes < 60) return `${Math.round(minutes)}m`;
  return minutes < 1440 ? `${Math.round(minutes / 60)}h` : `${Math.round(minutes / 1440)}d`;
}

export async function fillLatest(index: number, { maxItems }: SlotWidget): Promise<void> {
  const answer = await ask(latestMail, { max: most(maxItems, 4) });
  if (!answer.ok) return rewriteInto(`dashLatest${index}`, said('Error'));
  const rows = answer.mails.map(({ from, subject, at }) =>
    row({ title: _emailHeaderAddrs(from)[0]?.email || from || '?', figure: age(at), detail: subject || '(no subject)' }),
  );
  rewriteInto(`dashLatest${index}`, rows.length ? html`${rows}` : said('No emails'));
}

export async function fillUnread(index: number): Promise<void> {
  const answer = await ask(unreadMail, {});
  if (!answer.ok) return rewriteInto(`dashUnread${index}`, said('Could not load'));
  rewriteInto(`dashUnreadBadge${index}`, html`${answer.total > 0 && `${answer.total} new`}`);
  const lines = answer.buckets.map(
    ({ name, unread }) =>
      html`<span class="slot-line"><span class="cut grow">${name || 'Unmatched'}</span><span class="num">${unread} new</span></span>`,
  );
  rewriteInto(`dashUnread${index}`, lines.length ? html`${lines}` : said('No unread mail — all caught up'));
}

export function fillRecent(index: number): void {
  const shown = on._rvShown();
  if (shown.length) document.getElementById(`dashRecent${index}`)?.replaceChildren(...shown.map((entry) => on._rvItem(entry)));
  else rewriteInto(`dashRecent${index}`, said('No recent items yet'));
}

const parts: Readonly<Record<string, string>> = {
  replies: '✉️ Replies waiting on you',
  meetings: '📅 Meetings',
  today: '✅ Tasks',
  hot: '🔥 Hot people',
  drafts: '✉️ Drafts to check',
  closing: '💰 Deals closing',
  stalling: '⏳ Deals standing still',
};

/** What the brief holds today, in counts; the page has the rest. */
export async function fillBrief(index: number): Promise<void> {
  const [answer, replies] = await Promise.all([ask(morningBrief, {}), on._replyTriageFetch()]);
  if (!answer.ok) return rewriteInto(`dashBrief${index}`, said('Could not load'));
  const counts: Readonly<Record<string, number>> = { ...answer.summary, replies: replies.ok ? replies.total : 0 };
  const lines = Object.entries(parts).flatMap(([part, words]) =>
    counts[part]
      ? html`<span class="slot-line">${_zvChipIconize(words)}<span class="grow"></span><span class="num">${counts[part]}</span></span>`
      : [],
  );
  rewriteInto(`dashBrief${index}`, lines.length ? html`${lines}` : said(replies.ok ? 'Nothing waits this morning.' : 'Could not load'));
}

const mutedKey = 'zvSuggestDismissed';

/** The people that are muted on this computer alone, with the time of it. */
export function _zvSuggestDismissed(): { [person: string]: number } {
  try {
    return Object(JSON.parse(kept(mutedKey) ?? '{}')) as { [person: string]: number };
  } catch {
    return {};
  }
}

const mostPeople = 5;

export async function fillSuggestions(index: number): Promise<void> {
  const answer = await ask(morningBrief, {});
  if (!answer.ok) return rewriteInto(`dashSuggest${index}`, said('Could not load'));
  const muted = _zvSuggestDismissed();
  const each = new Map(answer.bizIdeas.flatMap(({ people }) => people).map((person) => [`${person.type}:${person.id}`, person]));
  const people = [...each].filter(([key]) => !muted[key]).slice(0, mostPeople);
  const line = ({ type, id, name, company, why }: SuggestionPerson): Html =>
    row({
      title: [name, company].filter(Boolean).join(' · '),
      detail: why,
      press: call('_openEntityPage', type, id),
      actions: iconButton({
        label: 'Don’t suggest this person',
        icon: 'close',
        small: true,
        press: call('_zvSuggestDismiss', type, id, name),
      }),
    });
  rewriteInto(
    `dashSuggest${index}`,
    people.length ? html`${people.map(([, person]) => line(person))}` : empty({ text: 'Nobody to write to right now.' }),
  );
}

export function refreshSuggestions(): void {
  for (const index of indexes) {
    const widget = _dashSlots[index];
    if (widget && widget.type === 'suggestions') void fillSuggestions(index);
  }
}

/** Takes a person off the suggestions, here and in the brief; where that can't be stored, at least on this computer. */
export async function _zvSuggestDismiss(type: string, id: string, name = ''): Promise<void> {
  const person = { type: String(type), id: String(id) };
  const answer = await ask(briefAction, { action: 'dismiss', items: [person], ...person, mode: 'forever', anchor: '' });
  if (answer.ok && answer.done >= 1) {
    showToast({
      kind: 'success',
      title: 'Dismissed',
      msg: `${name || 'This person'} won’t be suggested again — here or in the Morning Brief.`,
    });
  } else {
    const why = answer.ok ? 'server recorded no dismissal' : answer.error;
    keep(mutedKey, JSON.stringify({ ..._zvSuggestDismissed(), [`${type}:${id}`]: Date.now() }));
    showToast({ kind: 'warning', title: 'Muted here only', msg: `Could not record it in the brief (${why}) — hidden from this widget.` });
  }
  await on._zvSuggestRefreshAll();
}
