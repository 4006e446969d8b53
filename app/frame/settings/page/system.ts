import '#core/shared/shell.ts';
import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, checked, expose } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, facts, toggle } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { version, whoami } from '#core/shared/server.ts';
import { readConfig, writeConfig } from '../shared/config-routes.ts';
import { restartRoute } from '../shared/identity.ts';

export async function openSystem(place: HTMLElement): Promise<void> {
  const [running, self, config] = await Promise.all([ask(version, {}), ask(whoami, {}), ask(readConfig, {})]);
  if ('error' in running) throw new Error(running.error);
  const lines: [string, Html | string][] = [['Version', running.version]];
  if (self.ok) lines.push(['Your data', html`<span title="${self.dbPath}">${self.dbPath}</span>`]);
  const keeps = !('keepRunning' in config) || config.keepRunning !== false;
  const restart = button({ label: 'Restart', small: true, press: call('restartServer'), more: { id: 'restartBtn' } });
  place.innerHTML =
    html`${running.packaged && desktopCard(keeps, !running.noTray)} ${card({ title: 'About zovira', body: facts(lines), actions: restart })}`.text;
}

function desktopCard(keeps: boolean, hasIcon: boolean): Html {
  const hint = hasIcon
    ? 'Mail and reminders go on in the background; the icon by the clock brings zovira back. Off, the close button quits it.'
    : 'zovira has no icon by the clock on this computer, so the close button quits it.';
  return card({
    title: 'When its window closes',
    body: html`${toggle({ label: 'Keep running', checked: keeps && hasIcon, change: call('_cfgKeepRunning', checked), more: { disabled: !hasIcon } })}
      <p class="hint">${hint}</p>`,
  });
}

export async function _cfgKeepRunning(keepRunning: boolean): Promise<void> {
  const answer = await ask(writeConfig, { keepRunning });
  if (!answer.ok) showToast({ kind: 'error', title: 'That was not saved', msg: answer.error });
}

export async function restartServer(): Promise<void> {
  const done = atWork(document.querySelector<HTMLButtonElement>('#restartBtn'), 'Restarting...');
  const answer = await ask(restartRoute, {});
  if (answer.ok || answer.error === noServer) return void setTimeout(() => location.reload(), 2500);
  done();
  showToast({ kind: 'error', title: 'zovira was not restarted', msg: answer.error });
}

interface Own {
  restartServer: typeof restartServer;
  _cfgKeepRunning: typeof _cfgKeepRunning;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ restartServer, _cfgKeepRunning } satisfies Own);
