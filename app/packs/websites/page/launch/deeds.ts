import { isFullAddress } from '#core/shared/header-addresses.ts';
import { ask } from '#core/page/ask.ts';
import { chooseFiles } from '#core/page/choose-files.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { projectFrom } from '../../shared/firebase.ts';
import {
  checkAddress,
  createWebsite,
  oneWebsite,
  publishWebsite,
  saveHostingKey,
  testHosting,
  turnFormsOn,
  websiteCatalog,
  websiteChanges,
  websiteList,
} from '../../shared/website-routes.ts';
import type { StarterKind, Website } from '../../shared/website.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { _wsPublish, takeNew } from '../builder/deeds.ts';
import { load } from '../builder/load.ts';
import { saveNow, touch } from '../builder/saving.ts';
import { mount, S, setPath } from '../builder/state.ts';
import { launchView } from './launch-steps.ts';
import { context, kit } from './pieces.ts';
import { updateView } from './update-steps.ts';
import { lastStep, type Walk } from './walk.ts';

const lookAgainMs = 2500;

function draw(): void {
  const { wiz } = S;
  const place = mount();
  if (!place || !wiz) return;
  const close = html`<div class="ws-close">${button({ label: 'Back to the builder', icon: 'back', kind: 'quiet', press: call('_wsWizClose') })}</div>`;
  let content;
  try {
    content = wiz.mode === 'launch' ? launchView(wiz) : updateView(wiz);
  } catch (error) {
    content = kit().card(context, html`<p>This walkthrough hit an error: ${(error as Error).message}</p>`);
  }
  const [focusAgain, before] = [rememberFocus(), document.activeElement];
  place.innerHTML = html`<div id="wsWiz">${close}${content}</div>`.text;
  focusAgain(place);
  // An answer may come while something is typed that counts once it is done.
  const now = document.activeElement;
  if (before instanceof HTMLInputElement && now instanceof HTMLInputElement && now.value === before.defaultValue) now.value = before.value;
}
const top = (): void => mount()?.closest('.panel')?.scrollTo({ top: 0 });

/** Opens the walkthrough that fits the site: to put it online, or to publish what has changed. */
export async function wizard(mode?: 'launch' | 'update'): Promise<void> {
  if (!on._zvsWizKit) return _wsPublish();
  if (S.dirty) await saveNow().catch(() => {});
  if (!S.cat) {
    const answer = await ask(websiteCatalog, {});
    if (answer.ok) S.cat = answer;
  }
  const isLive = Boolean(S.site?.publish.lastAt);
  const chosen = isLive && mode !== 'launch' ? 'update' : 'launch';
  S.wiz = { mode: chosen, step: 1, choice: S.site?.domain ? 'own' : 'free', error: '', busy: false, busyText: '' };
  draw();
  top();
  if (chosen === 'update') void loadChanges(S.wiz);
  if (S.site) await refreshStatus();
}

export function _wsWizClose(): void {
  S.wiz = undefined;
  void load(true);
}

async function loadChanges(wiz: Walk): Promise<void> {
  if (S.site) wiz.changes = await ask(websiteChanges, { id: S.site.id });
  draw();
}

export async function refreshStatus(): Promise<void> {
  const { site } = S;
  const answer = site && (await ask(oneWebsite, { id: site.id }));
  if (site && answer?.ok && S.site === site) {
    S.status = answer.status;
    // Another window may have edited it meanwhile; an answer that left before a save here is no news.
    if (!S.dirty && !S.saving && (answer.site.updatedAt ?? '') >= (site.updatedAt ?? '')) S.site = answer.site;
  }
  draw();
}

/** Runs one request at a time, with a sentence for what is being done. */
async function busy(wiz: Walk, words: string, work: () => Promise<string>): Promise<boolean> {
  Object.assign(wiz, { busy: true, busyText: words, error: '' });
  draw();
  wiz.error = await work();
  Object.assign(wiz, { busy: false, busyText: '' });
  draw();
  return !wiz.error;
}

