import { on } from '#core/page/handlers.ts';
import { panelOf } from '#core/page/panels.ts';
import { commands, isCommand, type QuickAction } from '../../shared/quick-action.ts';

/** What a command word does here; nothing while its feature and its page are missing. */
export function workOf(word: string): (() => unknown) | undefined {
  if (!isCommand(word)) return undefined;
  const { run, page } = commands[word];
  const work = run && (window as unknown as Record<string, unknown>)[run];
  if (typeof work === 'function') return () => work();
  return page && panelOf(page) ? () => on.goPanel(page) : undefined;
}

/** Carries out a quick action. */
export function _qaRun(action: QuickAction | null | undefined): void {
  if (!action) return;
  const { type, value, label } = action;
  if (type === 'chat') void on._dashQuick(value || label);
  else if (type === 'navigate') void on.goPanel(value);
  else if (type === 'url') openAddress(value);
  else if (type === 'action') void workOf(value)?.();
}

/** An address that was typed without its scheme is still one of the web. */
function openAddress(address: string): void {
  const url = URL.parse(address) ?? URL.parse(`https://${address}`);
  if (url && /^(https?|mailto|tel):$/.test(url.protocol)) window.open(url.href, '_blank', 'noopener');
}
