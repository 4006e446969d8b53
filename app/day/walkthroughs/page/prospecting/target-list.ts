/** From a picture of the right customer to a list of new ones, with their people. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, field, select } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { capital } from '#core/shared/capital.ts';
import { analyzeCompany, companyAnalysis } from '#book/companies/shared/analysis.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import { askForTargets, cleanList, placesIn, saveTargetList, searchPeople, searchTargets, targetSetup } from '../../shared/target-list.ts';
import { _zvsWizFlow, type Walkthrough, whatHappens } from '../flow.ts';
import { _zvsWizKit as kit } from '../kit.ts';
import {
  askedBy,
  bands,
  boundsOf,
  peopleAskedBy,
  pickedPeople,
  scoreLine,
  searchTrouble,
  sizeWords,
  type TargetState,
  type Targets,
  targetsFrom,
  type TickedCompany,
  tickedAgain,
  tickedCompanies,
  type TickedGroup,
  wantMore,
} from './target-state.ts';

const companiesOf = (count: number): string => kit.plural(count, 'company', 'companies');
const peopleOf = (count: number): string => kit.plural(count, 'person', 'people');
type Typed = 'keywords' | 'locations' | 'revMin' | 'revMax' | 'titles' | 'listName';

function typed(o: Targets, key: Typed, label: string, placeholder = '', hint = ''): Html {
  return field({ label, value: o[key], hint, input: call('_zvsTl', key, value, false), more: { id: `zvsTl_${key}`, placeholder } });
}
function numberOf(o: Targets, key: 'want' | 'perCompany', label: string): Html {
  return field({ label, type: 'number', value: o[key], input: call('_zvsTlNumber', key, value), more: { min: 1, id: `zvsTl_${key}` } });
}

function criteriaStep({ o }: TargetState): Html {
  const source = (key: Targets['source'], label: string): Html => kit.chip(label, call('_zvsTl', 'source', key, true), o.source === key);
  const sizes = bands.map(({ key, label }) => kit.chip(label, call('_zvsTlSize', key), o.sizes.includes(key)));
  return html`${typed(o, 'keywords', 'What they do', 'Cold storage, dairy', o.icp.targetCustomer && `You sell to: ${o.icp.targetCustomer}`)}
    ${typed(o, 'locations', 'Where', 'Ohio, Toronto')}
    ${kit.lbl('How large')}<div class="wiz-chips">${sizes}</div>
    ${typed(o, 'revMin', 'Revenue from', '1m')}${typed(o, 'revMax', 'Revenue up to', '50m')}
    ${typed(o, 'titles', 'Job titles you want', 'Owner, head of operations', o.icp.contacts && `You speak with: ${o.icp.contacts}`)}
    ${numberOf(o, 'perCompany', 'People at each company')}${numberOf(o, 'want', 'Companies')}
    ${kit.lbl('Search in')}<div class="wiz-chips">${source('provider', o.provider.label || 'A data provider')}${source('ai', 'Your AI')}</div>`;
}

function companyLine(company: TickedCompany, at: number): Html {
  const { name, domain, industry, employees, revenue, city, state, existingId, existingName, why } = company;
  const about = [
    industry,
    [city, state].filter(Boolean).join(', '),
    employees && `${kit.num(employees)} people`,
    revenue && shortMoney(revenue),
    domain || 'no website',
  ];
  const known = existingId && html`<span class="soon">on file${existingName !== name && ` as ${existingName}`} </span>`;
  return html`<div class="wiz-line">${checkbox({ label: name || domain, checked: company.on, change: call('_zvsTlTick', at, checked) })}
    <span class="muted cut" title="${why ?? ''}">${known}${about.filter(Boolean).join(' · ')}${why && ` · ${why}`}</span></div>`;
}

function companiesStep({ o }: TargetState): Html {
  const { companies, coBusy, coErr, searched } = o;
  const more = companies && companies.length >= o.want && wantMore(o) > o.want;
  return html`${coBusy && html`<p class="muted" role="status">Searching for companies…</p>`}
    ${coErr && html`<p class="soon" role="alert">${coErr}</p>`}
    ${companies && html`<div class="wiz-people">${lateRows([...companies.entries()], ([at, company]) => companyLine(company, at), 40)}</div>`}
    ${companies && !companies.length && !coBusy && !coErr && kit.help('Nothing was found. Go back and ask for less.')}
    ${searched && kit.help('The web was searched for these. Look at each before you add it.')}
    ${!coBusy && html`<p class="wiz-beside">${kit.chip('Search again', call('_zvsTlFind', false))}${more && kit.chip('Find more', call('_zvsTlFind', true))}</p>`}`;
}

function groupBlock({ company, error, people }: TickedGroup, at: number): Html {
  const lines = people.map(({ on: isOn, name, first_name, title, partial, inCrm, city }, of) => {
    const about = [partial && 'surname hidden', city, inCrm && 'on file already'].filter(Boolean).join(' · ');
    const label = [name || first_name || 'Someone', title].filter(Boolean).join(' · ');
    return html`<div class="wiz-line">${checkbox({ label, checked: isOn, change: call('_zvsTlTickPerson', at, of, checked) })}<span class="muted cut">${about}</span></div>`;
  });
  const none = error || (!people.length && 'Nobody with these titles was found.');
  return html`<section class="wiz-block">${kit.lbl(company)}${none && kit.help(none)}${lines}</section>`;
}

function peopleStep({ o }: TargetState): Html {
  const { groups, ppBusy, ppErr } = o;
  return html`${ppBusy && html`<p class="muted" role="status">Looking for their people, one company after another…</p>`}
    ${ppErr && html`<p class="soon" role="alert">${ppErr}</p>`}
    ${groups && lateRows([...groups.entries()], ([at, group]) => groupBlock(group, at), 20)}
    ${!ppBusy && html`<p class="wiz-beside">${kit.chip('Search again', call('_zvsTlPeople'))}</p>`}`;
}

const defaultName = ({ keywords, locations }: Targets): string =>
  [capital(cleanList(keywords).slice(0, 2).join(', ')) || 'New companies', placesIn(locations)[0]].filter(Boolean).join(' in ');

function saveStep({ o }: TargetState): Html {
  const [companies, people] = [tickedCompanies(o), pickedPeople(o)];
  const fresh = companies.filter(({ existingId }) => !existingId).length;
  const hidden = people.filter(({ partial }) => partial).length;
  const toggleOf = (key: 'reveal' | 'score' | 'remember', label: string): Html =>
    checkbox({ label, checked: o[key], change: call('_zvsTl', key, checked, true) });
  const sequences = [{ value: '', label: 'None' }, ...o.sequences.map(({ id, name }) => ({ value: id, label: name }))];
  return html`${whatHappens([
    `${companiesOf(fresh)} added${companies.length > fresh ? `, ${companies.length - fresh} on file already` : ''}.`,
    people.length > 0 && `${peopleOf(o.reveal ? people.length : people.length - hidden)} added, each on their account.`,
    hidden > 0 &&
      !o.reveal &&
      `${peopleOf(hidden)} left out, because ${o.provider.label || 'the provider'} hides their surname until they are revealed.`,
    'All of them come on one list.',
    o.sequenceId && people.length > 0 && o.reveal
      ? 'The people start a sequence, which writes to them.'
      : `Nobody is written to${o.sequenceId && people.length > 0 ? ': the people have no email until they are revealed' : ''}.`,
  ])}
    ${field({ label: 'The list’s name', value: o.listName, input: call('_zvsTl', 'listName', value, false), more: { id: 'zvsTl_listName', placeholder: defaultName(o) } })}
    ${people.length > 0 && toggleOf('reveal', `Reveal ${peopleOf(people.length)} in full, with their email: ${kit.plural(people.length, 'credit')} at ${o.provider.label || 'the provider'}`)}
    ${people.length > 0 && sequences.length > 1 && select({ label: 'Put the people into', value: o.sequenceId, choices: sequences, change: call('_zvsTl', 'sequenceId', value, true) })}
    ${o.ai && fresh > 0 && toggleOf('score', 'Score how well each new company fits, by your AI')}
    ${toggleOf('remember', 'Keep these answers for the next time')}`;
}

const flow = _zvsWizFlow<TargetState>({
  key: 'target_list',
  said: 'find new companies',
  title: 'Build a target list',
  onStep: '_zvsTlStep',
  async open() {
    const answer = await ask(targetSetup, {});
    return answer.ok ? { o: targetsFrom(answer) } : answer;
  },
  async again({ o }) {
    const answer = await ask(targetSetup, {});
    if (!answer.ok) return;
    const { provider, ai, sequences, limits } = answer;
    Object.assign(o, { provider, ai, sequences, own: limits.own });
  },
  steps: [
    { label: 'What to look for', needs: ({ o }) => searchTrouble(o), draw: criteriaStep },
    {
      label: 'Companies',
      needs: ({ o }) => !tickedCompanies(o).length && 'Tick at least one company.',
      draw: companiesStep,
      forward: ({ o }) => (o.coBusy ? null : { label: '', press: call('_zvsTlStep', 3) }),
    },
    { label: 'People', draw: peopleStep, forward: ({ o }) => (o.ppBusy ? null : { label: '', press: call('_zvsTlStep', 4) }) },
    { label: 'Here’s what happens', draw: saveStep, forward: () => ({ label: 'Add them', press: call('_zvsTlGo') }) },
  ],
  done: {
    title: ({ parts = [] }) => (parts.some(({ ok }) => ok) ? 'Your target list is there' : 'Nothing was added'),
    buttons({ listId, companyIds = [] }) {
      const context = on._zvsWizCtx();
      return [
        ...(listId ? [kit.btn(context, 'Open the list', call('_openEntityPage', 'list', listId), true)] : []),
        ...(companyIds.length ? [kit.btn(context, 'Find executives there', call('_zvsWizOpen', 'find_execs', { companyIds }))] : []),
        kit.btn(context, 'Back to Start', call('_zvsHome'), !listId),
      ];
    },
  },
});
export const targetList: Walkthrough = flow.walkthrough;

export async function _zvsTlStep(asked: number): Promise<void> {
  const state = flow.mine();
  if (!state || state.busy || state.unread) return;
  const { o } = state;
  // People are only found by a data provider.
  const to = asked !== 3 || o.provider.ok ? asked : state.step < 3 ? 4 : 2;
  const lacksTitles =
    to >= 3 && o.source === 'provider' && !searchTrouble(o) && tickedCompanies(o).length > 0 && !cleanList(o.titles).length;
  if (lacksTitles) return flow.update(state, { step: 1, error: 'Which titles? Pick a few on the first step.' });
  flow.step(to);
  if (state.error) return;
  if (state.step === 2 && o.askedFor !== askedBy(o)) await _zvsTlFind();
  if (state.step === 3 && (!o.groups || o.peopleFor !== peopleAskedBy(o))) await _zvsTlPeople();
}

export function _zvsTl<Key extends Typed | 'source' | 'sequenceId' | 'reveal' | 'score' | 'remember'>(
  key: Key,
  given: Targets[Key],
  redraw = false,
): void {
  flow.set(key, given, redraw);
  if (key === 'source') flow.change(({ o }) => (o.companies = undefined));
}
export function _zvsTlNumber(key: 'want' | 'perCompany', given: string): void {
  flow.set(key, Math.max(1, Number.parseInt(given, 10) || 1), false);
}
export function _zvsTlSize(key: string): void {
  flow.change(({ o }) => (o.sizes = o.sizes.includes(key) ? o.sizes.filter((one) => one !== key) : [...o.sizes, key]));
}
export function _zvsTlTick(at: number, isOn: boolean): void {
  flow.change(({ o }) => {
    const company = o.companies?.[at];
    if (company) company.on = isOn;
    // Other companies have other people.
    o.groups = undefined;
  }, false);
}
export function _zvsTlTickPerson(at: number, of: number, isOn: boolean): void {
  flow.change(({ o }) => {
    const person = o.groups?.[at]?.people[of];
    if (person) person.on = isOn;
  }, false);
}

export async function _zvsTlFind(more = false): Promise<void> {
  const state = flow.mine();
  if (!state || state.o.coBusy) return;
  const { o } = state;
  if (more) o.want = wantMore(o);
  Object.assign(o, { coBusy: true, coErr: '', askedFor: askedBy(o) });
  flow.update(state, {});
  const asked = { keywords: cleanList(o.keywords), locations: placesIn(o.locations) };
  const revenue = [o.revMin, o.revMax].filter((one) => one.trim()).join(' to ');
  const answer = await (o.source === 'ai'
    ? ask(askForTargets, { ...asked, size: sizeWords(o), revenue, want: Math.min(o.want, 40) })
    : ask(searchTargets, { ...asked, ...boundsOf(o), want: o.want }));
  if (answer.ok)
    Object.assign(o, { companies: tickedAgain(answer.companies, o.companies), groups: undefined, searched: answer.searched === true });
  else o.companies ??= [];
  Object.assign(o, { coBusy: false, coErr: answer.ok ? answer.error : kit.err(answer) });
  flow.update(state, {});
  // The user went back meanwhile, and came again with other answers.
  if (flow.mine() === state && state.step === 2 && o.askedFor !== askedBy(o)) await _zvsTlFind();
}

export async function _zvsTlPeople(): Promise<void> {
  const state = flow.mine();
  if (!state || state.o.ppBusy) return;
  const { o } = state;
  Object.assign(o, { ppBusy: true, ppErr: '', peopleFor: peopleAskedBy(o) });
  flow.update(state, {});
  const companies = tickedCompanies(o).map(({ name, domain, existingId }) => ({ name, domain, existingId }));
  const answer = await ask(searchPeople, { companies, titles: cleanList(o.titles), perCompany: o.perCompany });
  const groups = answer.ok
    ? answer.groups.map((group) => ({ ...group, people: group.people.map((one) => ({ ...one, on: !one.inCrm })) }))
    : [];
  const isAsked = o.peopleFor === peopleAskedBy(o);
  Object.assign(o, { ppBusy: false, groups: isAsked ? groups : undefined, ppErr: answer.ok ? '' : kit.err(answer) });
  flow.update(state, {});
  if (flow.mine() === state && state.step === 3 && !isAsked) await _zvsTlPeople();
}

export async function _zvsTlGo(): Promise<void> {
  const state = flow.mine();
  if (!state) return;
  const { o } = state;
  const [companies, people] = [tickedCompanies(o), pickedPeople(o)];
  let fresh: string[] = [];
  await flow.press(`Adding ${companiesOf(companies.length)} and ${peopleOf(people.length)}…`, async () => {
    const { keywords, locations, sizes, revMin, revMax, titles, perCompany, want } = o;
    const answer = await ask(saveTargetList, {
      listName: o.listName.trim() || defaultName(o),
      companies: companies.map(({ on: _on, ...company }) => company),
      people: people.map(({ partial: _partial, ...person }) => person),
      reveal: o.reveal,
      sequenceId: o.sequenceId,
      remember: o.remember ? { keywords, locations, sizes, revMin, revMax, titles, perCompany, want } : null,
    });
    if (!answer.ok) return [{ ok: false, text: `Nothing was added: ${kit.err(answer)}` }];
    Object.assign(state, { listId: answer.listId, companyIds: answer.companyIds });
    fresh = answer.newCompanyIds;
    return answer.parts;
  });
  if (o.score && o.ai && fresh.length) await scoreIcp(state, fresh);
}

/** One company after another, for as long as the done card shows. */
async function scoreIcp(state: TargetState, ids: readonly string[]): Promise<void> {
  const before = state.parts ?? [];
  const say = (text: string, ok: boolean | null = null): void => flow.update(state, { parts: [...before, { ok, text }] });
  const grades: string[] = [];
  let why = '';
  say(`Scoring ICP fit: 0 of ${ids.length}…`);
  for (const [at, companyId] of ids.entries()) {
    // A rule for new companies may have been faster.
    const known = await ask(companyAnalysis, { companyId });
    const answer = known.ok && known.icpGrade ? known : await ask(analyzeCompany, { companyId });
    if (answer.ok) grades.push(answer.icpGrade ?? '');
    else why ||= kit.err(answer);
    if (flow.mine() !== state) return;
    say(`Scoring ICP fit: ${at + 1} of ${ids.length}…`);
  }
  if (grades.length) say(scoreLine(grades, ids.length - grades.length), true);
  else say(`ICP fit could not be scored: ${why}`, false);
}
