import { call } from '../handlers.ts';
import { html, type Html } from '../html.ts';
import { avatar, badge, card, chip, facts, figure, icon, keyHint, logoTile, pill, stage } from '../kit.ts';
import type { PortraitSize } from '../kit/portrait.ts';

const logo =
  'data:image/svg+xml,' +
  encodeURIComponent(
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><path fill="#12505c" d="M0 0h40v40H0z"/><path fill="#fff" d="M20 27c-1-7-5-12-13-15 0 0 9-3 13 4 4-7 13-4 13-4-8 3-12 8-13 15z"/><path fill="none" stroke="#f2a07b" stroke-width="3" d="M8 30c4-2.600 8-2.600 12 0s8 2.600 12 0"/></svg>',
  );
const sizes: [PortraitSize, string][] = [
  [16, 'in small words'],
  [20, 'in 32 px rows'],
  [28, 'in 44 px rows'],
  [44, 'in the band'],
];
const colours: [name: string, meaning: string][] = [
  ['text', 'Names, values, headings'],
  ['muted', 'Details, labels, figures that support'],
  ['dim', 'Marks and lines you type on. Never words'],
  ['accent', 'The filled button, where you are, what is lit'],
  ['green', 'Done and won, as ticks and icons'],
  ['amber', 'Due in three days, at risk'],
  ['red', 'Late, failed, deletes'],
  ['surface', 'Bars, hover, bubbles'],
  ['surface2', 'The open row, pressed buttons'],
  ['surface3', 'Loading, tiles without a logo'],
];

/** A line of samples, as high as a row. */
export function line(...samples: Html[]): Html {
  return html`<div class="li samples">${samples}</div>`;
}

function type(): Html {
  const words = [
    html`<span class="title">Marsvik Seafood</span>`,
    html`<span class="lead">Truck and dock sensors</span>`,
    html`<span class="strong">Ridgeline Cold Storage</span>`,
    html`Docks 4 to 9 are wired`,
    html`<span class="sm muted">Opened by Dana, twice</span>`,
    figure('$104,760 Oct 22 MSV-0417'),
  ];
  return card({ title: 'Type', size: { columns: 3, cells: 4 }, body: words.map((sample) => line(sample)) });
}

function meanings(): Html {
  const swatch = (name: string): Html => html`<span class="swatch" style="background:var(--${name})"></span>`;
  const body = facts(colours.map(([name, meaning]) => [`--${name}`, html`${swatch(name)} <span class="muted">${meaning}</span>`]));
  return card({ title: 'Color carries meaning', size: { columns: 5, cells: 4 }, body });
}

function chips(): Html {
  const press = call('_kitTheme');
  const body = [
    line(
      chip({ label: 'Live', figure: 390, on: true, press }),
      chip({ label: 'Prospects', figure: 486, press }),
      chip({ label: 'Mine', icon: 'building', press }),
    ),
    line(
      pill('Opted out', 'red'),
      pill('Paused', 'amber'),
      pill('Customer', 'green'),
      pill('No longer there', 'muted'),
      pill('Call booked'),
    ),
    line(badge(2), badge(14, true), keyHint('⌘K'), icon('sparkle'), icon('sparkle', 's'), icon('sparkle', 'xs'), icon('logo')),
    line(stage('Qualified', 2), stage('Won', 5, 'won'), stage('At risk', 5, 'risk'), stage('Lost', 5, 'lost')),
  ];
  return card({ title: 'Chips, pills, counts, stages', size: { columns: 4, cells: 4 }, body });
}

function portraits(): Html[] {
  const people = ['Anouk Varga', 'Marek Brandt', 'Pete Weiss', 'Mina Corr', 'Olga Castell', 'Dana', 'ruth.solheim@example.com'];
  const tiles = sizes.map(
    ([size, where]) => html`${logoTile({ name: 'Marsvik Seafood', picture: logo, size })}<span class="sm muted">${where}</span>`,
  );
  const discs = sizes.map(([size, where]) => html`${avatar({ name: 'Anouk Varga', size })}<span class="sm muted">${where}</span>`);
  const broken = logoTile({ name: 'Halden Pharma', picture: 'data:image/png,broken' });
  return [
    card({
      title: 'Companies are tiles',
      size: { columns: 6, cells: 2 },
      body: [line(logoTile({ name: 'Willard Vaccines' }), broken, logoTile({ name: '' })), line(...tiles)],
    }),
    card({
      title: 'People are discs',
      size: { columns: 6, cells: 2 },
      body: [line(...people.map((name) => avatar({ name }))), line(...discs)],
    }),
  ];
}

export function marks(): Html[] {
  return [type(), meanings(), chips(), ...portraits()];
}
