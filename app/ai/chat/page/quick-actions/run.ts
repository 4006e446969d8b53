import { on } from '#core/page/handlers.ts';
import { panelOf } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import { commands, isCommand, type QuickAction } from '../../shared/quick-action.ts';

/** What a command word does here; nothing while its feature and its page are missing. */
export function workOf(word: string): (() => unknown) | undefined {
  if (!isCommand(word)) return undefined;
  const { run, page } = commands[word];
  const work = run && (window as unknown as Record<string, unknown>)[run];
  if (typeof work === 'function') return () => work();
  return page && panelOf(page) ? () => on.goPanel(page) : undefined;
}

/** Carries out a quick action, or says that what it was made for is not there. */
export function _qaRun(action: QuickAction | null | undefined): void {
  if (!action) return;
  const { type, value, label } = action;
  if (type === 'chat') return void on._dashQuick(value || label);
  const work = { navigate: () => pageAt(value), url: () => addressAt(value), action: () => workOf(value) }[type]?.();
  if (work) void work();
  else showToast({ kind: 'warning', title: `“${label}” leads nowhere`, msg: 'Change it with the pencil beside it.' });
}

function pageAt(key: string): (() => unknown) | undefined {
  return panelOf(on._navResolvePanelId(key)) && (() => on.goPanel(key));
}

/** An address that was typed without its scheme is still one of the web, also with a port: "portal.acme.com:8443". */
function addressAt(address: string): (() => unknown) | undefined {
  const isWhole = /^(?:[a-z][a-z0-9+.-]*:\/\/|mailto:|tel:)/i.test(address);
  const url = URL.parse(isWhole ? address : `https://${address}`);
  if (!url || !/^(https?|mailto|tel):$/.test(url.protocol)) return undefined;
  return () => window.open(url.href, '_blank', 'noopener');
}
