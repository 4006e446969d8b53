// The card that shows while something is done to a zone that takes seconds.
import { call, element } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, progress, topmost } from '#core/page/kit.ts';

export type Stage = [afterMs: number, message: string, percent: number];
export interface Progress {
  /** Each stage's delay counts from now. */
  stages(stages: Stage[]): void;
  done(message: string): void;
  fail(message: string): void;
}

const id = 'zvProgress';
const shownWhenDoneMs = 2500;

/** The footer's mark, without what belongs to the footer. */
function markOfProduct(): Element | undefined {
  const mark = document.getElementById('zoviraLogo')?.cloneNode(true) as Element | undefined;
  for (const name of ['id', 'onclick', 'style']) mark?.removeAttribute(name);
  for (const inner of mark?.querySelectorAll('[id]') ?? []) inner.removeAttribute('id');
  return mark;
}

function close(): void {
  document.getElementById(id)?.remove();
}

function open({ title, msg }: { title: string; msg: string }): Progress {
  close();
  const card = Object.assign(document.createElement('div'), {
    id,
    className: 'zone-progress',
    popover: 'manual',
    role: 'status',
    ariaLive: 'polite',
  });
  card.innerHTML = html`<div class="row"><span class="zone-progress-mark" aria-hidden="true"><span class="pulse"></span></span>
      <span><b>zovira</b><br /><span class="sm muted">Quorvel.</span></span></div>
    <h2 class="strong">${title}</h2><p>${msg}</p>${progress(title, 0.15)}
    <div class="row sm muted"><span class="grow" data-state>Working</span><time class="num" aria-hidden="true">0 s</time></div>
    <ul class="sm muted"></ul><footer>${button({ label: 'Close', kind: 'line', press: call('_zvProgressClose', element) })}</footer>`.text;
  const part = (selector: string): HTMLElement => card.querySelector(selector)!;
  const mark = markOfProduct();
  if (mark) part('.zone-progress-mark').replaceChildren(mark);
  topmost().append(card);
  card.showPopover();

  const began = Date.now();
  const timers = [setInterval(() => part('time').replaceChildren(`${Math.round((Date.now() - began) / 1000)} s`), 1000)];
  function step(message: string, percent: number): void {
    part('ul').append(Object.assign(document.createElement('li'), { textContent: part('p').textContent }));
    part('p').textContent = message;
    part('.track').ariaValueNow = String(percent);
    part('.track i').style.width = `${percent}%`;
  }
  function end(outcome: 'Done' | 'Failed', message: string): void {
    timers.forEach(clearTimeout);
    step(message, 100);
    card.dataset['outcome'] = part('[data-state]').textContent = outcome;
    if (outcome === 'Done') setTimeout(() => card.remove(), shownWhenDoneMs);
  }
  return {
    stages: (stages) => timers.push(...stages.map(([afterMs, message, percent]) => setTimeout(() => step(message, percent), afterMs))),
    done: (message) => end('Done', message),
    fail: (message) => end('Failed', message),
  };
}

export const zvProgress: { open: typeof open; stages(handle: Progress, stages: Stage[]): void; close(): void } = {
  open,
  stages: (handle, stages) => handle.stages(stages),
  close,
};

export function _zvProgressClose(inside: Element): void {
  inside.closest('.zone-progress')?.remove();
}
