import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, expose } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, facts } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { version, whoami } from '#core/shared/server.ts';
import { readConfig } from '../shared/config-routes.ts';
import { restartRoute } from '../shared/identity.ts';
import { reloadOnceBack } from './reload-once-back.ts';
import { _cfgKeepRunning, _cfgQuickFind, _cfgZoom, desktopCards } from './desktop.ts';

export async function openSystem(place: HTMLElement): Promise<void> {
  const [running, self, config] = await Promise.all([ask(version, {}), ask(whoami, {}), ask(readConfig, {})]);
  if ('error' in running) throw new Error(running.error);
  const lines: [string, Html | string][] = [['Version', running.version]];
  if (self.ok) lines.push(['Your data', html`<span title="${self.dbPath}">${self.dbPath}</span>`]);
  const restart = button({ label: 'Restart', small: true, press: call('restartServer'), more: { id: 'restartBtn' } });
  place.innerHTML =
    html`${running.packaged && (await desktopCards('ok' in config ? {} : config, !running.noTray))} ${card({ title: 'About zovira', body: facts(lines), actions: restart })}`.text;
}

export async function restartServer(): Promise<void> {
  const done = atWork(document.querySelector<HTMLButtonElement>('#restartBtn'), 'Restarting...');
  const answer = await ask(restartRoute, {});
  if (answer.ok || answer.error === noServer) return void setTimeout(reloadOnceBack, 2500);
  done();
  showToast({ kind: 'error', title: 'zovira was not restarted', msg: answer.error });
}

interface Own {
  restartServer: typeof restartServer;
  _cfgKeepRunning: typeof _cfgKeepRunning;
  _cfgQuickFind: typeof _cfgQuickFind;
  _cfgZoom: typeof _cfgZoom;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ restartServer, _cfgKeepRunning, _cfgQuickFind, _cfgZoom } satisfies Own);
