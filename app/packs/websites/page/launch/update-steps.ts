import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import type { Changes, PageChange } from '../../shared/website-routes.ts';
import { previewAddress } from '../builder/frame.ts';
import { timeOf } from '../builder/publish-tab.ts';
import { S } from '../builder/state.ts';
import { planCard } from './launch-steps.ts';
import { away, context, doneButtons, keepRow, kit, liveParts, mark } from './pieces.ts';
import { freeUrl, hostOf, type Walk } from './walk.ts';

function pageRows({ changed, added, removed }: Changes): Html[] {
  const one =
    (state: string) =>
    ({ path, title }: PageChange): Html =>
      html`<li>
        <b>${path === '/404.html' ? 'Page not found' : title || path}</b> <span class="muted">${state}</span>
        ${state !== 'taken off' && away(previewAddress(path.replace(/^\/|\/?(index\.html)?$/g, '')), 'See it ↗')}
      </li>`;
  return [...changed.map(one('changed')), ...added.map(one('new')), ...removed.map(one('taken off'))];
}

function changeList(changes: Changes & { autoPublish: boolean }): Html {
  const { count, files, autoPublish } = changes;
  return html`${kit().h2(context, `${counted(count, 'page')} not live yet`)}
    <ul class="ws-changes">${pageRows(changes)}</ul>
    ${files > 0 && html`<p>${counted(files, 'other file')} changed too (the look, the sitemap).</p>`}
    ${autoPublish && kit().help('Keep it up to date is on, so changes in your records go out on their own within 15 minutes. Publishing now sends everything at once.')}`;
}

function stepChanges(wiz: Walk): Html {
  const { changes } = wiz;
  if (!changes) return kit().card(context, html`<p role="status">Comparing with the live site…</p>`);
  const onward = kit().nav(context, wiz, 0, call('_wsWzStep', 2), 'Continue', '_wsWzStep');
  const again = html`<p class="hint">
    Adding your own domain, a new key, or forms?
    <button type="button" class="link" onclick="${call('_wsWizard', 'launch')}">Go through the setup again</button>.
  </p>`;
  const said = (content: Html, below: Html = onward): Html => html`${kit().card(context, content)}${below}${again}`;
  if ('error' in changes) return said(mark(false, changes.error || 'Could not compare with the live site.'));
  if (!changes.published || !changes.known)
    return said(mark(null, 'zovira keeps track of what changes from the next publish on. Publish to bring the live site up to date.'));
  if (!changes.count && !changes.files) {
    const buttons = html`<div class="row ws-nav">
      ${kit().btn(context, 'Back to the builder', call('_wsWizClose'), true)}${kit().btn(context, 'Publish anyway', call('_wsWzStep', 2))}
    </div>`;
    return said(mark(true, `Nothing has changed since ${timeOf(changes.lastAt)}. The live site matches.`), buttons);
  }
  return said(changeList(changes));
}

function stepPlan(wiz: Walk): Html {
  const { changes } = wiz;
  const count = changes && 'published' in changes && changes.published && changes.known ? changes.count : 0;
  const address = html`<b>${hostOf(S.site?.domain || S.site?.publish.lastUrl || freeUrl())}</b>`;
  return html`${planCard([
    count
      ? html`The <b>${count}</b> ${count === 1 ? 'page' : 'pages'} above go live at ${address}.`
      : html`The site is built again and goes live at ${address}.`,
    html`Only the files that changed are uploaded; the rest stay as they are.`,
    S.status?.forms.on ? html`The forms keep sending to zovira.` : html`Forms are still off; the site shows your email instead.`,
  ])}
  ${keepRow()} ${kit().nav(context, wiz, 1, call('_wsWzGo'), 'Publish changes', '_wsWzStep')}`;
}

export function updateView(wiz: Walk): Html {
  const lastAt = S.site?.publish.lastAt;
  const subtitle = `Live · published ${lastAt ? timeOf(lastAt) : ''}`;
  const steps = [stepChanges, stepPlan, () => kit().done(context, 'Your changes are live', liveParts(wiz), doneButtons())];
  return html`${kit().head('Publish your changes', subtitle, ['Changes', 'Plan', 'Done'], wiz.step, '_wsWzStep')}${steps[wiz.step - 1]?.(wiz)}`;
}
