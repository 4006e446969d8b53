// The walk that makes a manager's page, or leads on to the walk of another kind of zone.
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, empty, field, radio, sectionHead } from '#core/page/kit.ts';
import type { WalkState } from '#day/start/shared/walkthrough.ts';
import { shareWorkZone, workZonePeople, type Candidate } from '#zones/work-zones/shared/routes.ts';
import { isAddress, typedPerson } from '#zones/work-zones/shared/rules.ts';

interface State extends WalkState {
  o: {
    people: Candidate[];
    /** The address of who was picked from the list. */
    pick: string;
    other: { name: string; email: string; title: string };
    demo: boolean;
    result?: { id: string; link: string; name: string };
  };
  /** Why the colleagues could not be read. */
  unread?: string;
  given?: object;
}
type Who = 'teammate' | 'partner' | 'customer' | 'manager';
const kinds = [
  { k: 'manager', t: 'My manager', sub: 'Your pipeline, your forecast and your record' },
  { k: 'teammate', t: 'A teammate', sub: 'The accounts that you work together' },
  { k: 'partner', t: 'A partner', sub: 'Your joint accounts, without amounts or mail' },
  { k: 'customer', t: 'A customer', sub: 'One live page for their evaluation' },
];

/** Who the page is published for. Somebody picked counts before what was typed. */
function personOf({ people, pick, other }: State['o']): { email: string; name: string; title: string } | undefined {
  const picked = people.find(({ email }) => email === pick);
  if (picked) return { email: picked.email, name: picked.name || '', title: picked.title || '' };
  const typed = typedPerson(other);
  return typed.email || typed.name ? typed : undefined;
}

function whoError({ o }: State): string | false {
  const person = personOf(o);
  if (!person) return 'Pick your manager, or type their name and email.';
  return !isAddress(person.email) && 'That email address does not look right.';
}

function managerStep({ o, unread }: State): Html {
  const { people, pick, other } = o;
  const one = ({ email, name, title }: Candidate): Html =>
    html`<div>${radio({ name: 'zvZfWho', value: email, label: [name || email, title].filter(Boolean).join(' · '), checked: email === pick, change: call('_zvZfPick', email) })}</div>`;
  const typed = (key: keyof typeof other, label: string, type = 'text'): Html =>
    field({ label, type, value: other[key], input: call('_zvZfType', key, value) });
  return html`<div style="max-height:36vh;overflow:auto">${people.length ? people.map(one) : empty({ text: unread || 'Nobody is on your teams yet. Type your manager in below.' })}</div>
    ${sectionHead({ title: 'Somebody else' })}${typed('name', 'Name')}${typed('email', 'Email', 'email')}${typed('title', 'Job title')}`;
}

function lastStep({ o }: State): Html {
  const { name, email } = personOf(o) ?? { name: '', email: '' };
  const lines = o.demo
    ? [
        'A page with a made-up team goes up, to show what a Sales Zone looks like.',
        'It mails nobody, and holds nothing of your own records.',
      ]
    : [
        `${name || email} gets a page with your open pipeline, your forecast, and your quarters against your quota.`,
        'When colleagues publish for the same manager, all of you stand on that one page.',
        'It keeps itself current. Copy the link, or send the invite from the page.',
      ];
  return html`<ul>${lines.map((line) => html`<li>${line}</li>`)}</ul>
    ${checkbox({ label: 'Only show what it looks like, with made-up reps and deals', checked: o.demo, change: call('_zvZfDemo', checked) })}`;
}

const flow = on._zvsWizFlow<State>({
  key: 'sales_zone',
  said: 'a new zone',
  title: 'New zone',
  onStep: '_zvZfStep',
  async open(given) {
    const isManagers = (given as { who?: string }).who === 'manager';
    const answer = await ask(workZonePeople, {});
    const people = answer.ok ? answer.people : [];
    return {
      step: isManagers ? 2 : 1,
      ...(!answer.ok && { unread: answer.error }),
      o: { people, pick: '', other: { name: '', email: '', title: '' }, demo: false },
    };
  },
  steps: [
    {
      label: 'Who it is for',
      title: 'Who is the zone for?',
      draw: () => on._zvsWizKit.tiles(on._zvsWizCtx(), kinds, '', '_zvZfWho'),
      forward: () => null,
    },
    { label: 'Your manager', title: 'Who is your manager?', needs: whoError, draw: managerStep },
    { label: 'Here’s what happens', draw: lastStep, forward: () => ({ label: 'Publish', press: call('_zvZfGo') }) },
  ],
  done: {
    title: 'The Sales Zone is live',
    buttons: ({ o: { result } }) => {
      const { btn } = on._zvsWizKit;
      const at = on._zvsWizCtx();
      return result ? [btn(at, 'Open it', call('_zvZfOpen'), true), btn(at, 'Copy the link', call('_roomCopyLink', result.link))] : [];
    },
  },
});
export const walkthrough: Extract<Parameters<typeof on._zvsWizard>[0], { view: unknown }> = flow.walkthrough;

/** What another kind of zone begins with, and what to say where this copy of the app lacks it. */
const others: Record<Exclude<Who, 'manager'>, { open(): unknown; missing: string }> = {
  teammate: { open: () => on._wzWizard(), missing: 'The Work Zone walk is not in this copy of zovira.' },
  partner: { open: () => on._zvPartnerZonePick(), missing: 'The Partner Zone walk is not in this copy of zovira.' },
  customer: { open: () => on._zvZoneLaunch(), missing: 'The Customer Zone launch is not in this copy of zovira.' },
};

export async function _zvZfWho(who: Who): Promise<void> {
  if (who === 'manager') return flow.step(2);
  const other = Object.hasOwn(others, who) ? others[who] : undefined;
  if (!other) return;
  flow.change((state) => (state.error = ''), false);
  try {
    await other.open();
  } catch (error) {
    console.warn('[zones]', error);
    flow.change((state) => (state.error = other.missing));
  }
}

export const _zvZfStep: (to: number) => void = flow.step;

export function _zvZfPick(email: string): void {
  flow.set('pick', email, false);
}
/** Whoever is typed takes the place of somebody who was picked. */
export function _zvZfType(key: 'name' | 'email' | 'title', text: string): void {
  flow.change(({ o }) => {
    o.other[key] = text;
    o.pick = '';
  }, false);
  for (const box of document.querySelectorAll<HTMLInputElement>('input[name="zvZfWho"]')) box.checked = false;
}
export function _zvZfDemo(isOn: boolean): void {
  flow.set('demo', isOn);
}

export async function _zvZfGo(): Promise<void> {
  await flow.press('Publishing…', async (state) => {
    const person = personOf(state.o);
    if (!person) return { step: 2 };
    const { demo } = state.o;
    const answer = await ask(shareWorkZone, {
      lens: 'manager',
      person: { ...person, role: 'manager' },
      ...(demo && { demo: 'sales' }),
    }).catch(() => undefined);
    if (!answer?.ok) return on._zvsWizKit.err(answer, 'The Sales Zone could not be published.');
    const name = person.name || person.email;
    state.o.result = { id: answer.id, link: answer.link, name };
    return [
      { ok: true, text: demo ? 'The demonstration page is up.' : `${name}’s page is up, with ${answer.accounts} of your accounts.` },
      { ok: null, text: answer.link },
    ];
  });
}

export async function _zvZfOpen(): Promise<void> {
  const id = flow.mine()?.o.result?.id;
  if (id) await on._wzOpen(id);
}
