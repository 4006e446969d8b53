import { call, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { openFloat } from '#core/page/kit.ts';
import { isLight, lookInForce, savedLook } from './choice.ts';

const SWATCHES = ['#1f3a5f', '#14532d', '#7c2d12', '#581c87', '#831843', '#134e4a', '#3f3f46', '#0c4a6e'];
const anyColour = '#1f3a5f';

/** Stands on each record's band. */
export function bandLookButton(): Html {
  const own = {
    type: 'button',
    class: 'btn icon small band-look',
    title: 'Header colour',
    'aria-label': 'Header colour',
    onclick: call('_zvBandMenu', element),
  };
  return html`<button${attributes(own)}>◐</button>`;
}

function option(look: string, name: string, what: string, now: string): Html {
  const own = {
    type: 'button',
    class: look === now ? 'on' : undefined,
    'aria-pressed': String(look === now),
    onclick: call('_zvBandPick', look),
  };
  return html`<button${attributes(own)}><span class="two-lines">${name}<small>${what}</small></span></button>`;
}

function swatch(colour: string, now: string): Html {
  const own = {
    type: 'button',
    class: colour === now ? 'band-swatch on' : 'band-swatch',
    style: `background:${colour}`,
    title: colour,
    'aria-label': colour,
    'aria-pressed': String(colour === now),
    onclick: call('_zvBandPick', colour),
  };
  return html`<button${attributes(own)}></button>`;
}

/** Asks how the head of every record should look. */
export function _zvBandMenu(pressed: Element): void {
  const now = savedLook() === 'glass' ? 'glass' : lookInForce();
  const clear = isLight()
    ? 'On a dark theme: clear, the background shows through'
    : 'Clear: the background shows through, and it runs into the map';
  const own = {
    type: 'color',
    title: 'Any color',
    'aria-label': 'Any color',
    value: now.startsWith('#') ? now : anyColour,
    onchange: call('_zvBandPick', value),
  };
  const content = html`<h3>Header colour</h3>
    ${option('glass', 'Glass', clear, now)}${option('plain', 'Plain', 'No colour: dark type on the card', now)}${option('theme', 'Theme colour', 'The colour of your theme, white type', now)}
    <h3>Or your own</h3><div class="band-swatches">${SWATCHES.map((colour) => swatch(colour, now))}<input${attributes(own)} /></div>
    <p class="hint">Applies to every record header on this computer.</p>`;
  openFloat(pressed, { label: 'Header colour', content });
}

/** Takes a choice of the menu, and closes it. */
export function _zvBandPick(choice: string): void {
  document.querySelector('.band-swatches')?.closest<HTMLElement>('.pop')?.hidePopover();
  on._zvBandLook(choice.toLowerCase());
}
