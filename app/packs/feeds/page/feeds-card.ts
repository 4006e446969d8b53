import { ask } from '#core/page/ask.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { drawInto, formFoot, isTicked, say, typed } from '#core/page/form-lines.ts';
import { call, element, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, checkbox, empty, field, progress, row, select } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import * as routes from '../shared/feeds.ts';
import type { FeedProvider, FeedPull, FeedToSave, ShownFeed } from '../shared/feeds.ts';

type EditedFeed = Omit<ShownFeed, 'lastPullAt' | 'lastError'>;
interface FeedsState {
  providers: FeedProvider[];
  feeds: ShownFeed[];
  job: FeedPull | null;
  /** The zips whose sales are read. */
  patch: string[];
  loaded: boolean;
  /** The feed in the form; without an id it is a new one. */
  editing: EditedFeed | null;
}
const _mlsState: FeedsState = { providers: [], feeds: [], job: null, patch: [], loaded: false, editing: null };
/** The stored feed as it was when the form opened; none for a new one. */
let opened: ShownFeed | undefined;

const texts = ['label', 'baseUrl', 'dataset', 'clientId', 'originatingSystem', 'agentMlsId'] as const;
const inputId = (name: string): string => `mlsF_${name}`;
const newFeed: EditedFeed = {
  id: '',
  provider: 'reso',
  label: '',
  baseUrl: '',
  dataset: '',
  clientId: '',
  originatingSystem: '',
  agentMlsId: '',
  secret: '',
  auto: true,
  pullSold: true,
};
const secrets: { readonly [Auth in FeedProvider['auth']]: string } = {
  bearer: 'Access token',
  oauth2cc: 'Client secret',
  apikey: 'API key',
  basic: 'Password',
  query: 'Access token',
};
const pollMs = 1500;
const firstPollMs = 800;

export async function openFeeds(place: HTMLElement): Promise<void> {
  place.id = 'cfgMlsCard';
  place.innerHTML = card({
    title: 'MLS feeds',
    actions: button({ label: 'Add a feed', icon: 'plus', small: true, press: call('_mlsEdit', '') }),
    body: html`<p>Your own listings arrive here from the MLS, with their photos, and follow every change. What sold in your patch comes too.</p>
      <div id="mlsMount"><div id="mlsFeeds"></div><div id="mlsForm"></div></div>`,
  }).text;
  await _mlsLoad();
  // Whoever looks up the credential in their mail finds the form as they left it.
  _mlsFormPaint();
}

/** The card shows only where homes are sold, and only on its own page of Settings. */
async function _mlsLoad(): Promise<void> {
  const own = document.getElementById('cfgMlsCard');
  if (!own || !document.getElementById('mlsMount')) return;
  const answer = await ask(routes.listFeeds, {});
  if (!answer.ok) {
    own.dataset['packOff'] = '1';
    own.hidden = true;
    return;
  }
  delete own.dataset['packOff'];
  const { cfgTab = '', cfgSub = '' } = own.dataset;
  const beside = [...(own.parentElement?.children ?? [])].find(
    (one): one is HTMLElement =>
      one instanceof HTMLElement && one !== own && one.dataset['cfgTab'] === cfgTab && one.dataset['cfgSub'] === cfgSub,
  );
  own.hidden = beside?.hidden ?? false;
  const { providers, feeds, job, patch } = answer;
  Object.assign(_mlsState, { providers, feeds, job, patch, loaded: true });
  _mlsPaint();
  // It may have begun by itself, or in another window.
  if (job?.running) followIn(pollMs);
}

function pullLine({ running, label, listings, created, updated, photosAdded, sold, error }: FeedPull): Html {
  const done = [
    counted(listings, 'listing'),
    `${created} new`,
    `${updated} changed`,
    photosAdded && counted(photosAdded, 'photo'),
    sold && `${counted(sold, 'closing')} nearby`,
  ].filter(Boolean);
  if (running) return html`<div class="waiting-title">Pulling ${label || 'the feed'}: ${done.join(', ')}</div>${progress('The pull')}`;
  return html`<p class="says ${error ? 'late' : 'muted'}">${error || `The last pull read ${done.join(', ')}.`}</p>`;
}

