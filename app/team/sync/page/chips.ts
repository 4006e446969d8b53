// Beside a record: whom on the team it reaches, and the control that changes that.
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, checkbox, openFloat, radio } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { peopleOf } from '../shared/people.ts';
import { recordReach, setReach, syncStatus, type Member, type Reach } from '../shared/routes.ts';

/** True once this install is known to be paired, false once it is known not to be: then there are no chips. */
export let _rsEnabled: boolean | undefined;
export let _rsIsHub = false;
export let _rsHubFields: string[] = [];
let members: Member[] = [];
let toldOffers = false;
/** By type and id, so that a chip that is drawn again shows its words at once. */
const known = new Map<string, { text: string; isOwn: boolean }>();

export const sharedTypes: ReadonlySet<string> = new Set(['company', 'contact', 'opportunity', 'lead', 'partner']);
const title = 'Who on your team this record reaches — click to change';
const mostNamed = 3;

function wordsOf({ paired, keptOff, audience, labels, sharedBy }: Reach): { text: string; isOwn: boolean } {
  if (!paired) return { text: '⇄ Not paired', isOwn: true };
  if (keptOff || !audience) return { text: '⇄ Only you', isOwn: true };
  if (audience === 'org') return { text: '⇄ Shared with everyone', isOwn: false };
  if (sharedBy) {
    const others = labels.filter((label) => label !== sharedBy.label).slice(0, mostNamed);
    return { text: `⇄ From ${sharedBy.label}${others.length ? ` · with ${others.join(', ')}` : ''}`, isOwn: false };
  }
  const more = labels.length > mostNamed ? ` +${labels.length - mostNamed}` : '';
  return { text: `⇄ Shared with ${labels.slice(0, mostNamed).join(', ') || 'nobody yet'}${more}`, isOwn: false };
}

export function _rsShareChipHtml(type: string, id: string): Html {
  if (_rsEnabled === false || !type || !id) return html``;
  const place = `${type}|${id}`;
  const { text, isOwn } = known.get(place) ?? { text: '⇄ Shared with …', isOwn: true };
  const own = { type: 'button', class: `btn small rc-chip rc-share${isOwn ? ' rs-only' : ''}`, title, 'data-rs-share': place };
  return html`<share-chip><button${attributes({ ...own, 'aria-haspopup': 'dialog', onclick: call('_rsSharePop', element) })}>${text}</button></share-chip>`;
}

const chips = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('[data-rs-share]')];

function removeChips(): void {
  _rsEnabled = false;
  for (const chip of chips()) chip.remove();
}

async function fill(chip: HTMLElement): Promise<void> {
  const [type = '', id = ''] = chip.dataset['rsShare']?.split('|') ?? [];
  const answer = await ask(recordReach, { type, id });
  if (!answer.ok) {
    // The words that it waits with would say that the record is shared.
    if (!known.has(`${type}|${id}`)) chip.textContent = '⇄ Who has it could not be read';
    return;
  }
  if (!answer.paired) return removeChips();
  _rsEnabled = true;
  const words = wordsOf(answer);
  known.set(`${type}|${id}`, words);
  chip.textContent = words.text;
  chip.classList.toggle('rs-only', words.isOwn);
}

/** A list may hold hundreds: only chips in view ask. */
const watch = new IntersectionObserver((seen) => {
  for (const { target, isIntersecting } of seen) {
    if (!isIntersecting) continue;
    watch.unobserve(target);
    void fill(target as HTMLElement);
  }
});

export function _rsShareChipsFill(): void {
  if (_rsEnabled === false) return;
  for (const chip of chips()) {
    if (chip.dataset['rsFilled']) continue;
    chip.dataset['rsFilled'] = '1';
    watch.observe(chip);
  }
}
customElements.define(
  'share-chip',
  class extends HTMLElement {
    connectedCallback(): void {
      queueMicrotask(_rsShareChipsFill);
    }
  },
);

/** In a list that is empty: the way to what colleagues have, for who has joined them and has yet to share. */
customElements.define(
  'team-records',
  class extends HTMLElement {
    async connectedCallback(): Promise<void> {
      const status = await ask(syncStatus, {});
      if (!status.ok || !status.paired || status.enabled || !sharedTypes.has(this.getAttribute('type') ?? '')) return;
      const at = { page: 'config', tab: 'integrations', sub: 'team' };
      this.innerHTML =
        html`<span>Your colleagues have theirs already:</span> ${button({ label: 'Share records with my team', kind: 'line', press: call('_handleCmdNavigation', at) })}`.text;
    }
  },
);

function say(kind: 'success' | 'info' | 'error', heading: string, msg?: string): void {
  on.showToast({ kind, title: heading, msg });
}

let looked: Promise<void> | undefined;

/** Whether this install belongs to a team, as soon as that is known. */
export async function _rsIsPaired(): Promise<boolean> {
  await (looked ?? _rsBootStatus());
  return Boolean(_rsEnabled);
}

/** What a question before a deletion has to add in a team: what is deleted here goes from everybody. Elsewhere it is empty. */
export function _rsDeletionNote(count = 1): string {
  if (!_rsEnabled) return '';
  return count === 1 ? 'Colleagues who have it lose it too.' : 'Colleagues who have them lose them too.';
}

/** How sync stands: for chips, locked fields, and the news that each is told once. */
export function _rsBootStatus(): Promise<void> {
  return (looked = look());
}

