import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, facts, figure, pill, progress, radio, row, sectionHead } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { TaskClass } from '../../shared/call.ts';
import { misfit, modelsFor, type Choice, type Machine } from '../../shared/machine.ts';
import type { MixState, Pull, Speed, TaskUse } from '../../shared/mix.ts';

export const choiceNames: Record<Choice, string> = { cloud: 'All cloud', hybrid: 'Hybrid', local: 'All local' };
const choiceNotes: Record<Choice, string> = {
  cloud: 'The best answers, and nothing to install.',
  hybrid: 'Background work runs here, free. Drafts, briefs and chat run in the cloud.',
  local: 'Nothing you ask leaves this computer. Long texts are cut to fit.',
};
const verdicts = {
  none: ['Better on the cloud', 'amber'],
  light: ['A small local model', 'text'],
  standard: ['A medium local model', 'green'],
  strong: ['A large local model', 'green'],
} as const;
const systems: Record<string, string> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };
const taskNames: Record<TaskClass, string> = {
  extract: 'Reading out details',
  classify: 'Sorting and scoring',
  summarize: 'Summaries',
  draft: 'Drafts',
  analyze: 'Analyses and reports',
  agent: 'Chat',
};
const ollamaDownload = 'https://ollama.com/download';

/** A speed test that runs, failed or has ended. */
export type Tested = Partial<Omit<Speed, 'wordsPerSecond'>> & { wordsPerSecond: number | '…'; say: string };
export interface Shown {
  state: MixState;
  choice: Choice;
  tested?: Tested;
  pull?: Pull;
}

function computer(machine: Machine): Html {
  const { platform, appleSilicon, cpuModel, cores, ramGB, freeDiskGB, verdict, say, notes } = machine;
  const chip = [cpuModel || (appleSilicon && 'Apple silicon'), counted(cores, 'core')].filter(Boolean).join(', ');
  return html`${facts([
    ['This computer', `${systems[platform] ?? platform}, ${chip}`],
    ['Memory', figure(`${ramGB} GB`)],
    ['Free on the disk', freeDiskGB === null ? 'Not known' : figure(`${freeDiskGB} GB`)],
    ['Fit for', pill(verdicts[verdict][0], verdicts[verdict][1])],
  ])}<p class="muted">${[say, ...notes].join(' ')}</p>`;
}

function choiceLine(machine: Machine, choice: Choice, picked: Choice): Html {
  const tick = radio({
    label: choiceNames[choice],
    name: 'aiMixChoice',
    value: choice,
    checked: choice === picked,
    change: call('_aiMixPick', choice),
  });
  const against = misfit(machine, choice);
  return html`<div class="mix-choice">
    <div class="row">${tick}${machine.recommend === choice && pill('Fits this computer', 'green')}</div>
    <p class="${against ? 'soon' : 'muted'}">${against || choiceNotes[choice]}</p>
  </div>`;
}

export function pullLine({ state, pct, status, error }: Pull): Html {
  return state === 'error'
    ? html`<span class="late">${error}</span>`
    : html`${progress('Download', pct / 100)}<span class="cut">${pct}% · ${status}</span>`;
}

function speedLines({ wordsPerSecond, feel, say, loadSeconds, totalSeconds, sample }: Tested): Html {
  const times = totalSeconds !== undefined && `, ${totalSeconds} s in all, ${loadSeconds} s of it loading the model`;
  const tone = feel && { good: 'strong', ok: 'soon', slow: 'late' }[feel];
  return html`<div class="mix-speed" role="status">
    <p><span class="num ${tone}">${wordsPerSecond}</span> words a second${times}. ${say}</p>
    ${sample && html`<p class="muted">“${sample}”</p>`}
  </div>`;
}

function localSteps({ state: { machine, ollama, models }, tested, pull }: Shown): Html {
  const needed = modelsFor(machine);
  const [model] = needed as [(typeof needed)[0]];
  const isHeld = (one: string): boolean => ollama.models.some(({ name }) => name === one);
  const others = ollama.models.flatMap(({ name }) => (needed.some((one) => one === name) ? [] : [name]));
  const done = pill('Done', 'green');
  const recheck = button({ label: 'Check again', small: true, press: call('_aiMixLoad') });
  const get = html`<a class="btn small" href="${ollamaDownload}" target="_blank" rel="noopener">Get Ollama</a>`;
  const notRunning = ollama.installed ? 'It is installed but not running: start it.' : 'The free program that runs a model here.';
  return html`${sectionHead({ title: 'Set up the local model' })}
    ${row({
      title: '1. Install Ollama',
      detail: ollama.running ? `Version ${ollama.version} is running.` : notRunning,
      actions: ollama.running ? done : html`${!ollama.installed && get}${recheck}`,
    })}
    ${needed.map((one) =>
      row({
        title: one === model ? `2. Download ${one}` : `Download ${one} too`,
        detail:
          one === model
            ? `${models[one].gb} GB, once.${others.length ? ` Ollama also holds ${others.join(', ')}.` : ''}`
            : `${models[one].gb} GB more: it sorts and reads, which is most of the work.`,
        actions: isHeld(one) ? done : button({ label: 'Download', small: true, disabled: !ollama.running, press: call('_aiMixPull', one) }),
      }),
    )}
    <div id="aiMixPull" aria-live="polite">${pull && pullLine(pull)}</div>
    ${row({
      title: '3. Test its speed',
      detail: 'One short question tells how it will feel.',
      actions: button({
        label: 'Test',
        small: true,
        disabled: !isHeld(model) || tested?.wordsPerSecond === '…',
        press: call('_aiMixTest', model),
      }),
    })}
    ${tested && speedLines(tested)} ${row({ title: '4. Apply', detail: 'Nothing changes until you do.' })}`;
}

function useLine({ task, requests, local, typicalTokens }: TaskUse): Html {
  return row({
    title: taskNames[task],
    figure: counted(requests, 'request'),
    detail: `About ${typicalTokens.toLocaleString()} tokens each`,
    detailFigure: local ? `${local.toLocaleString()} on this computer` : '',
  });
}

export function mixCard(shown: Shown): Html {
  const { state, choice } = shown;
  const choices = (Object.keys(choiceNames) as Choice[]).map((one) => choiceLine(state.machine, one, choice));
  return card({
    title: 'Where your AI runs',
    body: html`${computer(state.machine)}
      <div role="radiogroup" aria-label="Where your AI runs">${choices}</div>
      ${choice !== 'cloud' && html`<div>${localSteps(shown)}</div>`}
      <div class="acts">${button({ label: `Apply ${choiceNames[choice]}`, kind: 'line', press: call('_aiMixApply'), more: { id: 'aiMixApply' } })}</div>
      <div class="mix-use">
        ${sectionHead({ title: 'Your AI this month' })}${state.usage.length ? state.usage.map(useLine) : empty({ text: 'No request yet this month.' })}
      </div>`,
  });
}
