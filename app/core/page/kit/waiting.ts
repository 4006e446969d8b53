import { attributes, type Call, html, type Html } from '../html.ts';
import { button } from './button.ts';

/** One sentence where the first row would stand, and the one way on. */
export function empty({ text, action, alert }: { text: string | Html; action?: Html; alert?: boolean }): Html {
  return html`<div${attributes({ class: 'empty', role: alert && 'alert' })}>${text}<span class="grow"></span>${action}</div>`;
}

/** The way on where something could not be read. Should the server have been gone, it is pressed by itself once that is back. */
export function tryAgain(press: Call): Html {
  return button({ label: 'Try again', small: true, press, more: { 'data-again': '' } });
}

/** A bar where a word will stand, as wide as a part of its line. */
export function skeleton(percent: number): Html {
  return html`<span class="skel" style="--n:${percent}%"></span>`;
}

/** The rows that are on their way, at their own size, so that nothing moves when they arrive; `marks` stand before them. */
export function waitingRows({ title, rows, marks = true }: { title?: string; rows: number; marks?: boolean }): Html {
  const widths = [48, 62, 40, 55, 36];
  const one = (at: number): Html => {
    const width = widths[at % widths.length] ?? 50;
    return html`<div class="li">${marks && html`<span class="face waiting"></span>`}<span class="two"><span>${skeleton(width)}</span><span>${skeleton(Math.round(width * 0.62))}</span></span></div>`;
  };
  return html`<div role="status" aria-busy="true">
    ${title && html`<div class="waiting-title">${title}</div>`}${Array.from({ length: rows }, (_, at) => one(at))}
  </div>`;
}

/** How much of a job is done, from 0 to 1; without a share it only says that the job runs. */
export function progress(label: string, share?: number): Html {
  const percent = share === undefined ? undefined : Math.round(Math.min(1, Math.max(0, share)) * 100);
  const own = {
    class: 'track',
    role: 'progressbar',
    'aria-label': label,
    'aria-valuenow': percent,
    'aria-valuemin': 0,
    'aria-valuemax': 100,
  };
  return html`<span${attributes(own)}><i style="width:${percent ?? 100}%"></i></span>`;
}