async function look(): Promise<void> {
  const status = await ask(syncStatus, {});
  if (!status.ok) return;
  const { paired, hub, hubFields, purged, offers } = status;
  [_rsEnabled, _rsIsHub, _rsHubFields, members] = [paired, hub, hubFields, status.members];
  if (paired) {
    for (const chip of chips()) delete chip.dataset['rsFilled'];
    _rsShareChipsFill();
    _rsLockHubFields();
  } else removeChips();
  if (purged && purged.at !== kept('rsPurgedSeen')) {
    keep('rsPurgedSeen', purged.at);
    const erased = `${counted(purged.records, 'synced record')} and the team feed were erased from this install.`;
    const title = purged.reason || `No longer in ${purged.from}`;
    // Told once, and perhaps to an empty chair.
    on.showToast({ kind: 'error', persistent: true, title, msg: `${erased} What you made yourself is still here.` });
  }
  if (offers && !toldOffers) {
    toldOffers = true;
    const look = { actionLabel: 'Look', onclickJs: call('_rsOffersLook') };
    on.showToast({
      kind: 'info',
      title: `${counted(offers, 'account')} shared with you`,
      msg: 'Waiting on the Shared Accounts page.',
      ...look,
    });
  }
}

/** What the user typed there would stay on this install alone. */
export function _rsLockHubFields(): void {
  if (_rsIsHub || !_rsEnabled) return;
  for (const field of _rsHubFields) {
    const name = CSS.escape(field);
    const ids = [`#${name}`, `#f_${name}`, `#cf_${name}`];
    // The last is the editor in the cell of a list.
    const places = [`[data-key="${name}"]`, `[name="${name}"]`, `[data-field="${name}"]`, ...ids, `[data-field="${name}"] > .cell-edit`];
    for (const control of document.querySelectorAll<HTMLInputElement>(places.join())) {
      // Everyone may filter a list by the field.
      if (!control.matches(':is(input, select, textarea):not(.condition *)') || control.dataset['rsLocked']) continue;
      control.dataset['rsLocked'] = '1';
      if (control.matches('select')) control.disabled = true;
      else control.readOnly = true;
      control.title = 'Set by the hub — your edit would stay on this install.';
    }
  }
}

const choices = [
  ['org', 'Everyone in the organization'],
  ['circle', 'My circle'],
  ['some', 'These teammates'],
  ['me', 'Only me'],
] as const;

/** The control behind a chip. An audience is its account's, and counts for everything under it. */
export async function _rsSharePop(chip: HTMLElement): Promise<void> {
  const [type = '', id = ''] = chip.dataset['rsShare']?.split('|') ?? [];
  // Somebody may have joined since this window was opened. Where the network hangs, those who are known are there at once.
  const renewed = ask(syncStatus, { fresh: true }).then((status) => void (status.ok && (members = status.members)));
  const reach = await ask(recordReach, { type, id });
  if (!reach.ok) return say('error', 'Shared records', reach.error);
  if (!members.length) await renewed;
  const { audience, keptOff, isForCircle, paired } = reach;
  if (!paired) return removeChips();
  const now = keptOff ? 'me' : isForCircle ? 'circle' : !audience ? 'me' : audience === 'org' ? 'org' : 'some';
  const reached = new Set(Array.isArray(audience) ? audience : []);
  const person = ({ label, installs }: ReturnType<typeof peopleOf>[number]): Html =>
    checkbox({ label, name: 'who', value: installs.join(' '), checked: installs.some((id) => reached.has(id)) });
  const line = ([value, label]: (typeof choices)[number]): Html => html`${radio({ label, name: 'reach', value, checked: value === now })}
    ${value === 'some' && html`<div class="rs-who">${members.length ? peopleOf(members).map(person) : html`<p class="hint">Nobody else is in your organization yet.</p>`}</div>`}`;
  const save = button({ label: 'Save', kind: 'primary', press: call('_rsShareSave', element, type, id) });
  const pop = openFloat(chip, {
    label: 'Who gets this record',
    content: html`<form class="rs-pop" method="dialog"><h3>Who gets this record</h3>${choices.map(line)}
      <p class="hint">This holds for its whole account, from now on: whoever has it already keeps it as it is. Only me takes no edits of others, either.</p>
      <div class="acts">${save}</div></form>`,
  });
  // Whoever ticks a name means that choice.
  pop.addEventListener('change', ({ target }) => {
    if ((target as HTMLInputElement).name === 'who') pop.querySelector<HTMLInputElement>('[value=some]')!.checked = true;
  });
  const shown = new Set(members.map(({ installId }) => installId));
  await renewed;
  const joined = peopleOf(members).filter(({ installs }) => !installs.some((id) => shown.has(id)));
  pop.querySelector('.rs-who')?.insertAdjacentHTML('beforeend', html`${joined.map(person)}`.text);
}

export async function _rsShareSave(pressed: HTMLElement, type: string, id: string): Promise<void> {
  const form = new FormData(pressed.closest('form')!);
  const [choice, who] = [form.get('reach'), form.getAll('who').flatMap((installs) => String(installs).split(' '))];
  if (choice === 'some' && !who.length) return say('info', 'Tick a teammate first');
  const shareWith = choice === 'some' ? who : String(choice === 'me' ? '' : choice);
  const answer = await ask(setReach, { type, id, shareWith, keep: choice === 'me' });
  if (!answer.ok) return say('error', 'Shared records', answer.error);
  pressed.closest<HTMLElement>('[popover]')?.hidePopover();
  known.clear();
  for (const chip of chips()) delete chip.dataset['rsFilled'];
  _rsShareChipsFill();
}
