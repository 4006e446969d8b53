import { call, event } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { keyHint } from '#core/page/kit/marks.ts';
import { refill } from '../palette/cache.ts';
import { execCmd } from './execute.ts';
import { followMention, hideCmdMentions, mentionKey } from './mentions.ts';
import { closeCmdBar } from './open-bar.ts';
import { showLines } from './results.ts';

/** What a command looks like, shown while its first words are typed. */
const hints: [prefix: string, hint: string][] = [
  ['add contact', 'add contact First Last name@example.com at Company'],
  ['add company', 'add company Name example.com'],
  ['add opp', 'add opp Name $amount at Company'],
  ['note', 'note @Name your note text'],
  ['activity', 'activity @Name call|meeting Subject'],
  ['enroll', 'enroll @Name in sequence-name'],
  ['send', 'send @Name template-path'],
  ['show', 'show ops in Stage | show contacts in State'],
  ['find', 'find search term'],
];
/** Who has typed this much knows the command. */
const longestHinted = 20;

export function openCommandBar(text = ''): void {
  if (document.getElementById('cmdInput')) return document.getElementById('cmdInput')?.focus();
  const bar = document.createElement('dialog');
  bar.id = 'cmdBar';
  bar.className = 'cmdk-over';
  bar.ariaLabel = 'Command';
  const field = {
    id: 'cmdInput',
    type: 'text',
    class: 'grow',
    value: text,
    autocomplete: 'off',
    spellcheck: 'false',
    autofocus: true,
    placeholder: 'Type a command…',
    'aria-label': 'Command',
    role: 'combobox',
    'aria-controls': 'cmdMentionList',
    'aria-expanded': 'true',
    oninput: call('cmdInputChanged'),
    onkeydown: call('cmdInputKeydown', event),
  };
  bar.innerHTML = html`<div class="cmdk"><label>${icon('right')}<input${attributes(field)} />${keyHint('esc')}</label>
    <div id="cmdMentionList" role="listbox" aria-label="Records" hidden></div><div id="cmdResults"></div></div>`.text;
  bar.addEventListener('click', (press) => press.target === bar && closeCmdBar());
  bar.addEventListener('close', () => {
    hideCmdMentions();
    bar.remove();
  });
  document.body.append(bar);
  bar.showModal();
  document.querySelector<HTMLInputElement>('#cmdInput')?.setSelectionRange(text.length, text.length);
  showLines(hints.map(([, hint]) => hint));
  void refill();
}

export function cmdInputKeydown(press: KeyboardEvent): void {
  if (mentionKey(press.key)) return press.preventDefault();
  if (press.key === 'Enter') {
    // A command may close the bar: the key would then press the button that gets the focus back.
    press.preventDefault();
    void execCmd();
  }
  if (press.key === 'Escape') closeCmdBar();
}

export function cmdInputChanged(): void {
  const typed = document.querySelector<HTMLInputElement>('#cmdInput')?.value ?? '';
  const start = typed.toLowerCase().trim();
  const matching = hints.filter(([prefix]) => prefix.startsWith(start) || start.startsWith(prefix));
  if (start && !start.includes('@') && start.length < longestHinted && matching.length) showLines(matching.map(([, hint]) => hint));
  followMention(typed);
}
