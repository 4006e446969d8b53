/** Makes and publishes the page of one company or person, step by step, with the page itself beside it. */
import { call, checked, event, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, radio, row, select, textArea } from '#core/page/kit.ts';
import { keyOf } from '../people.ts';
import { znHappens } from './happens.ts';
import { blocksHtml, logoField } from './page-blocks.ts';
import { readerChoices, znPvSend, znPvSoon } from './preview.ts';
import { type Options, stage, type ZnView } from './state.ts';

const steps = ['Who it’s for', 'The people', 'The page', 'Dates and access', 'Look', 'Here’s what happens', 'Done'];

function typed(
  label: string,
  key: 'title' | 'goalLabel' | 'privacy' | 'privacyUrl' | 'privacyLabel' | 'accent' | 'phone',
  o: Options,
  hint?: string,
): Html {
  return field({ label, value: o[key], hint, input: call('_zvsZn', key, value) });
}

function whoStep({ q, hits, ent, o, live, draftAt }: ZnView): Html {
  if (ent) {
    const told = live ? 'It has a live zone. What you change here changes that one.' : '';
    const draft = draftAt && html`<p class="hint">The full builder holds unpublished work on it, whose place this takes.</p>`;
    return html`${row({ title: ent.name, detail: told, actions: button({ label: 'Someone else', small: true, press: call('_zvsZnUnpick') }) })}${draft}${typed('Title', 'title', o)}`;
  }
  const found = hits?.map(({ entityType, id, name, sub, entityLabel }) =>
    row({ title: name, detail: [entityLabel, sub].filter(Boolean).join(' · '), press: call('_zvsZnPick', entityType, id, name) }),
  );
  return html`${field({ label: 'Company or person', type: 'search', value: q, input: call('_zvsZnFind', value), more: { id: 'zvsZnQ', placeholder: 'Type a name' } })}
    ${found && (found.length > 0 ? found : empty({ text: 'Nobody by that name.' }))}`;
}

function peopleStep({ pf, o, teamQ, teamHits }: ZnView): Html {
  const kit = on._zvsWizKit;
  const tick = (side: 'cons' | 'partners' | 'team', key: string, label: string, isOn: boolean): Html =>
    checkbox({ label, checked: isOn, change: call('_zvsZnTick', side, key, checked) });
  const words = (...parts: (string | undefined)[]): string => parts.filter(Boolean).join(' · ');
  const theirs = (pf?.contacts ?? []).map((one) => tick('cons', one.id, words(one.name, one.jobTitle, one.email), o.cons[one.id] === true));
  const ours = o.team.map((one) => tick('team', keyOf(one), words(one.name, one.role, one.email), one.on));
  const partners = (pf?.partnerRoster ?? []).map((one) => tick('partners', one.id, words(one.name, one.org), o.partners[one.id] === true));
  const hits = teamHits?.map((one, at) =>
    row({ title: one.name ?? '', detail: words(one.role, one.email), press: call('_zvsZnTeamAdd', at) }),
  );
  return html`${kit.lbl('Their side')}${theirs.length > 0 ? theirs : kit.help('No people are on file there.')}
    ${kit.lbl('Your side')}${ours}
    ${(pf?.orgRoster ?? []).length > 0 && field({ label: 'Add a colleague', type: 'search', value: teamQ, input: call('_zvsZnTeamFind', value), more: { id: 'zvsZnTQ' } })}
    ${hits && (hits.length > 0 ? hits : kit.help('Nobody in your organization matches.'))}
    ${textArea({ label: 'Others', rows: 2, value: o.extras, hint: 'One a line: name | role | email', input: call('_zvsZn', 'extras', value) })}
    ${partners.length > 0 && html`${kit.lbl('Partners')}${partners}`}`;
}

function pageStep(view: ZnView): Html {
  const choices = [{ value: '', label: 'Pick a template' }, ...view.tpls.map(({ id, name }) => ({ value: id, label: name }))];
  return html`${view.tpls.length > 0 && select({ label: 'Start from', choices, change: call('_zvsZnTpl', value) })}<div id="zvsZnBlocks">${blocksHtml(view)}</div>`;
}