function feedRow({ id, label, provider, lastPullAt, lastError, secret, auto }: ShownFeed): Html {
  const service = _mlsState.providers.find((one) => one.id === provider)?.label ?? provider;
  const state = lastError || (secret ? (lastPullAt ? `Pulled ${nearDay(lastPullAt)}` : 'Not pulled yet') : 'No credential yet');
  const isPulling = _mlsState.job?.running === true;
  return row({
    title: label || service,
    detail: [label && service, state, !auto && 'only when you press'].filter(Boolean).join(' · '),
    actions: html`${button({ label: 'Test', small: true, press: call('_mlsTest', id, element) })}
    ${button({ label: isPulling && _mlsState.job?.feedId === id ? 'Pulling…' : 'Pull now', small: true, disabled: isPulling, press: call('_mlsPullNow', id, element) })}
    ${button({ label: 'Edit', small: true, press: call('_mlsEdit', id) })}
    ${button({ label: 'Remove', small: true, kind: 'danger', press: call('_mlsRemove', id) })}`,
  });
}

/** The feeds and their pull; the form beside them stays as it is typed. */
function _mlsPaint(): void {
  const { feeds, job, editing, loaded } = _mlsState;
  if (!loaded) return;
  const list = feeds.length
    ? feeds.map(feedRow)
    : !editing && empty({ text: 'No feed yet.', action: button({ label: 'Add a feed', small: true, press: call('_mlsEdit', '') }) });
  drawInto('mlsFeeds', html`${list}${job && pullLine(job)}`);
}

/** Only what the chosen service asks for is shown. */
function _mlsFormPaint(): void {
  const { editing: feed, providers, patch } = _mlsState;
  if (!feed) return drawInto('mlsForm', html``);
  const provider = providers.find(({ id }) => id === feed.provider) ?? providers[0];
  const { auth = 'bearer', style = 'reso', base = '' } = provider ?? {};
  const text = (name: (typeof texts)[number], label: string, hint = '', more: object = {}): Html =>
    field({ label, value: feed[name], hint: hint || undefined, more: { id: inputId(name), ...more } });
  const asksDataset = (feed.baseUrl || base).includes('{dataset}');
  const whose =
    style === 'reso'
      ? 'By it the service knows which listings are yours.'
      : 'Leave it empty to take every listing that the service gives you.';
  drawInto(
    'mlsForm',
    html`${select({ label: 'Service', value: feed.provider, choices: providers.map(({ id, label }) => ({ value: id, label })), change: call('_mlsFormProv', element), more: { id: inputId('provider') } })}
      ${text('label', 'Name', '', { placeholder: 'My MLS' })}
      ${text('baseUrl', 'Address', base ? '' : 'Your MLS names it with the credential.', { type: 'url', placeholder: base || 'https://' })}
      ${asksDataset && text('dataset', 'Dataset', 'The short name of your MLS in that address.')}
      ${/oauth2cc|basic/.test(auth) && text('clientId', auth === 'basic' ? 'User name' : 'Client id')}
      ${field({ label: secrets[auth], type: 'password', hint: feed.secret ? 'One is kept. Type here only to replace it.' : undefined, more: { id: inputId('secret'), autocomplete: 'new-password' } })}
      ${style === 'reso' && text('originatingSystem', 'MLS', 'Only where the service serves several.')}
      ${text('agentMlsId', 'Your agent id', whose)}
      <div class="acts">${checkbox({ label: 'Pull by itself every day', checked: feed.auto, more: { id: inputId('auto'), value: 'auto' } })}
      ${checkbox({ label: 'Also read what sold in my patch', checked: feed.pullSold, more: { id: inputId('pullSold'), value: 'sold' } })}</div>
      ${!patch.length && html`<p class="hint">Your patch is the ZIP codes that you name under Market. You have named none yet, so no sales are read.</p>`}
      ${formFoot('mlsFormMsg', button({ label: 'Cancel', press: call('_mlsEdit', null) }), button({ label: 'Save the feed', kind: 'primary', press: call('_mlsSave', element) }))}`,
  );
}

/** Opens the form with a saved feed, or empty; with null it closes. */
function _mlsEdit(id: string | null): void {
  opened = _mlsState.feeds.find((feed) => feed.id === id);
  _mlsState.editing = id === null ? null : { ...(opened ?? newFeed) };
  _mlsPaint();
  _mlsFormPaint();
  document.getElementById('mlsForm')?.scrollIntoView({ block: 'nearest' });
  if (id !== null) document.getElementById(inputId('label'))?.focus();
}

