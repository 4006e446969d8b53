/** Makes a list of the people or accounts that a filter matches, counted while it is typed. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, field, row, select } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { type ListFilter, type ListKind, type ListPreview, makeList, type Matched, previewList } from '../../shared/make-list.ts';
import { _zvsWizFlow, type FlowState, type Walkthrough, whatHappens } from '../flow.ts';
import { _zvsWizKit as kit } from '../kit.ts';

interface State extends FlowState {
  o: {
    kind: ListKind | '';
    f: ListFilter;
    /** Of the filter as it last was; absent before the first. */
    prev?: (ListPreview & { error?: string }) | undefined;
    loading: boolean;
    name: string;
    sequenceId: string;
    listId?: string;
  };
}
type Options = State['o'];

const tiles = [
  { k: 'contact', t: 'People', sub: 'By job, company or place', icon: 'users' as const },
  { k: 'company', t: 'Accounts', sub: 'By industry, place or deals', icon: 'building' as const },
];
type Words = 'titles' | 'company' | 'industry' | 'name' | 'state';
type Flags = 'hot' | 'withEmail' | 'deals';
const words: Readonly<Record<ListKind, readonly (readonly [key: Words, label: string, hint: string])[]>> = {
  contact: [
    ['titles', 'Job title', 'Owner, head of operations'],
    ['company', 'Company', 'A part of its name'],
    ['state', 'State', 'Ohio, TX'],
  ],
  company: [
    ['industry', 'Industry', 'Bakery, dairy'],
    ['state', 'State', 'Ohio, TX'],
    ['name', 'Name', 'A part of it'],
  ],
};
const flags: Readonly<Record<ListKind, readonly (readonly [key: Flags, label: string])[]>> = {
  contact: [
    ['hot', 'Only hot people'],
    ['withEmail', 'Only people with an email'],
  ],
  company: [
    ['hot', 'Only accounts with hot people'],
    ['deals', 'Only accounts with an open deal'],
  ],
};
const counted = (kind: string, count: number): string =>
  `${kit.num(count)} ${kind === 'company' ? (count === 1 ? 'account' : 'accounts') : count === 1 ? 'person' : 'people'}`;

function preview({ kind, prev, loading }: Options): Html {
  if (prev?.error) return html`<p class="soon" role="alert">${prev.error}</p>`;
  if (!prev) return kit.help('Counting…');
  const { count, withEmail, sample } = prev;
  const email = kind === 'contact' ? ` · ${kit.num(withEmail)} with an email` : '';
  const rest = count > sample.length ? kit.help(`and ${kit.num(count - sample.length)} more`) : '';
  return html`<section class="wiz-block" aria-busy="${String(loading)}">
    <p role="status"><b>${counted(kind, count)}</b>${email}${loading && html` <span class="muted">Counting…</span>`}</p>
    ${sample.map(({ label, sub }: Matched) => row({ title: label, detail: sub }))}${rest}</section>`;
}

function whyNothing({ kind, f, prev }: Options): string {
  if (prev?.error || Object.values(f).some(Boolean)) return 'Nothing matches yet — loosen the filter.';
  return `There is ${kind === 'company' ? 'no account' : 'nobody'} on file yet.`;
}

function filterStep({ o }: State): Html {
  const kind = o.kind || 'contact';
  return html`${words[kind].map(([key, label, placeholder]) =>
    field({ label, value: o.f[key], input: call('_zvsMlkFilter', key, value), more: { id: `zvsMlk_${key}`, placeholder } }),
  )}${flags[kind].map(([key, label]) => checkbox({ label, checked: o.f[key] === true, change: call('_zvsMlkFilter', key, checked) }))}
    ${preview(o)}`;
}

function nameStep({ o }: State): Html {
  const seqs = o.prev?.seqs ?? [];
  const choices = [{ value: '', label: 'None' }, ...seqs.map(({ id, name }) => ({ value: id, label: name }))];
  return html`${field({ label: 'Name', value: o.name, input: call('_zvsMlk', 'name', value), more: { id: 'zvsMlkName' } })}
    ${
      o.kind === 'contact' &&
      seqs.length > 0 &&
      html`${select({ label: 'Put them into', value: o.sequenceId, choices, change: call('_zvsMlk', 'sequenceId', value) })}
      ${kit.help('A sequence writes to those with an email, by itself. Leave it at None for the list alone.')}`
    }`;
}

