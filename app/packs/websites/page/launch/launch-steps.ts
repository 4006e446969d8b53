import { call, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { consoleLinks } from '../../shared/firebase.ts';
import type { ConsoleLinks } from '../../shared/firebase.ts';
import type { Reason } from '../../shared/website-routes.ts';
import { S } from '../builder/state.ts';
import { away, context, doneButtons, keepRow, kit, liveParts, mark, typedField } from './pieces.ts';
import { freeEnding, freeUrl, hostOf, reachedAt, type Walk } from './walk.ts';

const nav = (wiz: Walk, back: number, next: number | ReturnType<typeof call> | '', label: string): Html =>
  kit().nav(context, wiz, back, typeof next === 'number' ? call('_wsWzStep', next) : next, label, '_wsWzStep');
const links = (): ConsoleLinks => S.status?.links ?? consoleLinks('');
/** What the service's own pages call things. */
const named = (words: string): Html => html`<b>${words}</b>`;

function newSiteStep(wiz: Walk): Html {
  const starters = S.cat?.starters ?? [];
  const tiles = starters.map(({ kind, label, desc }) => ({ k: kind, t: label, sub: desc, icon: 'monitor' as const }));
  return html`${kit().card(
    context,
    html`${kit().h2(context, 'Start from')}${kit().tiles(context, tiles, wiz.kind ?? starters[0]?.kind ?? 'simple', '_wsWzKind')}
      ${field({
        label: 'Its name',
        value: wiz.newName,
        over: true,
        hint: 'Every page, block and word can be changed after. Nothing goes online until the last step.',
        input: call('_wsWzNew', value),
        more: { placeholder: 'The name people know you by', title: 'your club, team or business' },
      })}`,
  )}
  ${nav(wiz, 0, call('_wsWzCreate'), 'Make my site')}`;
}

function stepSite(wiz: Walk): Html {
  const { site } = S;
  if (!site) return newSiteStep(wiz);
  const titles = site.pages.map(({ title }) => title);
  const listed = titles.slice(0, 6).join(', ') + (titles.length > 6 ? ', …' : '');
  return html`${kit().card(
    context,
    html`${kit().h2(context, 'What people will see first')}
      ${typedField({ label: 'Name', key: 'name', value: site.name, help: 'At the top of every page, and in search results.', placeholder: 'Your club, team or business' })}
      ${typedField({ label: 'One line about it', key: 'tagline', value: site.tagline, help: 'Under the name, and when someone shares a link to the site.', placeholder: 'What you do, in a sentence' })}
      ${typedField({ label: 'Email', key: 'email', value: site.contact.email, help: 'Shown where people look for how to reach you, and in place of the forms until they are on.', placeholder: 'hello@yourclub.org', type: 'email' })}
      ${typedField({ label: 'Phone', key: 'phone', value: site.contact.phone, help: 'Optional.', type: 'tel' })}
      ${kit().help(`Its ${counted(titles.length, 'page')} (${listed}), their words and photos are in the builder. Change them any time and publish again.`)}`,
  )}
  ${nav(wiz, 0, 2, 'Continue')}`;
}

/** What to do about a check of the hosting that failed. */
function fixFor(reason: Reason | undefined): Html | '' {
  const { firebase } = S.status ?? {};
  const { project, hosting, roles, hostingApi } = links();
  const inProject = project && ` in ${project}`;
  if (reason === 'no_site' || reason === 'site_name')
    return html`<p>${away(hosting, `Open Hosting${inProject}`)} and click ${named('Get started')} if you have not. If Hosting is already on, the site name is the part of its address before ${freeEnding}:</p>
      <div class="ws-name">${field({ label: 'Hosting site name', bare: true, value: S.site?.publish.firebaseSite, change: call('_wsWzSiteName', value), end: html`<span class="muted">${freeEnding}</span>` })}</div>`;
  if (reason === 'no_role')
    return html`<p>${away(roles, `Open IAM${inProject}`)}, find ${named((firebase?.hasKey && firebase.clientEmail) || 'zovira-publisher')}, click the pencil, ${named('Add another role')} → ${named('Firebase Hosting Admin')} → ${named('Save')}. Then check again.</p>`;
  if (reason === 'api_off')
    return html`<p>${away(hostingApi, 'Open the Firebase Hosting API')} and click ${named('Enable')}. Then check again.</p>`;
  return reason === 'bad_key' ? html`<p>Make a new key (step 3 above) and choose it again.</p>` : '';
}

function checkResult({ test, testing }: Walk): Html | '' {
  if (testing) return html`<p class="muted" role="status">Checking…</p>`;
  if (!test) return '';
  if (test.ok) return mark(true, html`Connected to ${named(hostOf(test.url))}.`);
  return html`${mark(false, test.error)}${fixFor('reason' in test ? test.reason : undefined)}`;
}

function stepFirebase(wiz: Walk): Html {
  const { site, status } = S;
  const { firebase, serviceAccounts, newServiceAccount } = links();
  const key = status?.firebase;
  const project = wiz.projectDraft ?? (site?.publish.project || status?.project || '');
  return html`${kit().card(
    context,
    html`${kit().h2(context, 'Your own place on the web')}
      <p>Your site lives in a Firebase project of your own. It is free for a site like this, and it stays yours.</p>
      <ol class="ws-steps">
        <li>${away(firebase, 'Open Firebase')} and click ${named('Create a project')}, or pick the one that you have. Type its ID here:
          ${field({ label: 'Project ID', bare: true, value: project, error: wiz.projectErr, change: call('_wsWzProject', value), more: { placeholder: 'your-site-1a2b3' } })}
        </li>
        <li>${away(links().hosting, 'Open Hosting')} in it and click ${named('Get started')}.</li>
        <li>${away(newServiceAccount, 'Make a service account')}: call it ${named('zovira-publisher')} and give it the role ${named('Firebase Hosting Admin')}. Then ${away(serviceAccounts, 'open it')}, and under ${named('Keys')} choose ${named('Add key')} → ${named('Create new key')} → ${named('JSON')}.</li>
        <li>Choose the file that was downloaded. ${button({ label: key?.hasKey ? 'Choose another key' : 'Choose the key file', small: true, kind: key?.hasKey ? 'line' : 'primary', press: call('_wsWzKey') })}
          ${key?.hasKey && kit().help(`The key of ${key.clientEmail} is here. It never leaves this computer.`)}
        </li>
      </ol>
      ${checkResult(wiz)}
      ${key?.hasKey && !wiz.testing && kit().btn(context, wiz.test ? 'Check again' : 'Check the connection', call('_wsWzTest'))}`,
  )}
  ${nav(wiz, 1, wiz.test?.ok ? 3 : '', 'Continue')}`;
}

function stepForms(wiz: Walk): Html {
  const { on = false, canMint = false } = S.status?.forms ?? {};
  const address = reachedAt();
  const until = canMint ? 'they are on' : 'then';
  const shown = address
    ? html`Until ${until}, your site shows ${named(address)} where the forms would be.`
    : html`Until ${until}, nothing stands where the forms would be: type your email in the first step.`;
  const content = on
    ? mark(
        true,
        'Forms are on. When someone joins, asks or writes from your site, it lands in zovira as a lead (checked every 30 minutes, or Leads → Pull now).',
      )
    : canMint
      ? html`${mark(null, html`Forms are off. ${shown}`)}${kit().btn(context, 'Turn on forms', call('_wsWzForms'), true)}
          ${kit().help('zovira makes a key for this install that your forms send with. What people send comes back to you, and to no one else.')}`
      : html`${mark(null, html`Forms need your email verified in zovira first (Settings). ${shown}`)}${kit().btn(context, 'Open Settings', call('_wsWzSettings'))}`;
  return html`${kit().card(context, html`${kit().h2(context, 'Where the forms go')}${content}`)}
  ${nav(wiz, 2, 4, on ? 'Continue' : 'Continue without forms')}`;
}

/** What a look at the user's own address came to. */
const addrMark = (addr: NonNullable<Walk['addr']>): Html =>
  mark(addr.ok ? true : 'words' in addr ? null : false, 'words' in addr ? addr.words : addr.error);

function ownDomain({ addr, addrBusy }: Walk): Html {
  const { hosting, project } = links();
  const domain = hostOf(S.site?.domain ?? '');
  const open = project
    ? away(hosting, html`Open ${named('Hosting')} in ${project}`)
    : away(hosting, html`Open ${named('Hosting')} in your Firebase project`);
  return html`${field({ label: 'Your domain', value: domain, over: true, change: call('_wsWzDomain', value), more: { placeholder: 'www.yourclub.org' } })}
    <ol class="ws-steps">
      <li>${open} and click ${named('Add custom domain')}. Type ${domain ? named(domain) : 'your domain'}.</li>
      <li>Firebase shows a ${named('TXT')} record, then ${named('A')} records. Add them where you bought the domain, in its DNS settings, and remove any other A or AAAA records for the same name.</li>
      <li>Records take a few hours to reach everyone (up to a day). Then Firebase makes the secure certificate. Meanwhile your site is live at ${hostOf(freeUrl()) || 'the free address'}.</li>
    </ol>
    ${kit().help('Tip: add both yourclub.org and www.yourclub.org in Firebase, and send one to the other.')}
    ${domain && html`<div class="row ws-nav">${button({ label: addrBusy ? 'Checking…' : 'Check the address', kind: 'line', disabled: Boolean(addrBusy), press: call('_wsWzAddr') })}</div>${addr && !addrBusy && addrMark(addr)}`}`;
}

function stepAddress(wiz: Walk): Html {
  const tiles = [
    { k: 'free', t: 'The free address, for now', sub: hostOf(freeUrl()) || `your-site${freeEnding}`, icon: 'link' as const },
    { k: 'own', t: 'My own domain', sub: 'Like yourclub.org', icon: 'monitor' as const },
  ];
  return html`${kit().card(
    context,
    html`${kit().h2(context, 'Where people find it')}${kit().tiles(context, tiles, wiz.choice, '_wsWzChoice')}
      ${wiz.choice === 'own' ? ownDomain(wiz) : kit().help('Your own domain can come any time: open this walkthrough again from the Website page.')}`,
  )}
  ${nav(wiz, 3, 5, 'Continue')}`;
}

export const planCard = (lines: readonly Html[]): Html =>
  kit().card(
    context,
    html`${kit().h2(context, 'Here’s what happens')}<ol class="ws-steps">${lines.map((line) => html`<li>${line}</li>`)}</ol>`,
  );

function stepPlan(wiz: Walk): Html {
  const { pages = [], posts = [], domain = '' } = S.site ?? {};
  const news = posts.length;
  const many = (count: number, one: string): Html => html`${named(String(count))} ${count === 1 ? one : `${one}s`}`;
  const address = reachedAt();
  return html`${planCard([
    html`zovira builds your ${many(pages.length, 'page')}${news > 0 && html` and ${many(news, 'news post')}`} from your records as they are now: schedules, events, listings and the rest.`,
    html`They go live at ${named(hostOf(freeUrl()))}${domain && html`, and at ${named(hostOf(domain))} once its records are in`}.`,
    S.status?.forms.on
      ? html`The forms on it send to zovira, and each one lands as a lead.`
      : address
        ? html`Forms are off, so the site shows ${named(address)} instead.`
        : html`Forms are off, and the site has no email to show instead.`,
    html`Next time, only what changed is uploaded.`,
  ])}
  ${keepRow()} ${nav(wiz, 4, call('_wsWzGo'), 'Put my site online')}`;
}

function stepDone(wiz: Walk): Html {
  const isCurrent = S.site?.publish.autoPublish === true;
  const parts = [
    ...liveParts(wiz),
    S.status?.forms.on
      ? { ok: true, text: 'Forms send to zovira; each one lands as a lead.' }
      : { ok: null, text: 'Forms are off; the site shows your email instead. Turn them on in the Publish tab.' },
    isCurrent
      ? { ok: true, text: 'Kept up to date: practices, races, events and listings follow on their own.' }
      : { ok: null, text: 'Not kept up to date: publish from the Website page when things change.' },
  ];
  return html`${kit().done(context, 'Your site is online', parts, doneButtons())}
    <p class="hint">To change it later: edit in the builder, then ${named('Publish changes')} at the top of the Website page.</p>`;
}

const steps = [stepSite, stepFirebase, stepForms, stepAddress, stepPlan, stepDone];

export function launchView(wiz: Walk): Html {
  const labels = ['Site', 'Firebase', 'Forms', 'Address', 'Plan', 'Done'];
  const subtitle = S.site ? S.site.name : 'About fifteen minutes, once';
  return html`${kit().head('Put your website online', subtitle, labels, wiz.step, '_wsWzStep')}${steps[wiz.step - 1]?.(wiz)}`;
}
