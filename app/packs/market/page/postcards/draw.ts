import { call, checked, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, type Choice, empty, field, row, sectionHead, select, textArea, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { AudienceSummary, Mailing, MailerOptions, MailerPreview } from '../../shared/postcard.ts';
import { _mlrState as S, type EditedMailing } from './state.ts';

const kinds: Choice[] = [
  { value: 'market', label: 'What homes sold for' },
  { value: 'just_listed', label: 'Just listed' },
  { value: 'just_sold', label: 'Just sold' },
];
const owners: Choice[] = [
  { value: 'everyone', label: 'Every owner' },
  { value: 'live-there', label: 'Owners who live there' },
  { value: 'away', label: 'Owners who live elsewhere' },
];

type Picked = 'kind' | 'listingId' | 'mode' | 'key' | 'source' | 'feet' | 'who';
const pick = (label: string, key: Picked, choices: Choice[], spec: EditedMailing, hint?: string): Html =>
  select({ label, value: String(spec[key]), choices, hint, change: call('_mlrSet', key, value), more: { id: `mlr_${key}` } });
const tick = (label: string, key: 'homesOnly' | 'skipCompanies' | 'orResident' | 'addressed', spec: EditedMailing): Html =>
  checkbox({ label, checked: spec[key], change: call('_mlrSet', key, checked, false), more: { id: `mlr_${key}` } });

function reachHtml(spec: EditedMailing, { areas, sources, feet }: MailerOptions): Html {
  const { kind, mode, zip } = spec;
  const isMarket = kind === 'market';
  const modes = [
    { value: 'area', label: 'An area of your patch' },
    { value: 'zip', label: 'A zip' },
    ...(isMarket ? [] : [{ value: 'around', label: 'The homes around it' }]),
  ];
  const source = mode === 'area' ? areas.find(({ key }) => key === spec.key)?.source : mode === 'zip' ? spec.source : '';
  const ownerOnly = sources.some(({ id, ownerOnly: isOnly }) => id === source && isOnly);
  const named = (label: string, canMarket: boolean): string => (isMarket && !canMarket ? `${label} (its sales are not known)` : label);
  const capital = (label: string): string => label.charAt(0).toUpperCase() + label.slice(1);
  return html`${pick('Goes to', 'mode', modes, spec)}
    ${
      mode === 'area' &&
      pick(
        'Area',
        'key',
        areas.map(({ key, label, canMarket }) => ({ value: key, label: named(capital(label), canMarket) })),
        spec,
      )
    }
    ${
      mode === 'zip' &&
      html`${pick(
        'County',
        'source',
        sources.map(({ id, name, canMarket }) => ({ value: id, label: named(name, canMarket) })),
        spec,
      )}
      ${field({ label: 'Zip', value: zip, change: call('_mlrSet', 'zip', value, false), more: { id: 'mlr_zip', inputmode: 'numeric', maxlength: 5 } })}`
    }
    ${
      mode === 'around' &&
      pick(
        'Within',
        'feet',
        feet.map((one) => ({ value: String(one.feet), label: one.words })),
        spec,
      )
    }
    ${pick('Owners', 'who', owners, spec, ownerOnly ? 'This county does not say which owners live in their homes.' : undefined)}`;
}

function formHtml(spec: EditedMailing, options: MailerOptions): Html {
  const { listings } = options;
  const words = (key: 'headline' | 'message' | 'license'): object => ({ value: spec[key], change: call('_mlrSet', key, value, false) });
  const homes = listings.map(({ id, label, status }) => ({ value: id, label: status ? `${label} · ${status}` : label }));
  return html`${pick('Card', 'kind', kinds, spec)}
    ${spec.kind !== 'market' && (homes.length ? pick('Home', 'listingId', homes, spec) : html`<p class="hint">You have no listing that a card could advertise.</p>`)}
    ${reachHtml(spec, options)}
    <div class="card-ticks">${tick('Homes only', 'homesOnly', spec)}${tick('Leave companies out', 'skipCompanies', spec)}
      ${tick('Add “or current resident”', 'orResident', spec)}${tick('Print each address on its card', 'addressed', spec)}</div>
    ${field({ label: 'Heading', ...words('headline'), more: { id: 'mlr_headline', maxlength: 80 } })}
    ${textArea({ label: 'Words', rows: 7, ...words('message'), more: { id: 'mlr_message', maxlength: 600 } })}
    ${field({ label: 'License line', ...words('license'), more: { id: 'mlr_license', maxlength: 160 } })}
    <div class="card-foot">${agentLine(options)}<span class="grow"></span>${button({ label: S.building ? 'Making the files…' : 'Make the files', kind: 'primary', disabled: S.building, press: call('_mlrBuild', element), more: { id: 'mlrGo' } })}</div>
    <div id="mlrRecent">${recentHtml(options.recent)}</div>`;
}

function agentLine({ agent }: MailerOptions): Html {
  const says = [agent.name, agent.firm, agent.phone || agent.email].filter(Boolean).join(' · ');
  return html`<span class="muted sm">${agent.name ? `From ${says}${agent.photo ? '' : ' · no photo yet'}` : 'The card has no name yet: add yours in Settings.'}</span>`;
}

const kindWords: { [kind: string]: string } = { market: 'Market update', just_listed: 'Just listed', just_sold: 'Just sold' };
export function recentHtml(recent: readonly Mailing[]): Html {
  const one = ({ id, kind, label, cards, at }: Mailing): Html =>
    row({
      title: [kindWords[kind], label].filter(Boolean).join(' · '),
      detail: [counted(cards, 'card'), nearDay(at)].filter(Boolean).join(' · '),
      actions: button({ label: 'Show the files', small: true, press: call('_mlrReveal', id) }),
    });
  return recent.length ? html`${sectionHead({ title: 'Made lately', count: recent.length })}${recent.map(one)}` : html``;
}

const leftWords: readonly [keyof AudienceSummary['left'], string][] = [
  ['filtered', 'by your choice'],
  ['public', 'of the public'],
  ['unnamed', 'without an owner’s name'],
  ['incomplete', 'without a whole address'],
  ['abroad', 'with owners abroad'],
];

/** What a preview tells beside the card itself. */
function reachedHtml({ audience, content }: MailerPreview, spec: EditedMailing, { readMax, addressedMax }: MailerOptions): Html {
  const left = leftWords.flatMap(([key, words]) => (audience.left[key] ? `${audience.left[key].toLocaleString('en-US')} ${words}` : []));
  const isListing = content.kind !== 'market';
  const cautions = [
    spec.addressed &&
      audience.cards > addressedMax &&
      `Cards can carry ${addressedMax.toLocaleString('en-US')} addresses at most. Leave them off: the shop prints them from the list.`,
    audience.more &&
      `More homes stand there than the ${readMax.toLocaleString('en-US')} that one mailing reads. A smaller area reaches everyone.`,
    content.kind === 'just_sold' &&
      !/sold|closed/i.test(content.status) &&
      `The listing is ${content.status.toLowerCase() || 'not marked as sold'}, not sold.`,
    isListing && !content.priceKnown && 'No price is on file, so the card shows none.',
    isListing && !content.hasPhoto && 'The home has no photo yet, so the card shows a plain color.',
  ].filter((one): one is string => typeof one === 'string');
  return html`<p class="card-reach"><b>${audience.words}</b></p>
    ${left.length > 0 && html`<p class="hint">Homes left out: ${left.join(', ')}.</p>`}
    ${cautions.map((one) => html`<p class="says soon">${one}</p>`)}`;
}

/** What was made just now. */
export function madeHtml(): Html {
  if (!S.built) return html``;
  const { cards, id } = S.built.mailer;
  return html`<p class="says ok" role="status">${counted(cards, 'card')} made. ${button({ label: 'Show the files', small: true, press: call('_mlrReveal', id) })}</p>`;
}

export function sideHtml(): Html {
  const { opts, spec, prev, busy, err, note } = S;
  if (!opts || !spec) return html``;
  const made = html`<div id="mlrMade">${madeHtml()}</div>`;
  if (note) return html`${made}${empty({ text: note })}`;
  if (err) return html`${made}${empty({ text: err, action: tryAgain(call('_mlrPreview')), alert: true })}`;
  if (!prev) return html`${made}${busy === 'preview' && waitingRows({ title: 'Drawing the card…', rows: 3, marks: false })}`;
  const isOld = busy === 'preview';
  return html`${made}<div class="${isOld ? 'card-shown old' : 'card-shown'}" aria-busy="${String(isOld)}">${reachedHtml(prev, spec, opts)}
    <div class="card-paper"><iframe title="The postcard" sandbox="" srcdoc="${prev.html}"></iframe></div></div>`;
}

export function windowHtml(): Html {
  const { opts, spec, err } = S;
  if (!opts && err) return empty({ text: err, action: tryAgain(call('_mlrAgain')), alert: true });
  if (!opts || !spec) return waitingRows({ title: 'Reading what can be mailed…', rows: 5, marks: false });
  if (!opts.sources.length) {
    const action = button({ label: 'Watch a county', kind: 'primary', press: call('_reCtyOpen') });
    return empty({ text: 'A county’s roll says who owns the homes that a card goes to. Watch yours first.', action });
  }
  return html`<div class="card-window"><div>${formHtml(spec, opts)}</div><div id="mlrSide">${sideHtml()}</div></div>`;
}