const flow = _zvsWizFlow<State>({
  key: 'make_list',
  said: 'a new list',
  title: 'Create a list',
  onStep: '_zvsMlkStep',
  open: () => ({ o: { kind: '', f: {}, loading: false, name: '', sequenceId: '' } }),
  steps: [
    {
      label: 'People or accounts',
      needs: ({ o }) => !o.kind && 'Pick people or accounts.',
      draw: ({ o }) => kit.tiles(on._zvsWizCtx(), tiles, o.kind, '_zvsMlkKind'),
    },
    {
      label: 'Which ones',
      needs: ({ o }) => (o.loading ? 'One moment: it still counts.' : !o.prev?.count && whyNothing(o)),
      draw: filterStep,
    },
    { label: 'Its name', needs: ({ o }) => !o.name.trim() && 'Give the list a name.', draw: nameStep },
    {
      label: 'Here’s what happens',
      draw: ({ o }) => {
        const sequence = o.prev?.seqs.find(({ id }) => id === o.sequenceId)?.name;
        return whatHappens([
          `A list “${o.name.trim()}” is made.`,
          `${counted(o.kind, o.prev?.count ?? 0)} put on it.`,
          sequence && `${kit.num(o.prev?.withEmail ?? 0)} with an email put into “${sequence}”, which writes to them.`,
          sequence && 'Whoever opted out or is in a sequence already is left out of it.',
          !sequence && 'Nobody is written to.',
        ]);
      },
      forward: () => ({ label: 'Make the list', press: call('_zvsMlkGo') }),
    },
  ],
  done: {
    title: 'The list is made',
    buttons: ({ o }) => [
      kit.btn(on._zvsWizCtx(), 'Open the list', call('_openEntityPage', 'list', o.listId ?? ''), true),
      kit.btn(on._zvsWizCtx(), 'Another list', call('_zvsWizOpen', 'make_list')),
      kit.btn(on._zvsWizCtx(), 'Back to Start', call('_zvsHome')),
    ],
  },
});
export const makeAList: Walkthrough = flow.walkthrough;

async function find(): Promise<{ state: State | undefined; prev?: Options['prev'] }> {
  const state = flow.mine();
  if (!state?.o.kind) return { state: undefined };
  const { kind, f } = state.o;
  const answer = await ask(previewList, { kind, f });
  const none = { kind, count: 0, withEmail: 0, sample: [], seqs: [] };
  return { state, prev: answer.ok ? answer : { ...none, error: kit.err(answer) } };
}
const counting = typedSearch(260, find, ({ state, prev }) => {
  if (!state) return;
  Object.assign(state.o, { prev, loading: false });
  // "It still counts" is true no more.
  flow.update(state, { error: '' });
});

function count(): void {
  const state = flow.mine();
  if (!state) return;
  state.o.loading = true;
  counting.search('');
}

export function _zvsMlkStep(to: number): void {
  flow.step(to);
  const state = flow.mine();
  if (state?.step === 2 && !state.o.prev) count();
}

export function _zvsMlkKind(kind: ListKind): void {
  flow.change(({ o }) => {
    if (o.kind !== kind) Object.assign(o, { kind, f: {}, prev: undefined, sequenceId: '' });
  });
  _zvsMlkStep(2);
}

export function _zvsMlkFilter<Key extends keyof ListFilter>(key: Key, given: ListFilter[Key]): void {
  flow.change(({ o }) => (o.f[key] = given), false);
  count();
}
export function _zvsMlk(key: 'name' | 'sequenceId', given: string): void {
  flow.set(key, given, false);
}

export function _zvsMlkGo(): Promise<void> {
  return flow.press('Making the list…', async ({ o }) => {
    const { name, f, sequenceId } = o;
    const answer = await ask(makeList, { name, kind: o.kind || 'contact', f, sequenceId });
    if (!answer.ok) return kit.err(answer);
    o.listId = answer.listId;
    return answer.parts;
  });
}
