import { ask } from '#core/page/ask.ts';
import { say } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, row } from '#core/page/kit.ts';
import { rotateKey, type Rotatable } from '../shared/key-rotation.ts';

const status = 'keysCardMsg';

const keys: { readonly [Key in Rotatable]: { name: string; what: string; cost: string } } = {
  share: {
    name: 'Sharing key',
    what: 'Only this key opens what colleagues share with you.',
    cost: 'Who shared with you before is told that your key changed, and seals with the old one until they accept the new. Both open here.',
  },
  track: {
    name: 'Click-signing key',
    what: 'It signs the links in your tracked emails.',
    cost: 'Links in emails that you sent before open a page first that shows where they lead.',
  },
};

async function _keyReplace(key: Rotatable): Promise<void> {
  const { name, cost } = keys[key];
  if (!(await on.showConfirm(`Replace the ${name.toLowerCase()}?`, [cost], 'Replace'))) return;
  say(status, 'Replacing it…');
  const answer = await ask(rotateKey, { key });
  if (!answer.ok) return say(status, answer.error, 'late');
  if (answer.untold) say(status, `The new key is in use here, but the service doesn’t know it yet: ${answer.untold}`, 'late');
  else say(status, `${name} replaced. The new one begins with ${answer.fingerprint.slice(0, 12)}.`, 'ok');
}

function keyLine(key: Rotatable): Html {
  const { name, what } = keys[key];
  const replace = {
    label: 'Replace',
    small: true,
    press: call('_keyReplace', key),
    more: { 'aria-label': `Replace the ${name.toLowerCase()}` },
  };
  return row({ title: name, detail: what, actions: button(replace) });
}

export function openKeys(place: HTMLElement): void {
  place.innerHTML = card({
    title: 'Keys of this install',
    body: html`<p>Replace them if a copy of your settings may have left this computer.</p>
      <div>${keyLine('share')}${keyLine('track')}</div>
      <p class="hint">The key that a team shares is replaced under Integrations, with “Dave Ridu”.</p>
      <p id="${status}" class="says" role="status"></p>`,
  }).text;
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    _keyReplace(key: Rotatable): Promise<void>;
  }
}
expose({ _keyReplace });
