/** What a zone's series is about, to whom and how it goes: asked before it is written, and again to change it. */
import { ask } from '#core/page/ask.ts';
import { isDoubleClick } from '#core/page/double-click.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, sectionHead, select } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { startCampaign, type Setup } from '../shared/campaign.ts';
import { byId, draw, drawAnswer, mayLeave, note, state } from './state.ts';

const typedOne = '__typed';

export function setupBody(setup: Setup): Html {
  const { title, theirCompany, products, productId, industry, mode, via, lenses, steps, people, sections, campaign } = setup;
  const isTypedProduct = campaign ? !campaign.productId && campaign.productName !== '' : !productId;
  const chosen = isTypedProduct ? typedOne : productId;
  const product = select({
    label: 'Product',
    value: chosen,
    choices: [...products.map(({ id, name }) => ({ value: id, label: name })), { value: typedOne, label: 'Another one…' }],
    more: { id: 'zvZcProd', onchange: call('_zvZoneCampProduct') },
  });
  const person = ({ ref, name, role, email, lens, on: isOn }: Setup['people'][number]): Html =>
    html`<div class="zc-person">${checkbox({ label: name || email, checked: isOn, value: ref, name: 'zvZcWho', change: call('_zvZoneCampDisarm'), more: { class: 'chk zvZcWho' } })}
      <span class="grow muted cut">${role || email}</span>${select({
        label: `What ${name || email} cares about`,
        bare: true,
        value: lens,
        choices: lenses.map(({ key, label }) => ({ value: key, label })),
        more: { class: 'zvZcLens', 'data-ref': ref },
      })}</div>`;
  return html`<p class="hint">${title}${phrase(' · ', theirCompany !== title && theirCompany)}. Five emails over two weeks, written from what is on the zone and shaped for each person.</p>
    <div class="zc-sides"><div>
      ${sectionHead({ title: 'Who gets it', count: people.length })}
      ${people.length ? people.map(person) : empty({ text: 'Nobody on this zone has an email address. Add people to the zone first.' })}
      ${sectionHead({ title: 'What it is about' })}${product}
      ${field({ label: 'Its name', value: isTypedProduct ? (campaign?.productName ?? '') : '', more: { id: 'zvZcProdName', maxlength: 80, placeholder: 'What you offer them' } })}
      ${field({ label: 'Their industry', value: industry, more: { id: 'zvZcInd', maxlength: 80 } })}
      ${sectionHead({ title: 'How it goes out' })}
      ${select({
        label: 'Before it goes',
        value: mode,
        choices: [
          { value: 'approve', label: 'I read each email first' },
          { value: 'auto', label: 'Send automatically' },
        ],
        more: { id: 'zvZcMode', onchange: call('_zvZoneCampDisarm') },
      })}
      ${select({
        label: 'From',
        value: via,
        choices: [
          { value: 'own', label: 'My own mailbox' },
          { value: 'relay', label: 'zovira’s mail relay, also while the app is shut' },
        ],
        more: { id: 'zvZcVia' },
      })}
    </div><aside>
      ${sectionHead({ title: 'The series' })}<ol class="zc-plan">${steps.map(({ name, day }) => html`<li><span class="num muted">Day ${day + 1}</span>${name}</li>`)}</ol>
      ${sectionHead({ title: 'Written from', count: sections.length })}
      ${sections.length ? html`<ul class="zc-plan">${sections.map((section) => html`<li class="cut">${section.title}</li>`)}</ul>` : empty({ text: 'The zone has no sections yet.' })}
    </aside></div>`;
}

export function setupActions({ people, campaign }: Setup): Html {
  return html`<span id="zvZcNote" class="grow hint" role="status"></span>
    ${campaign && button({ label: 'Back', press: call('_zvZoneCampChange', false) })}
    ${button({ label: 'Build the series', kind: 'primary', disabled: !people.length, press: call('_zvZoneCampStart'), more: { id: 'zvZcGo' } })}`;
}

/** The name counts only for a product that is none of the list. */
export function _zvZoneCampProduct(): void {
  const name = byId('zvZcProdName');
  const line = name?.closest<HTMLElement>('.field');
  if (line) line.hidden = byId<HTMLSelectElement>('zvZcProd')?.value !== typedOne;
}

export function _zvZoneCampDisarm(): void {
  if (!state.armed) return;
  state.armed = false;
  note('');
  byId('zvZcGo')?.replaceChildren('Build the series');
}

export async function _zvZoneCampStart(): Promise<void> {
  const [go, { setup, id }] = [byId<HTMLButtonElement>('zvZcGo'), state];
  if (state.busy || !setup || !go) return;
  const mode = byId<HTMLSelectElement>('zvZcMode')?.value || 'approve';
  const refs = [...document.querySelectorAll<HTMLInputElement>('.zvZcWho:checked')].map(({ value }) => value);
  if (!refs.length) return note('Tick at least one person.');
  if (mode === 'auto' && (!state.armed || isDoubleClick())) {
    state.armed = true;
    go.replaceChildren('Yes, send automatically');
    return note(
      html`<b class="soon">Automatic:</b> the first email goes to ${counted(refs.length, 'person', 'people')} within minutes, with no review. Press again to confirm.`,
    );
  }
  const lenses = [...document.querySelectorAll<HTMLSelectElement>('select.zvZcLens')];
  const product = byId<HTMLSelectElement>('zvZcProd')?.value ?? '';
  const isOwnName = product === typedOne;
  const sent = {
    id,
    mode,
    via: byId<HTMLSelectElement>('zvZcVia')?.value || 'own',
    refs,
    lens: Object.fromEntries(lenses.map((box) => [box.dataset['ref'] ?? '', box.value])),
    industry: byId('zvZcInd')?.value.trim() ?? '',
    productId: isOwnName ? '' : product,
    productName: isOwnName ? (byId('zvZcProdName')?.value.trim() ?? '') : '',
  };
  state.busy = true;
  go.disabled = true;
  go.replaceChildren('Writing the emails...');
  note('Summarising each section of the zone and writing five emails per person. About a minute.');
  const answer = await ask(startCampaign, sent).catch((error: Error) => ({ ok: false as const, error: error.message }));
  if (state.id !== id) return;
  state.busy = false;
  if (!answer.ok) {
    go.disabled = false;
    go.replaceChildren('Build the series');
    state.armed = false;
    return note(answer.error || 'Could not build it.');
  }
  Object.assign(state, { armed: false, changing: false });
  // The window may have been opened anew since.
  if (state.setup) state.setup.campaign = answer.campaign;
  if (answer.skipped.length)
    on.showToast({ kind: 'info', title: 'Left out', msg: answer.skipped.map(({ name, why }) => `${name}: ${why}`).join('; ') });
  drawAnswer();
}

export async function _zvZoneCampChange(isChanging: boolean): Promise<void> {
  if (!(await mayLeave())) return;
  Object.assign(state, { changing: isChanging, armed: false });
  draw();
}
