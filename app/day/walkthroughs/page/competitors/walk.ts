/** Builds the profile of a competitor from what there is to read about it. */
import { ask } from '#core/page/ask.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, textArea } from '#core/page/kit.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { KnowledgeKey } from '#insight/competitors/shared/competitor.ts';
import { competitorSetup } from '#insight/competitors/shared/setup.ts';
import { _zvsWizFlow, type Flow, type Walkthrough } from '../flow.ts';
import { _zvsWizKit as kit } from '../kit.ts';
import { type CompetitorState as State, GROUPS, LABEL, labelsOf, nothingYet, oneLine, type PageToRead, type Which } from './state.ts';

function competitorCard({ type, id, name, filled, of, researchedDate, researchSources, docs, dealsFaced }: State['list'][number]): Html {
  const share = of ? Math.round((100 * filled) / of) : 0;
  const tone = share >= 70 ? 'good' : share >= 30 ? '' : 'thin';
  const researched = researchedDate
    ? `Researched ${researchedDate}${researchSources ? ` from ${researchSources}` : ''}`
    : 'Not researched yet';
  const line = [researched, docs > 0 && kit.plural(docs, 'document'), dealsFaced > 0 && `met in ${kit.plural(dealsFaced, 'deal')}`];
  return html`<button type="button" onclick="${call('_zvsCwPick', type, id)}"><b>${name} <span class="num muted">${filled} / ${of}</span></b>
    <progress${attributes({ class: tone, value: share, max: 100, 'aria-label': `${share} % filled` })}></progress>
    <small>${line.filter(Boolean).join(' · ')}</small></button>`;
}

function pickStep({ list, suggest, busy, busyText }: State): Html {
  const chips = suggest.map(({ name, from, n }) =>
    kit.chip(`+ ${name}`, call('_zvsCwAdd', name, ''), false, `From ${from.join(' and ')}${n > 1 ? ` · ${n} times` : ''}`),
  );
  return html`${busy && html`<p class="muted" role="status">${busyText || 'Working…'}</p>`}
    ${list.length ? html`<div class="wiz-tiles wide">${list.map(competitorCard)}</div>` : kit.help('No competitors yet — add the first one below.')}
    ${kit.lbl('Add a competitor')}
    <div data-enter>${field({ label: 'Name', bare: true, more: { id: 'zvsCwName', placeholder: 'Name' } })}
    ${field({
      label: 'Their website',
      bare: true,
      more: { id: 'zvsCwSite', 'data-enter': true, placeholder: 'Their website (optional)' },
      end: button({ label: 'Add', kind: 'primary', small: true, press: call('_zvsCwAdd') }),
    })}</div>
    ${chips.length > 0 && html`${kit.help('Named in your deals and notes, not on file yet:')}<div class="wiz-chips">${chips}</div>`}`;
}

function pageLine({ url, why, state, note }: PageToRead, at: number): Html {
  const read = button({ label: state === 'done' ? 'Read again' : 'Read it', small: true, kind: 'line', press: call('_zvsCwRead', at) });
  const tone = state === 'failed' ? 'soon' : 'muted';
  return html`<div class="wiz-line"><span class="cut">${why} · <span class="muted">${url}</span></span><span class="grow"></span>
    ${note && html`<span class="${tone} cut">${note}</span>`}${state === 'reading' ? html`<span class="muted" role="status">Reading…</span>` : read}</div>`;
}