/** Why the first step can't be left yet. */
function missing(): string {
  const { site } = S;
  if (!site) return 'Make your site first.';
  if (!site.name.trim()) return 'Give your site a name.';
  return site.contact.email && !isFullAddress(site.contact.email) ? 'That email does not look right.' : '';
}

export async function _wsWzStep(wanted: number): Promise<void> {
  const { wiz, site } = S;
  if (!wiz || wiz.busy) return;
  let step = wanted;
  if (wiz.mode === 'launch') {
    if (wiz.step === 1 && step > 1) {
      wiz.error = missing();
      if (wiz.error) return draw();
      void saveNow().catch(() => {});
    }
    if (step > 2 && !wiz.test?.ok) step = 2;
  }
  Object.assign(wiz, { error: '', step });
  if (wiz.mode === 'launch' && step === 5 && !wiz.autoSet && site) {
    wiz.autoSet = true;
    if (!site.publish.lastAt && !site.publish.autoPublish) {
      site.publish.autoPublish = true;
      touch();
    }
  }
  draw();
  top();
  if (wiz.mode === 'launch' && step === 2 && S.status?.firebase.hasKey && !wiz.test && !wiz.testing) await _wsWzTest();
}

export function _wsWzSet(key: string, value: string | boolean): void {
  const paths: { readonly [key: string]: string } = {
    name: 'name',
    tagline: 'tagline',
    email: 'contact.email',
    phone: 'contact.phone',
    autoPublish: 'publish.autoPublish',
  };
  const path = paths[key];
  if (!path || !S.site) return;
  setPath(`site|${path}`, key === 'email' ? String(value).trim() : value);
  touch();
}

export function _wsWzKind(kind: StarterKind): void {
  if (S.wiz) S.wiz.kind = kind;
  draw();
}
export function _wsWzNew(name: string): void {
  if (S.wiz) S.wiz.newName = name;
}

export async function _wsWzCreate(): Promise<void> {
  const { wiz } = S;
  if (!wiz || wiz.busy) return;
  await busy(wiz, 'Making your site…', async () => {
    const kind = wiz.kind ?? S.cat?.starters[0]?.kind ?? 'simple';
    const answer = await ask(createWebsite, { kind, name: wiz.newName ?? '' });
    if (!answer.ok) return answer.error || 'The site was not made.';
    takeNew(answer);
    const listed = await ask(websiteList, {});
    if (listed.ok) S.sites = listed.sites;
    return '';
  });
}

async function saveThenRead(): Promise<void> {
  await saveNow().catch((error: Error) => {
    if (S.wiz) S.wiz.error = `Not saved: ${error.message}`;
  });
  await refreshStatus();
}

/** Takes a project over; a name that the site has only from the one before goes with it. */
function takeProject({ publish }: Website, project: string): void {
  if (!publish.firebaseSite || publish.firebaseSite === publish.project) publish.firebaseSite = project;
  publish.project = project;
}

export async function _wsWzProject(text: string): Promise<void> {
  const { wiz, site } = S;
  if (!wiz || !site) return;
  const project = projectFrom(text);
  if (!project) {
    wiz.projectDraft = text;
    wiz.projectErr = text.trim() && 'That is not a project ID. One looks like your-site-1a2b3: lowercase letters, numbers and dashes.';
    return draw();
  }
  delete wiz.projectDraft;
  delete wiz.projectErr;
  const checkedSite = site.publish.firebaseSite;
  takeProject(site, project);
  // What was checked is another site.
  const isOther = site.publish.firebaseSite !== checkedSite;
  if (isOther) wiz.test = undefined;
  await saveThenRead();
  if (isOther && S.status?.firebase.hasKey) await _wsWzTest();
}

export async function _wsWzKey(): Promise<void> {
  const { wiz } = S;
  const [file] = await chooseFiles('.json,application/json');
  if (!wiz || !S.site || !file) return;
  const answer = await ask(saveHostingKey, { json: await file.text() });
  if (S.wiz !== wiz) return;
  wiz.error = answer.ok ? '' : answer.error || 'That key was not saved.';
  if (!answer.ok) return draw();
  if (answer.projectId) takeProject(S.site, answer.projectId);
  await saveThenRead();
  await _wsWzTest();
}