function accessStep({ o }: ZnView): Html {
  const kit = on._zvsWizKit;
  const way = (mode: Options['pwMode'], label: string): Html =>
    radio({ label, name: 'zvsZnPw', value: mode || 'none', checked: o.pwMode === mode, change: call('_zvsZn', 'pwMode', mode, true) });
  const password = field({
    label: 'Password',
    value: o.password,
    input: call('_zvsZn', 'password', value),
    more: { autocomplete: 'new-password' },
  });
  return html`${kit.lbl('A day to count down to')}
    ${field({ label: 'Goal date', type: 'date', value: o.goalDate, change: call('_zvsZn', 'goalDate', value) })}${typed('What happens then', 'goalLabel', o)}
    ${textArea({ label: 'Agenda', rows: 3, value: o.agenda, hint: 'One a line: time | topic | who', input: call('_zvsZn', 'agenda', value) })}
    ${kit.lbl('Who opens it')}
    ${o.pwSet ? html`${way('keep', 'With the password that it has')}${way('clear', 'Anyone with the link')}` : way('', 'Anyone with the link')}
    ${way('new', 'With a new password')}${o.pwMode === 'new' && password}
    ${field({ label: 'The link ends on', type: 'date', value: o.expires, change: call('_zvsZn', 'expires', value) })}`;
}

function lookStep({ o }: ZnView): Html {
  const kit = on._zvsWizKit;
  return html`${logoField('logoMine', 'Your logo', o.logoMine)}${logoField('logoTheirs', 'Their logo', o.logoTheirs)}
    ${typed('Accent color', 'accent', o, 'Like #2b6cb0; empty for the usual one')}${typed('Your phone', 'phone', o)}
    ${kit.lbl('A privacy notice, where you need one')}${typed('Notice', 'privacy', o)}${typed('Link', 'privacyUrl', o)}${typed('Its label', 'privacyLabel', o)}`;
}

function doneCard({ result, pf, pf2, o, ent }: ZnView): Html {
  const [kit, at] = [on._zvsWizKit, stage()];
  const url = result?.url ?? '';
  const readers = Object.values(pf2?.room?.content?.viewers ?? {}).filter(({ kind }) => (kind ?? 'buyer') === 'buyer').length;
  const invited = Object.values((pf2 ?? pf)?.room?.inviteLog ?? {}).filter(({ at }) => at).length;
  const parts = [
    { ok: true, text: html`“${o.title.trim()}” is live: <a href="${url}" onclick="${call('_roomLookAt', url, event)}">${url}</a>` },
    ...(readers ? [{ ok: true, text: `${kit.plural(readers, 'person has', 'people have')} a link of their own.` }] : []),
    { ok: null, text: invited ? `${kit.plural(invited, 'person has', 'people have')} their invite.` : 'No invite went out yet.' },
  ];
  return kit.done(at, 'The zone is live', parts, [
    kit.btn(at, 'Choose who gets an invite', call('_zvsZnInvite'), true),
    kit.btn(at, `Open ${ent?.name}`, call('_zvsRec', ent?.type ?? '', ent?.id ?? '')),
    kit.btn(at, 'Back to Start', call('_zvsHome')),
  ]);
}

function previewHtml({ viewers, pvAs }: ZnView): Html {
  return html`${select({ label: 'As seen by', value: pvAs, choices: readerChoices(viewers), change: call('_zvsZnAs', value), more: { id: 'zvsZnAs' } })}
    <p id="zvsZnNote" class="hint" role="status"></p><iframe id="zvsZnPrev" title="Their page, as they will see it"></iframe>`;
}

const draws = [whoStep, peopleStep, pageStep, accessStep, lookStep];

on._zvsView<ZnView>('zn', {
  hasBox: () => false,
  draw(view) {
    const [kit, at] = [on._zvsWizKit, stage()];
    const { step, ent, live } = view;
    const head = kit.head(live ? 'Update a zone' : 'A new zone', ent?.name ?? '', steps, step, '_zvsZnStep');
    if (step === 7) return html`${head}${doneCard(view)}`;
    const draw = draws[step - 1];
    const body = draw ? draw(view) : kit.what(znHappens(view));
    const last = step === 6;
    const press = last ? call('_zvsZnGo') : call('_zvsZnStep', step + 1);
    const label = last ? (live ? 'Update the page' : 'Publish the zone') : 'Continue';
    const full = ent && at.go(button({ label: 'Go on in the full builder', small: true, press: call('_zvsZnFull') }));
    const card = kit.card(
      at,
      html`${kit.h2(at, steps[step - 1]!)}${body}${kit.nav(at, view, step - 1, press, label, '_zvsZnStep')}${full}`,
    );
    return ent ? at.besides(head, card, previewHtml(view)) : html`${head}${card}`;
  },
  after(view) {
    if (!view.ent || view.step === 7) return;
    znPvSend(view);
    znPvSoon(true);
  },
});