function dealsBlock({ deals, pick, comp, dealsLinked }: State): Html {
  if (!deals) return kit.help('Looking through your deals…');
  const { candidates, alreadyLinked, note } = deals;
  const lines = candidates.map(({ id, name, company, outcome, stage }) => {
    const about = [company, outcome ?? stage].filter(Boolean).join(' · ');
    return html`<div class="wiz-line">${checkbox({ label: name || 'A deal', checked: pick.has(id), change: call('_zvsCwTick', 'pick', id) })}<span class="muted cut">${about}</span></div>`;
  });
  const link = button({ label: 'Link the ticked deals', small: true, kind: 'line', press: call('_zvsCwLinkDeals') });
  return html`${note && html`<p class="soon">${note}</p>`}
    ${alreadyLinked + dealsLinked > 0 && kit.help(`${kit.plural(alreadyLinked + dealsLinked, 'deal')} linked already.`)}
    ${lines}${candidates.length > 0 ? html`<p class="wiz-beside">${link}</p>` : !note && kit.help(`No other deal names ${comp?.name}.`)}`;
}

function gatherStep(state: State): Html {
  const { src, pages, files, uploaded, web, busy, busyText, comp } = state;
  if (busy || !src) return html`<p class="muted" role="status">${busyText || 'Working…'}</p>`;
  const own = src.yourFiles.map(
    ({ id, filename, ownerName }) =>
      html`<div class="wiz-line">${checkbox({ label: filename, checked: files.has(id), change: call('_zvsCwTick', 'files', id) })}<span class="muted cut">${ownerName}</span></div>`,
  );
  const upload = attributes({ type: 'file', class: 'unseen', multiple: true, onchange: call('_zvsCwUpload', element) });
  return html`<section class="wiz-block">${kit.lbl('Their public pages')}${pages.map(pageLine)}
      ${field({
        label: pages.length ? 'Their website' : 'Give their website to read it',
        value: src.competitor.website,
        more: { id: 'zvsCwSiteSet', 'data-enter': true, placeholder: 'example.com' },
        end: button({ label: 'Set', small: true, kind: 'line', press: call('_zvsCwSite') }),
      })}</section>
    <section class="wiz-block">${kit.lbl('Files')}
      ${src.docs.length > 0 && kit.help(`On file: ${src.docs.map(({ filename }) => filename).join(', ')}`)}
      <p><label class="btn line small">Upload files<input${upload} /></label></p>
      ${uploaded.map(({ name, state: how, note }) => html`<p class="${how === 'failed' ? 'soon' : 'muted'}">${name} · ${how === 'uploading' ? 'uploading…' : note || 'uploaded'}</p>`)}
      ${
        own.length > 0 &&
        html`${kit.help(`Your own files that mention ${comp?.name}:`)}${own}
        <p class="wiz-beside">${button({ label: 'Attach the ticked files', small: true, kind: 'line', press: call('_zvsCwAttach') })}</p>`
      }</section>
    <section class="wiz-block">${kit.lbl('Deals you met them in')}${dealsBlock(state)}</section>
    <section class="wiz-block">${checkbox({ label: 'Read the live web as well', checked: web, disabled: !src.web.can, change: call('_zvsCwSet', 'web', checked) })}
      ${!src.web.can && kit.help(src.web.why)}</section>`;
}

function resultBox({ filled, kept, sources, web, note }: NonNullable<State['research']>): Html {
  return html`<section class="wiz-block" role="status">
    <p><b>${kit.plural(filled.length, 'field')} filled</b>${filled.length > 0 && `: ${labelsOf(filled)}`}</p>
    ${kept.length > 0 && html`<p>${kit.plural(kept.length, 'field')} you had written kept as they were: ${labelsOf(kept)}</p>`}
    <p class="muted">From ${kit.plural(sources, 'source')}${web && ' and the web'}.</p>
    ${note && html`<p class="soon"><b>${note}</b></p>`}</section>`;
}

