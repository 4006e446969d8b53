import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, progress } from '#core/page/kit.ts';

/** A long run over many records, as the user sees it and can stop it. */
export interface Run {
  /** The user pressed Stop. */
  stopped: boolean;
  step(position: number, name: string): void;
  /** Whether an error must end the run, for it would come back with every record. */
  fatal(error: string | undefined): boolean;
  end(summary: string): void;
}

let running: Run | undefined;

function draw(text: string, share: number): void {
  if (!document.getElementById('zvBulkBar'))
    document.body.insertAdjacentHTML('beforeend', '<div id="zvBulkBar" class="imp" role="status"></div>');
  const bar = document.getElementById('zvBulkBar');
  if (bar)
    bar.innerHTML =
      html`<span class="row"><span class="cut grow">${text}</span>${button({ label: 'Stop', small: true, press: call('_zvBulkStop') })}</span>${progress(text, share)}`.text;
}

export const _zvBulk = {
  begin(label: string, total: number): Run {
    const run: Run = {
      stopped: false,
      step: (position, name) => draw(`${label} ${position} of ${total}${name && `: ${name}`}`, (position - 1) / total),
      fatal: (error = '') => /\b(401|403|429)\b|\bkey\b|quota|at its limit/i.test(error),
      end() {
        if (running !== run) return;
        running = undefined;
        document.getElementById('zvBulkBar')?.remove();
      },
    };
    running = run;
    draw(label, 0);
    return run;
  },
};

export function _zvBulkStop(): void {
  if (running) running.stopped = true;
  const stop = document.querySelector<HTMLButtonElement>('#zvBulkBar button');
  if (stop) Object.assign(stop, { textContent: 'Stopping…', disabled: true });
}
