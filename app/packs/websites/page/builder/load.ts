import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { empty, pageHead, tryAgain } from '#core/page/kit.ts';
import { oneWebsite, websiteCatalog, websiteList } from '../../shared/website-routes.ts';
import { render } from './draw.ts';
import { refreshChanges, saveNow, takeOver } from './saving.ts';
import { mount, pageNow, S } from './state.ts';

export async function openSite(id: string, keepTab = false): Promise<void> {
  const answer = await ask(oneWebsite, { id });
  if (!answer.ok) throw new Error(answer.error || 'no site');
  const { site, status } = answer;
  // What was typed is newer than the stored record until it is saved, and than an answer that left before that.
  const isNewer = S.dirty || S.saving || (S.site?.updatedAt ?? '') > (site.updatedAt ?? '');
  if (S.site?.id === id && isNewer) {
    takeOver(S.site, site, site);
    // The first publish names the place, where the user hasn't.
    S.site.publish.firebaseSite ||= site.publish.firebaseSite ?? '';
  } else S.site = site;
  S.status = status;
  if (!keepTab) S.tab = 'pages';
  if (!S.site?.pages.some((page) => page.id === S.pageId)) S.pageId = S.site?.pages[0]?.id ?? '';
  render();
  refreshChanges();
}

/**
 * Takes over what another window saved or published: the next save here, which stores the whole site, must not undo it. That
 * of the walkthrough comes without an edit.
 */
export async function followOthers(): Promise<void> {
  const { site } = S;
  const isBusy = (): boolean => S.dirty || S.saving || S.wiz?.busy === true || S.site !== site;
  if (!site || isBusy()) return;
  const answer = await ask(oneWebsite, { id: site.id });
  if (!answer.ok || isBusy()) return;
  const [edited, before] = [answer.site.updatedAt ?? '', site.updatedAt ?? ''];
  if (edited < before || (edited === before && answer.site.publish.lastAt === site.publish.lastAt)) return;
  S.site = answer.site;
  if (!pageNow()) S.pageId = answer.site.pages[0]?.id ?? '';
  render();
  refreshChanges();
}

function say(words: string): void {
  const place = mount();
  if (place) place.innerHTML = html`${pageHead({ title: 'Website' })}<p class="ws-start" role="status">${words}</p>`.text;
}

function sayFailed(reason: string): void {
  const place = mount();
  const note = empty({ text: `Could not load: ${reason}`, alert: true, action: tryAgain(call('_panelAgain', 'website')) });
  if (place) place.innerHTML = html`${pageHead({ title: 'Website' })}${note}`.text;
}

export async function load(keepTab = false): Promise<void> {
  if (S.wiz) return followOthers();
  if (!S.site) say('Loading…');
  if (S.dirty) await saveNow().catch(() => {});
  const [catalog, listed] = await Promise.all([ask(websiteCatalog, {}), ask(websiteList, {})]);
  if (!catalog.ok) return sayFailed(catalog.error);
  if (!listed.ok) return sayFailed(listed.error);
  S.cat = catalog;
  S.sites = listed.sites;
  const open = S.sites.find(({ id }) => id === (S.site?.id ?? S.before)) ?? S.sites[0];
  if (!open) {
    S.site = undefined;
    return render();
  }
  try {
    await openSite(open.id, keepTab);
  } catch (error) {
    sayFailed((error as Error).message);
  }
}