function buildStep({ src, deals, dealsLinked, web, overwrite, research, comp, busy }: State): Html {
  const linked = dealsLinked || deals?.alreadyLinked || 0;
  const reads = [
    `${kit.plural(src?.docs.length ?? 0, 'document')} on file`,
    src && src.notes > 0 && kit.plural(src.notes, 'note or call', 'notes and calls'),
    linked > 0 && kit.plural(linked, 'deal'),
    web && 'the web',
  ].filter(Boolean);
  const press = { press: call('_zvsCwBuild'), disabled: busy === true };
  return html`<p>It reads ${reads.join(', ')} and fills ${comp?.name}’s profile — positioning, pricing, strengths and gaps, the objections you’ll hear and how to answer them, questions that expose them, and why you win and lose (only from your real deals).</p>
    ${checkbox({ label: 'Rewrite fields that already have something in them', checked: overwrite, change: call('_zvsCwSet', 'overwrite', checked) })}
    ${kit.help('— otherwise what you wrote stays')}
    <p class="wiz-beside">${research ? button({ label: 'Build it again', kind: 'line', ...press }) : button({ label: 'Build the profile', kind: 'primary', ...press })}</p>
    ${research && resultBox(research)}`;
}

function profileField(state: State, key: KnowledgeKey): Html {
  const given = state.edits[key] ?? firstText(state.rec ?? {}, key);
  const label = given ? LABEL[key] : `${LABEL[key]} — nothing yet`;
  const options = { label, value: given, over: true, full: true, input: call('_zvsCwEdit', key, value), more: { id: `zvsCw_${key}` } };
  if (oneLine.has(key)) return field(options);
  return textArea({ ...options, rows: Math.min(6, Math.max(2, Math.ceil(given.length / 110))) });
}

function reviewStep(state: State): Html {
  const groups = GROUPS.map(
    ([title, fields]) => html`<section class="wiz-block">${kit.lbl(title)}${fields.map((key) => profileField(state, key))}</section>`,
  );
  return html`${kit.help('Everything is yours to change — edit any field and save.')}${groups}`;
}

export const flow: Flow<State> = _zvsWizFlow<State>({
  key: 'competitors',
  said: 'competitors',
  title: 'Build your competitive info',
  subtitle: ({ comp }) => comp?.name ?? '',
  onStep: '_zvsCompStep',
  async open() {
    const answer = await ask(competitorSetup, {});
    if (!answer.ok) return { ok: false, error: kit.err(answer, 'Your competitors could not be read.') };
    const { competitors: list, suggest, web: webInfo } = answer;
    return { ...nothingYet(), o: {}, list, suggest, webInfo, web: false, overwrite: false };
  },
  steps: [
    {
      label: 'Which competitor',
      needs: ({ comp }) => !comp && 'Pick a competitor, or add one.',
      draw: pickStep,
      forward: ({ comp }) => (comp ? { label: '', press: call('_zvsCompStep', 2) } : null),
    },
    { label: 'Gather', title: ({ comp }) => `Gather what there is on ${comp?.name ?? ''}`, draw: gatherStep },
    {
      label: 'Build',
      title: 'Build the profile',
      draw: buildStep,
      forward: ({ research, isAsked }) =>
        isAsked ? { label: research ? 'Review it' : 'Write it yourself', press: call('_zvsCompStep', 4) } : null,
    },
    {
      label: 'Review',
      title: ({ comp }) => `${comp?.name ?? ''}’s profile`,
      draw: reviewStep,
      forward: () => ({ label: 'Save and finish', press: call('_zvsCwSave', 5) }),
    },
  ],
  done: {
    title: ({ comp }) => `${comp?.name ?? ''} is set up`,
    buttons({ comp }) {
      const context = on._zvsWizCtx();
      return [
        kit.btn(context, `Open ${comp?.name ?? ''}`, call('_edGoRecordFor', comp?.type ?? '', comp?.id ?? '', ''), true),
        kit.btn(context, 'Another competitor', call('_zvsWizOpen', 'competitors')),
        kit.btn(context, 'Back to Start', call('_zvsHome')),
      ];
    },
  },
});

export const competitors: Walkthrough = {
  ...flow.walkthrough,
  async open(context, options: Partial<Which>) {
    await flow.walkthrough.open(context, options);
    if (options.type && options.id && !flow.mine()?.unread) await on._zvsCwPick(options.type, options.id);
  },
};