let checks = 0;
export async function _wsWzTest(): Promise<void> {
  const { wiz, site } = S;
  if (!wiz || !site) return;
  const check = ++checks;
  Object.assign(wiz, { testing: true, test: undefined });
  draw();
  const answer = await ask(testHosting, { siteId: site.id, firebaseSite: site.publish.firebaseSite ?? '' });
  // The project may have been corrected meanwhile, which is checked anew.
  if (S.wiz !== wiz || check !== checks) return;
  Object.assign(wiz, { testing: false, test: answer ?? { ok: false, error: 'No answer.' } });
  draw();
}

export async function _wsWzSiteName(name: string): Promise<void> {
  const { site } = S;
  if (!site) return;
  site.publish.firebaseSite = name.trim();
  await saveThenRead();
  await _wsWzTest();
}

export async function _wsWzForms(): Promise<void> {
  const { wiz } = S;
  if (!wiz || wiz.busy) return;
  await busy(wiz, 'Turning forms on…', async () => {
    const answer = await ask(turnFormsOn, {});
    if (!answer.ok) return answer.error || 'Forms did not turn on.';
    if (S.status) S.status.forms.on = true;
    return '';
  });
}

/** Where the user's address is verified. */
export function _wsWzSettings(): void {
  on._handleCmdNavigation({ page: 'config', tab: 'me' });
}

export function _wsWzChoice(choice: Walk['choice']): void {
  const { wiz, site } = S;
  if (wiz && site && choice !== wiz.choice) {
    // The pages name the address that was chosen; the one that was typed waits for another change of mind.
    [site.domain, wiz.domain] = [wiz.domain ?? '', site.domain];
    touch();
  }
  if (wiz) wiz.choice = choice;
  draw();
}

export async function _wsWzDomain(text: string): Promise<void> {
  const { wiz, site } = S;
  if (!wiz || !site) return;
  site.domain = wholeAddress(text);
  wiz.addr = undefined;
  await saveThenRead();
}

export async function _wsWzAddr(): Promise<void> {
  const { wiz, site } = S;
  if (!wiz || !site || wiz.addrBusy) return;
  wiz.addrBusy = true;
  draw();
  const answer = await ask(checkAddress, { id: site.id, url: site.domain });
  Object.assign(wiz, { addrBusy: false, addr: answer });
  draw();
}

async function liveChecks(wiz: Walk, id: string): Promise<void> {
  wiz.freeCheck = await ask(checkAddress, { id, url: 'free' });
  // A new release takes a moment until every server of the hosting has it.
  if ('state' in wiz.freeCheck && !wiz.freeCheck.ok && ['other', 'slow'].includes(wiz.freeCheck.state)) {
    await new Promise((resolve) => setTimeout(resolve, lookAgainMs));
    wiz.freeCheck = await ask(checkAddress, { id, url: 'free' });
  }
  if (S.site?.domain) wiz.domainCheck = await ask(checkAddress, { id, url: S.site.domain });
}

export async function _wsWzGo(): Promise<void> {
  const { wiz, site } = S;
  if (!wiz || !site || wiz.busy) return;
  Object.assign(wiz, { freeCheck: undefined, domainCheck: undefined });
  const say = (words: string): void => {
    wiz.busyText = words;
    draw();
  };
  const isLive = await busy(wiz, 'Saving…', async () => {
    try {
      await saveNow();
    } catch (error) {
      return `Not saved: ${(error as Error).message}`;
    }
    say('Building the pages and uploading what changed…');
    wiz.result = await ask(publishWebsite, { id: site.id });
    if (!wiz.result.ok) return wiz.result.error || 'It did not publish.';
    say('Checking it is live…');
    await liveChecks(wiz, site.id);
    wiz.step = lastStep(wiz);
    return '';
  });
  // Who went back to the builder meanwhile hears how it ended.
  if (S.wiz !== wiz) {
    showToast(isLive ? { kind: 'success', title: 'Published' } : { kind: 'error', title: 'Publish', msg: wiz.error });
    return load(true);
  }
  if (!isLive) return;
  await refreshStatus();
  top();
}