/** What was typed stays, except for the credential, which is another's now. */
function _mlsFormProv(chosen: string | HTMLSelectElement): void {
  const { editing } = _mlsState;
  if (!editing) return;
  for (const name of texts) editing[name] = typed(inputId(name)) || editing[name];
  Object.assign(editing, { auto: isTicked(inputId('auto')), pullSold: isTicked(inputId('pullSold')) });
  editing.provider = typeof chosen === 'string' ? chosen : chosen.value;
  _mlsFormPaint();
  document.getElementById(inputId('provider'))?.focus();
}

async function _mlsSave(pressed: HTMLButtonElement): Promise<void> {
  const secret = typed(inputId('secret'));
  const feed: FeedToSave = {
    provider: typed(inputId('provider')),
    label: typed(inputId('label')),
    baseUrl: typed(inputId('baseUrl')),
    dataset: typed(inputId('dataset')),
    clientId: typed(inputId('clientId')),
    originatingSystem: typed(inputId('originatingSystem')),
    agentMlsId: typed(inputId('agentMlsId')),
    auto: isTicked(inputId('auto')),
    pullSold: isTicked(inputId('pullSold')),
    ...(secret && { secret }),
  };
  pressed.disabled = true;
  const answer = await ask(routes.saveFeed, { ...changedSince<FeedToSave>(opened, feed), id: opened?.id ?? '' });
  pressed.disabled = false;
  if (!answer.ok) return say('mlsFormMsg', answer.error || 'could not save', 'late');
  _mlsEdit(null);
  await _mlsLoad();
  on.showToast({ kind: 'success', title: 'Feed saved', msg: 'Press Test to prove the credential against the live service.' });
}

async function _mlsRemove(id: string): Promise<void> {
  const isSure = await on.showConfirm(
    'Remove this MLS feed?',
    ['The listings it pulled stay on file; only the connection goes.'],
    'Remove',
  );
  if (!isSure) return;
  const answer = await ask(routes.removeFeed, { id });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'The feed was not removed', msg: answer.error });
  await _mlsLoad();
}

async function _mlsTest(id: string, pressed: HTMLButtonElement): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Testing…' });
  const answer = await ask(routes.testFeed, { id });
  Object.assign(pressed, { disabled: false, textContent: 'Test' });
  if (answer.ok) {
    const { n, sample } = answer;
    const [first] = sample;
    const example = first
      ? ` — first: ${first.address}${first.city && `, ${first.city}`}${first.status && ` (${first.status})`}`
      : ' — none, which usually means the agent id is not how this MLS lists you';
    on.showToast({ kind: 'success', title: 'It answers', msg: `${counted(n, 'listing')} came back${example}` });
  } else on.showToast({ kind: 'error', title: 'The feed did not answer', msg: answer.error });
  await _mlsLoad();
}

async function _mlsPullNow(id: string, pressed: HTMLButtonElement): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: 'Pulling…' });
  const answer = await ask(routes.pullFeed, { id });
  if (!answer.ok) {
    Object.assign(pressed, { disabled: false, textContent: 'Pull now' });
    on.showToast({ kind: 'error', title: 'Pull', msg: answer.error });
    return;
  }
  followIn(firstPollMs);
}

let nextLook: ReturnType<typeof setTimeout> | undefined;
function followIn(ms: number): void {
  clearTimeout(nextLook);
  nextLook = setTimeout(() => void follow(), ms);
}

/** Shows how a pull goes until it has ended, or the user has left. */
async function follow(): Promise<void> {
  if (!document.getElementById('mlsMount')) return;
  const answer = await ask(routes.feedPullStatus, {});
  _mlsState.job = answer.ok ? answer.job : null;
  if (!_mlsState.job?.running) return _mlsLoad();
  _mlsPaint();
  followIn(pollMs);
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _mlsLoad: typeof _mlsLoad;
    _mlsPaint: typeof _mlsPaint;
    _mlsFormPaint: typeof _mlsFormPaint;
    _mlsEdit: typeof _mlsEdit;
    _mlsFormProv: typeof _mlsFormProv;
    _mlsSave: typeof _mlsSave;
    _mlsRemove: typeof _mlsRemove;
    _mlsTest: typeof _mlsTest;
    _mlsPullNow: typeof _mlsPullNow;
    _mlsState: typeof _mlsState;
  }
}
expose({ _mlsLoad, _mlsPaint, _mlsFormPaint, _mlsEdit, _mlsFormProv, _mlsSave, _mlsRemove, _mlsTest, _mlsPullNow, _mlsState });
